/*
 * Draws the same small scene again and again and looks at which parts of the window are reported
 * as different from the frame before. Stage holds the context, the change tracker and the few
 * things that move, so a test alters one of them, calls frame and judges the rectangles by place
 * and by area. The tracker remembers the last canvas, so the order of the frames matters. The
 * second test divides such parts into those beneath an opaque picture and those beside it.
 */
#include "app/gui/changes.h"
#include "app/gui/context_state.h"
#include "app/gui/texture_data.h"
#include "tests/support/bench.h"

namespace AiSelkwin::gui {
namespace {

struct Stage {
    Context context;
    Changes changes;
    Rect knob = Rect::at({100, 500}, {20, 20});
    std::string time = "00:01";
    Texture film = context.texture("film", VideoPicture{.y = {nullptr, 320, 180}});

    std::vector<PixelRect> frame() {
        context.frame({.size = {1000, 600}}, [&](Ui& ui) {
            ui.painter().fill(ui.rect(), 0, white);
            ui.painter().soft({50, 50, 900, 550}, 10, 20, black);
            ui.painter().image(film, Rect::at({200, 100}, {320, 180}));
            ui.painter().fill(knob, 10, black);
            ui.painter().text({600, 500}, ui.layout(time, body(15)), black);
        });
        return changes.since_last(context.state().canvas, 1000, 600);
    }
    // One part alone must hold the whole rectangle; one that is split between two parts counts as
    // not held.
    bool holds(std::vector<PixelRect> const& parts, Rect rect) {
        return std::ranges::any_of(parts, [&](PixelRect const& part) {
            return part.common(pixels_of(rect, 1)) == pixels_of(rect, 1);
        });
    }
};

int area(std::vector<PixelRect> const& parts) {
    int sum = 0;
    for (auto const& part : parts)
        sum += part.width() * part.height();
    return sum;
}

TEST(Changes, AreWhereAFrameLooksDifferent) {
    Stage stage;
    // With no frame before it, the whole window is new; the same scene once more gives nothing.
    EXPECT_EQ(area(stage.frame()), 1000 * 600);
    EXPECT_TRUE(stage.frame().empty());

    Rect const before = stage.knob;
    stage.knob = stage.knob.moved({300, 0});
    auto const moved = stage.frame();
    EXPECT_TRUE(stage.holds(moved, before) && stage.holds(moved, stage.knob));
    EXPECT_LT(area(moved), 20'000);

    stage.time = "00:02";
    auto const later = stage.frame();
    EXPECT_TRUE(stage.holds(later, Rect::at({600, 502}, {30, 14})));
    EXPECT_LT(area(later), 10'000);

    // Size and place stay as they were, so only the new content of the texture can tell the frames
    // apart.
    stage.film.replace(VideoPicture{.y = {nullptr, 320, 180}});
    auto const next_picture = stage.frame();
    EXPECT_TRUE(stage.holds(next_picture, Rect::at({200, 100}, {320, 180})));
    EXPECT_LT(area(next_picture), 2 * 320 * 180);

    stage.changes.forget();
    EXPECT_EQ(area(stage.frame()), 1000 * 600);
}

TEST(Changes, LeaveOutWhatAPictureCovers) {
    Stage stage;
    stage.frame();
    EXPECT_FALSE(find_cover(stage.context.state().canvas)) << "it may be transparent";
    stage.film.data()->opaque = true;
    auto const cover = find_cover(stage.context.state().canvas);
    ASSERT_TRUE(cover);
    EXPECT_EQ(cover->place, (PixelRect{200, 100, 520, 280}));

    // The first part reaches 10 beyond the picture on all sides: 340 * 200 = 68,000, of which
    // 57,600 lie under it and 10,400 beside it. The second part adds its 800 to the latter.
    auto const parts = divided({{190, 90, 530, 290}, {600, 500, 640, 520}}, cover);
    int covered = 0, beside = 0;
    for (auto const& part : parts)
        (part.covered ? covered : beside) += part.place.width() * part.place.height();
    EXPECT_EQ(covered, 320 * 180);
    EXPECT_EQ(beside, 340 * 200 - 320 * 180 + 40 * 20);
}

} // namespace
} // namespace AiSelkwin::gui
