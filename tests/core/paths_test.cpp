#include "core/paths.h"

#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace {

using namespace aiselkwin_core::paths;
namespace fs = std::filesystem;
using Place = std::optional<fs::path>;

TEST(Paths, WindowsFoldersNeedTheirOwnVariables) {
    EnvSnapshot environment{.appdata = "C:\\Roaming", .os = OsKind::Windows};
    EXPECT_EQ(config_folder(environment), fs::path("C:\\Roaming") / "AiSelkwin");
    EXPECT_EQ(data_folder(environment), std::nullopt);
    environment.localappdata = "AppData\\Local";
    EXPECT_EQ(data_folder(environment), std::nullopt);
    environment.localappdata = "\\\\server\\profile";
    EXPECT_EQ(data_folder(environment), fs::path("\\\\server\\profile") / "AiSelkwin");
    for (auto const* home : {"C:", "C:a", "\\a", "", "a"}) {
        environment.home = home;
        EXPECT_EQ(videos_folder(environment), std::nullopt) << home;
    }
}

TEST(Paths, MacKeepsTheOlderEditionInEitherOfTwoPlaces) {
    EnvSnapshot const environment{.home = "/Users/u", .os = OsKind::MacOs};
    EXPECT_EQ(data_folder(environment), "/Users/u/Library/Application Support/AiSelkwin");
    EXPECT_EQ(old_version_folders(environment),
              (std::vector<fs::path>{"/Users/u/Library/Application Support/IaSelkwin",
                                     "/Users/u/.config/IaSelkwin"}));
    EXPECT_EQ(videos_folder(environment), "/Users/u/Movies");
}

TEST(Paths, FreedesktopFoldersFallBackToTheHome) {
    EnvSnapshot environment{.home = "/home/u", .xdg_config_home = "relative", .xdg_data_home = "/data"};
    EXPECT_EQ(config_folder(environment), "/home/u/.config/AiSelkwin");
    EXPECT_EQ(data_folder(environment), "/data/AiSelkwin");
    environment.home = std::nullopt;
    EXPECT_EQ(config_folder(environment), std::nullopt);
    EXPECT_TRUE(old_version_folders(environment).empty());
}

TEST(Paths, TheDesktopNamesTheVideosFolder) {
    aiselkwin_tests::TemporaryFolder const folder;
    struct {
        char const* list;
        Place expected;
    } const cases[] = {
        {"# folders\r\n XDG_VIDEOS_DIR=\"$HOME/Films\" \r\nXDG_VIDEOS_DIR=\"/b\"\n", "/home/u/Films"},
        {"XDG_VIDEOS_DIR=\"/mnt/films\"", "/mnt/films"},
        {"XDG_VIDEOS_DIR=\"$HOME\"\n", "/home/u/Videos"},
        {"XDG_VIDEOS_DIR=\"$HOME/\"\n", "/home/u/Videos"},
        {"XDG_VIDEOS_DIR=\"$HOMEWORK\"\n", "/home/u/Videos"},
        {"XDG_VIDEOS_DIR=\"Films\"\nXDG_VIDEOS_DIR=\"/b\"\n", "/home/u/Videos"},
        {"XDG_MUSIC_DIR=\"/music\"\n", "/home/u/Videos"},
    };
    for (auto const& c : cases) {
        folder.file("user-dirs.dirs", c.list);
        EXPECT_EQ(videos_folder({.home = "/home/u", .xdg_config_home = folder.path().native()}), c.expected)
            << c.list;
    }
}

} // namespace
