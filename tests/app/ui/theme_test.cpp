#include "app/gui/context.h"
#include "app/ui/look/theme.h"

#include <cmath>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace AiSelkwin::ui::theme;
using AiSelkwin::gui::Context;

TEST(Theme, ReadsTheThreeFormsOfAColourAndNothingElse) {
    struct {
        char const* text;
        std::optional<Colour> colour;
    } const cases[] = {
        {"#4e73df", Colour{78, 115, 223, 255}},
        {"#4E73DF80", Colour{39, 58, 112, 128}},
        {"#00000000", Colour{}},
        {"rgba(52,54,60,0.42)", Colour{22, 23, 25, 107}},
        {"rgba( +52 , 54,60 , 0.42 )", Colour{22, 23, 25, 107}},
        {"rgba(255,255,255,0.38)", Colour{97, 97, 97, 97}},
        {"#fff", {}},
        {"#4e73df0", {}},
        {"#4e73dg", {}},
        {"rgba(52,54,60)", {}},
        {"rgba(52,54,60,0.4,0)", {}},
        {"rgba(52,54,256,0.4)", {}},
        {"rgba(52,54,60,1.1)", {}},
        {"rgba(52,54,60,nan)", {}},
        {"rgb(52,54,60)", {}},
        {"white", {}},
        {"", {}},
    };
    for (auto const& c : cases)
        EXPECT_EQ(colour_from_text(c.text), c.colour) << c.text;
}

TEST(Theme, NamesTheTokenThatIsMissingOrUnreadable) {
    auto const failure = [](auto const& damage) -> std::string {
        DesignTokens damaged = tokens();
        damage(damaged);
        try {
            palette_from_tokens(damaged, "pearl");
        } catch (std::logic_error const& error) {
            return error.what();
        }
        return "none";
    };
    EXPECT_EQ(failure([](auto& t) { t["colors"].erase("ink-1"); }), "tokens.json: no colors.ink-1.pearl");
    EXPECT_EQ(failure([](auto& t) { t["gradients"]["bg-top"]["pearl"] = "pale"; }),
              "tokens.json: gradients.bg-top.pearl is not a colour: « pale »");
    EXPECT_EQ(failure([](auto& t) { t["relief"]["dusk"]["pearl"] = "0.1"; }),
              "tokens.json: no relief.dusk.pearl");
}

TEST(Theme, IsInstalledOnceAndChosenInEveryFrame) {
    Context context;
    install_tokens(context, true);
    EXPECT_EQ(&palette_for(context), &graphite());
    EXPECT_EQ(context.visuals().selection, (Colour{46, 60, 101, 255}));
    install_tokens(context, false);
    EXPECT_EQ(&palette_for(context), &pearl());
    EXPECT_EQ(context.visuals().selection, (Colour{134, 147, 188, 255}));

    auto changed = context.visuals();
    changed.caret = Colour{1, 2, 3, 255};
    context.set_visuals(false, changed);
    install_tokens(context, false);
    EXPECT_EQ(context.visuals().caret, changed.caret);
}

namespace {

// As people with weak eyes need it: 4.5 for small text.
double contrast(Colour a, Colour b) {
    auto const light = [](Colour c) {
        auto const linear = [](std::uint8_t channel) {
            double const x = channel / 255.0;
            return x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4);
        };
        return 0.2126 * linear(c.red) + 0.7152 * linear(c.green) + 0.0722 * linear(c.blue) + 0.05;
    };
    return std::max(light(a), light(b)) / std::min(light(a), light(b));
}

} // namespace

TEST(Theme, TextCanBeReadOnEveryPartOfACard) {
    for (auto const* palette : {&pearl(), &graphite()})
        for (Colour const ground : {palette->panel_top, palette->panel, palette->panel_bottom})
            for (Colour const ink : {palette->ink_1, palette->ink_2, palette->ink_3, palette->brand_ink,
                                     palette->info, palette->danger, palette->success})
                EXPECT_GE(contrast(ink, ground), 4.5)
                    << int(ink.red) << ' ' << int(ink.green) << ' ' << int(ink.blue);
}
