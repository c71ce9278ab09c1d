// The settings page in the whole program, as a person uses it.

#include "core/i18n.h"
#include "core/paths.h"
#include "tests/support/app_bench.h"

#include <fstream>

namespace AiSelkwin::ui::settings {
namespace {

namespace core = aiselkwin_core;
namespace fs = std::filesystem;
using core::i18n::tr;
using gui::Key;
using test::AppBench;
using Tab = core::chat::SettingsTab;

class Bench : public AppBench {
public:
    ~Bench() { core::i18n::set_language("en"); }
    shell::App& open(Tab tab) {
        start();
        app->open_settings(tab);
        frame();
        return *app;
    }
    void key(Key key) { frame({gui::KeyPressed{key}}); }
    void choose(std::string_view list, std::string_view item) {
        click(list);
        frame();
        click(item);
        frame();
    }
};

TEST(Settings, OpenFromTheMainPageAndCloseByKeyOrButton) {
    Bench bench;
    bench.start();
    bench.click(tr("Nav.Settings"));
    bench.frame();
    ASSERT_TRUE(bench.shows(tr("Settings.Title")));
    bench.key(Key::Escape);
    bench.frame();
    EXPECT_FALSE(bench.shows(tr("Settings.Title")));
    bench.click(tr("Nav.Settings"));
    bench.frame();
    bench.click(tr("Settings.TabAbout"));
    bench.frame();
    EXPECT_TRUE(bench.shows(tr("About.Rights")));
    bench.click(tr("Settings.Close"));
    bench.frame();
    EXPECT_FALSE(bench.shows(tr("Settings.Title")));
}

TEST(Settings, LanguageThemeAndReopeningHoldAtOnce) {
    Bench bench;
    bench.open(Tab::General);
    bench.choose(tr("Settings.Language"), tr("Language.French"));
    EXPECT_TRUE(bench.shows("Langue"));
    bench.click(tr("Settings.ThemeDark"));
    bench.frame();
    EXPECT_TRUE(bench.context.dark());
    bench.click(tr("Settings.ReopenLastVideo"));
    auto const stored = bench.stored();
    EXPECT_EQ(stored.language, "fr");
    EXPECT_EQ(stored.theme, "dark");
    EXPECT_FALSE(stored.reopen_last_video);
}

TEST(Settings, TakeOverTheOlderEditionsOnceMore) {
    Bench bench;
    bench.settings.volume = 30;
    bench.settings.presets = {{"Mine", "-c copy"}};
    bench.settings.onboarding_seen = true;
    auto const folder = core::paths::old_version_folders().front();
    fs::create_directories(folder);
    std::ofstream(folder / "config.json") << R"({"Language": "es", "Volume": 60})";
    bench.open(Tab::General);
    bench.click(tr("Settings.ReimportLegacy"));
    bench.frame();
    ASSERT_TRUE(bench.shows(tr("Settings.ReimportQuestion")));
    bench.key(Key::Escape);
    bench.frame();
    EXPECT_TRUE(bench.shows(tr("Settings.Title"))) << "the key was for the question";

    bench.click(tr("Settings.ReimportLegacy"));
    bench.frame();
    bench.key(Key::Tab);
    bench.key(Key::Enter);
    bench.frame();
    EXPECT_TRUE(bench.shows(core::i18n::tr(core::i18n::Lang::Es, "Settings.ReimportDone")));
    auto const stored = bench.stored();
    EXPECT_EQ(stored.language, "es");
    EXPECT_EQ(stored.volume, 60);
    EXPECT_TRUE(stored.onboarding_seen);
    EXPECT_EQ(stored.presets.size(), 1);
    fs::remove_all(folder);
}

} // namespace
} // namespace AiSelkwin::ui::settings
