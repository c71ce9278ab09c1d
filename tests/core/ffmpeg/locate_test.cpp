/*
 * Checks how an ffmpeg and its ffprobe are found among folders and how the version is read from
 * their answer. The helper pair writes shell scripts that play both programs, and find_ffmpeg gets
 * them through the settings folder, the extra folders and those of the PATH. The last test changes
 * the PATH of the whole process for a moment and needs an installed ffmpeg.
 */
#include "core/ffmpeg/locate.h"
#include "tests/support/temporary_folder.h"

#include <cstdlib>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <thread>

namespace aiselkwin_core::ffmpeg::locate {
namespace {

namespace fs = std::filesystem;

// A folder with two scripts that answer as ffmpeg and ffprobe do; an empty script stays away.
fs::path pair(aiselkwin_tests::TemporaryFolder const& home, fs::path const& name, std::string_view ffmpeg,
              std::string_view ffprobe) {
    for (auto const& [program, script] : {std::pair{"ffmpeg", ffmpeg}, std::pair{"ffprobe", ffprobe}})
        if (!script.empty())
            fs::permissions(home.file(name / program, fmt::format("#!/bin/sh\n{}\n", script)),
                            fs::perms::owner_all);
    return home.path() / name;
}

TEST(Locate, ReadsTheVersionWordOfTheRightProgram) {
    aiselkwin_tests::TemporaryFolder const home;
    // The version is the word right after "ffmpeg version ", ended by a space or a line end such
    // as \r\n. Even a good line counts for nothing if the program exits with an error.
    struct {
        char const* script;
        std::optional<std::string> version;
    } const cases[] = {
        {"echo 'ffmpeg version 7.1-essentials_build built with gcc'", "7.1-essentials_build"},
        {"printf 'ffmpeg version N-118000-g1234abcd\\r\\nmore'", "N-118000-g1234abcd"},
        {"echo 'ffmpeg version '", {}},
        {"echo 'ffmpeg  version 7.1'", {}},
        {"echo 'FFmpeg version 7.1'", {}},
        {"echo 'ffprobe version 7.1'", {}},
        {"echo 'ffmpeg version 7.1'; exit 1", {}},
        {"true", {}},
    };
    for (auto const& c : cases) {
        // Each case overwrites the script at the same path, so a version remembered by path would
        // show up as a wrong one.
        auto const folder = pair(home, "one", c.script, "");
        EXPECT_EQ(read_version(folder / "ffmpeg", "ffmpeg", std::chrono::seconds(10)), c.version) << c.script;
    }
}

TEST(Locate, TakesTheFirstFolderWhereBothAnswer) {
    aiselkwin_tests::TemporaryFolder const home;
    char const* const ffmpeg = "echo ffmpeg version 7.1 x";
    auto const lonely = pair(home, "lonely", ffmpeg, "");
    auto const strange = pair(home, "strange", "echo hello", "echo ffprobe version 7.1 x");
    fs::create_directories(home.path() / "folder/ffmpeg");
    auto const good = pair(home, "good", ffmpeg, "echo ffprobe version 7.0 x");
    // lonely lacks ffprobe, the ffmpeg in strange tells no version, and in folder the name ffmpeg
    // is a directory, so good is the first that will do.
    auto const found = find_ffmpeg({.settings_folder = lonely,
                                    .extra_folders = {strange, home.path() / "folder"},
                                    .path_folders = {good, "/usr/bin"}});
    ASSERT_TRUE(found);
    EXPECT_EQ(found->ffmpeg, good / "ffmpeg");
    EXPECT_EQ(found->ffprobe, good / "ffprobe");
    EXPECT_EQ(found->version, "7.1");

    // Of these five entries three are spellings of lonely, which counts once: lonely, strange and
    // home make 3.
    auto const none = find_ffmpeg({.settings_folder = lonely,
                                   .extra_folders = {lonely / "", lonely / ".", strange},
                                   .path_folders = {home.path()}});
    ASSERT_FALSE(none);
    EXPECT_EQ(text_of(none.error()), "no folder held an ffmpeg and ffprobe that answer -version (3 tried)");
}

TEST(Locate, SharesOneSearchAmongThoseWhoAskAtTheSameTime) {
    aiselkwin_tests::TemporaryFolder const home;
    auto const asked = home.path() / "asked";
    // Each start adds one newline to asked, so the file's size is the number of starts. The half
    // second keeps one search busy while the other thread asks.
    auto const folder =
        pair(home, "good", fmt::format("echo >> {}; sleep 0.5; echo ffmpeg version 7.1", asked.string()),
             "echo ffprobe version 7.1");
    FfmpegSearch const search{.settings_folder = folder};
    auto const asked_times = [&] { return fs::file_size(asked); };
    {
        std::jthread const other([&] { EXPECT_TRUE(find_ffmpeg(search)); });
        EXPECT_TRUE(find_ffmpeg(search));
    }
    EXPECT_EQ(asked_times(), 1);
    EXPECT_TRUE(find_ffmpeg(search));
    EXPECT_EQ(asked_times(), 2) << "the user may have installed another one";
}

TEST(Locate, WaitsForAnFfmpegThatIsOnlyLate) {
    aiselkwin_tests::TemporaryFolder const home;
    // An answer after seven seconds must still count, as the other folder holds no pair to fall
    // back on.
    auto const folder = pair(home, "slow", "sleep 7; echo ffmpeg version 7.1", "echo ffprobe version 7.1");
    EXPECT_TRUE(find_ffmpeg({.settings_folder = folder, .path_folders = {home.path()}}));
}

TEST(Locate, SearchesOnlyAbsoluteFoldersOfThePath) {
    // A copy is needed, because setenv may invalidate what getenv returned.
    std::string const before = std::getenv("PATH");
    // The relative "bin" and "." and the empty entry are dropped, while the space in "/opt/a b" is
    // kept.
    setenv("PATH", "bin::.:/opt/a b:/usr/bin", 1);
    auto const search = search_folders("/chosen");
    setenv("PATH", before.c_str(), 1);
    EXPECT_EQ(search.settings_folder, "/chosen");
    EXPECT_EQ(search.path_folders, (std::vector<fs::path>{"/opt/a b", "/usr/bin"}));
    auto const installed = find_ffmpeg(search_folders());
    ASSERT_TRUE(installed);
    EXPECT_FALSE(installed->version.empty());
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::locate
