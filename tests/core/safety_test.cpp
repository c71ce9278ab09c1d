/*
 * Tries to get output paths past the rules that tie them to the folder of the loaded video, and
 * checks how subtitle files are told apart by their content. The fixture lays out real folders and
 * files, because links, hard links and folders that do not exist yet can only be judged on disk.
 * The tests name a path, have it resolved and compare either the resulting path or the exact
 * reason for the refusal. Folders chosen by the user are kept in a list shared by the whole
 * process.
 */
#include "core/safety.h"

#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>

namespace {

using namespace aiselkwin_core::safety;
using aiselkwin_tests::TemporaryFolder;

struct Confinement : testing::Test {
    TemporaryFolder folder;
    // Canonical, since the temporary folder may itself be reached through a link.
    fs::path const root = fs::canonical(folder.path());
    fs::path const video = folder.file("v/clip.mp4", "video");
    fs::path const elsewhere = folder.file("elsewhere/other.mp4").parent_path();

    std::expected<fs::path, PathRefusal> resolve(std::string_view name,
                                                 Folders allowed = Folders::OfTheVideo) const {
        return resolve_in_folder(video, name, allowed);
    }
};

TEST_F(Confinement, NamesStayInTheVideosFolder) {
    fs::create_directory(video.parent_path() / "sub");
    fs::create_directory(root / "V"); // another folder where letter case counts
    // Begins with the same letter as the video's folder "v", so a comparison of plain text
    // prefixes would let it through.
    fs::create_directory(root / "v2");
    for (auto const& name : {std::string("out.mp4"), std::string("sub/../out.mp4"), std::string("./out.mp4"),
                             (video.parent_path() / "out.mp4").string()})
        EXPECT_EQ(resolve(name), video.parent_path() / "out.mp4") << name;
    // The folders need not exist yet.
    EXPECT_EQ(resolve("new/folder/out.mp4"), video.parent_path() / "new/folder/out.mp4");
    // ".." is judged by where it ends up: "sub/../out.mp4" stays inside and "sub/../../out.mp4"
    // does not. The last name needs its length of 14, because a plain literal would end at the
    // NUL.
    for (auto const& name : {std::string("../out.mp4"), std::string("sub/../../out.mp4"), std::string(".."),
                             (root / "V/out.mp4").string(), (root / "v2/out.mp4").string(),
                             std::string("/out.mp4"), std::string("other.mp4\0.txt", 14)})
        EXPECT_EQ(resolve(name), std::unexpected(PathRefusal::NotAllowed)) << name;
    EXPECT_EQ(resolve(" \t"), std::unexpected(PathRefusal::NoName));
    // The name is empty as well, so this also fixes which refusal comes first.
    EXPECT_EQ(resolve_in_folder({}, "", Folders::AlsoChosen), std::unexpected(PathRefusal::NoVideo));
}

TEST_F(Confinement, LinksDoNotLeadOut) {
    auto const inside = video.parent_path();
    fs::create_directory_symlink(elsewhere, inside / "link");
    fs::create_symlink(elsewhere / "other.mp4", inside / "file-link.mp4");
    // The target does not exist, but writing through the link would create it in the other folder.
    fs::create_symlink(elsewhere / "not-there-yet.mp4", inside / "dangling.mp4");
    for (auto const* name : {"link/out.mp4", "link", "file-link.mp4", "dangling.mp4"})
        EXPECT_EQ(resolve(name), std::unexpected(PathRefusal::NotAllowed)) << name;
}

TEST_F(Confinement, TheLoadedVideoIsKnownUnderEveryName) {
    auto const inside = video.parent_path();
    fs::create_symlink("clip.mp4", inside / "link.mp4");
    // A hard link has a path of its own and leads nowhere else, so only the identity of the file
    // shows that output there would overwrite the video.
    fs::create_hard_link(video, inside / "hard.mp4");
    for (auto const* name : {"clip.mp4", "./clip.mp4", "link.mp4", "hard.mp4"})
        EXPECT_EQ(resolve(name), std::unexpected(PathRefusal::LoadedVideo)) << name;

    EXPECT_TRUE(same_path(video, inside / "link.mp4"));
    EXPECT_FALSE(same_path(video, elsewhere));
}

TEST_F(Confinement, ChosenFoldersCountOnlyWhereAllowed) {
    auto const output = (elsewhere / "out.mp4").string();
    // Allowing chosen folders is not enough as long as this one has not been registered.
    EXPECT_EQ(resolve(output, Folders::AlsoChosen), std::unexpected(PathRefusal::NotAllowed));
    fs::create_directory_symlink(elsewhere, root / "link");
    // The list is not emptied between tests, so only the difference is checked.
    auto const before = chosen_folders().size();
    // What is registered is the folder behind the link, so the second call, by its real path, adds
    // nothing; a file is refused.
    EXPECT_EQ(register_chosen_folder(root / "link"), fs::canonical(elsewhere));
    EXPECT_EQ(register_chosen_folder(elsewhere), fs::canonical(elsewhere));
    EXPECT_EQ(register_chosen_folder(video), std::unexpected(PathRefusal::NotAllowed));
    EXPECT_EQ(chosen_folders().size(), before + 1);
    EXPECT_EQ(resolve(output, Folders::AlsoChosen), output);
    EXPECT_EQ(resolve(output), std::unexpected(PathRefusal::NotAllowed));
}

TEST(SubtitleSniffing, LooksAtTheContent) {
    // WEBVTT must stand alone or be followed by white space. For SRT, empty lines may precede the
    // number but not follow it, nine digits pass and ten do not, and both times need a fraction. A
    // NUL rules the file out, even at its end.
    struct {
        std::string content;
        bool is_subtitle;
    } const cases[] = {
        {"\xEF\xBB\xBFWEBVTT\n", true},
        {"WEBVTT", true},
        {"WEBVTTX", false},
        {"\n\n1\n00:00:01,000 --> 00:00:02,500\nHello", true},
        {"123456789\r\r\n-1:2:3.4 --> 1:2:3.4", true},
        {"1234567890\n00:00:01,000 --> 00:00:02,500\n", false},
        {"1a\n00:00:01,000 --> 00:00:02,500\n", false},
        {"1\n00:00:01,000 -> 00:00:02,500\n", false},
        {"1\n\n00:00:01,000 --> 00:00:02,500\n", false},
        {"1\n00:00:01 --> 00:00:02\n", false},
        {std::string("1\0\n00:00:01,000 --> 00:00:02,500\n", 34), false},
        {std::string("1\n00:00:01,000 --> 00:00:02,500\0", 33), false},
        {"", false},
    };
    TemporaryFolder const folder;
    for (auto const& c : cases)
        EXPECT_EQ(sniff_subtitle_file(folder.file("file.srt", c.content)), c.is_subtitle) << c.content;
    // A folder or a missing file is simply not a subtitle, with no error to handle.
    EXPECT_FALSE(sniff_subtitle_file(folder.path()));
    EXPECT_FALSE(sniff_subtitle_file(folder.path() / "missing"));
}

} // namespace
