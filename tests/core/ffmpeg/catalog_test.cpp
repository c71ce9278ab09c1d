/*
 * Checks the catalogue of what an ffmpeg offers, from the text of its listings to the copies that
 * are kept of it. The parsers are fed short written listings, the lookups are compared with the
 * ffmpeg that is installed, and the cache tests use shell scripts in its place, so that runs can
 * be counted or made to fail. A catalogue is kept on disk by load_or_build and in memory by
 * CatalogSlot; both have to notice when it must be asked for again. The tests of the installed
 * program need ffmpeg on the search path.
 */
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/catalog/listings.h"
#include "core/ffmpeg/catalog/slot.h"
#include "core/process.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::catalog {
namespace {

namespace fs = std::filesystem;

// Built at the first call and shared by the tests of this process, since each build has to run
// ffmpeg. The check runs at every call, so an incomplete build is reported in each test that
// relies on it.
Catalog const& installed() {
    static auto const built = build_catalog("ffmpeg");
    EXPECT_TRUE(built.is_whole);
    return built;
}

TEST(Options, AreReadFromTheHelp) {
    // Each odd line has its reason. An option before the first heading, an indented one among the
    // main options and an unindented one among the AVOptions are not read, nor is one indented as
    // deep as a constant, nor a dash without a name. The second -f adds no row, so the first one
    // stands. Some lines end in a carriage return, which must not stick to a heading or a name.
    auto const options = parse_help_full("-early\n"
                                         "Main options:\r\n"
                                         "-y                  overwrite output files\r\n"
                                         "-f fmt              force format\n"
                                         "-c[:<stream_spec>] <codec>  select encoder/decoder\n"
                                         "-hide_banner hide_banner  do not show program banner\n"
                                         "-vsync              set video sync method\n"
                                         "  -indented          text\n"
                                         "Some AVOptions:\n"
                                         "  -b                 <int64>      E..VA...... set bitrate\n"
                                         "     -deep           constant\n"
                                         "  -f                 <int>        again\n"
                                         "  - nothing\n"
                                         "-late               text\n");
    // The two flags say whether the option takes a value and whether it is a main option.
    // -hide_banner is listed with a value but takes none, and -vsync the other way round, so the
    // parser overrides the text for both. -s stands in no line of the input and is added at the
    // end.
    EXPECT_EQ(options, (std::vector<CliOption>{{"-y", false, true},
                                               {"-f", true, true},
                                               {"-c", true, true},
                                               {"-hide_banner", false, true},
                                               {"-vsync", true, true},
                                               {"-b", true, false},
                                               {"-s", true, true}}));
    // Without main options -s is not added either.
    EXPECT_EQ(parse_help_full("Some AVOptions:\n  -b   <int64>\n"),
              (std::vector<CliOption>{{"-b", true, false}}));
}

// ffmpeg itself is asked: an option that takes a value swallows "-version", another lets it answer.
TEST(Options, TakeAValueWhereFfmpegReadsOne) {
    for (auto const option : {"-apad", "-async", "-discard", "-disposition", "-fps_mode", "-hide_banner",
                              "-map", "-shortest", "-top", "-vsync", "-xerror", "-y"}) {
        auto const run = process::run_program("ffmpeg", {option, "-version"}, std::chrono::seconds(20));
        ASSERT_TRUE(run) << option;
        // The exit status is the answer: after -y, -version is still read as an option and
        // succeeds, so the catalogue must say false; after -map it is taken as the value and the
        // run fails.
        EXPECT_EQ(installed().option_takes_value(option), !run->success) << option;
    }
    // The prefix "no" is understood only before an option without a value: -noshortest is known,
    // -nomap is not, and a bare -no names nothing. An empty result means an unknown option, which
    // is not the same as one that takes no value.
    EXPECT_EQ(installed().option_takes_value("-noshortest"), false);
    EXPECT_EQ(installed().option_takes_value("-crf"), true);
    EXPECT_EQ(installed().option_takes_value("-nomap"), std::nullopt);
    EXPECT_EQ(installed().option_takes_value("-no"), std::nullopt);
    EXPECT_EQ(Catalog().option_takes_value("-y"), std::nullopt);
}

TEST(Catalog, HoldsWhatTheInstalledFfmpegLists) {
    auto const& catalog = installed();
    EXPECT_TRUE(catalog.has_filter("scale"));
    EXPECT_FALSE(catalog.has_filter("Scale"));
    // The lists are held by reference into the shared catalogue, which lives until the program
    // ends. Flags keep the form of their listing, and stay empty where the listing has none, as
    // for bitstream filters.
    struct {
        std::vector<Entry> const& list;
        char const* name;
        char const* flags;
    } const cases[] = {{catalog.encoders, "libx264", "V....D"}, {catalog.decoders, "ass", "S....."},
                       {catalog.muxers, "matroska", "E"},       {catalog.demuxers, "matroska,webm", "D"},
                       {catalog.bsfs, "h264_mp4toannexb", ""},  {catalog.pix_fmts, "yuv420p", "IO..."},
                       {catalog.protocols, "file", "IO"},       {catalog.buildconf, "--enable-gpl", ""}};
    for (auto const& c : cases) {
        auto const found = std::ranges::find(c.list, c.name, &Entry::name);
        // Must end the test when the name is missing, since the next line reads through the
        // iterator.
        ASSERT_NE(found, c.list.end()) << c.name;
        EXPECT_EQ(found->flags, c.flags) << c.name;
        // A row of the legend, such as "V..... = Video", would come out as an entry named "=".
        for (auto const& entry : c.list)
            EXPECT_NE(entry.name, "=") << c.name;
    }
    EXPECT_EQ(std::ranges::find(catalog.encoders, "libx264", &Entry::name)->kind, StreamKind::Video);
    // A filter's description begins with its inputs and outputs, so they can be read from there.
    EXPECT_TRUE(std::ranges::find(catalog.filters, "scale", &Entry::name)->description.starts_with("V->V "));
}

// Listings differ between versions; these are rows of newer ones.
TEST(Catalog, ReadsTheRowsOfOtherVersions) {
    // The blank between D and d is a column without a flag and is dropped, which gives "Dd". Runs
    // of blanks in a description shrink to one. The legend above the dashes gives no rows.
    EXPECT_EQ(
        parse_formats("Formats:\n D.. = Demuxing supported\n ..d = Is a device\n ---\n"
                      " D d dshow           DirectShow  capture\n DE  matroska        Matroska\n"),
        (std::vector<Entry>{{"dshow", "Dd", {}, "DirectShow capture"}, {"matroska", "DE", {}, "Matroska"}}));
    // Rows below another heading are not taken for formats, even when they look the same.
    EXPECT_TRUE(parse_formats("Codecs:\n ---\n DE  matroska Matroska\n").empty());
    // Of the rows behind the dashes only x264 is left: one is a legend row again, one begins with
    // D, which is no kind of stream taken here, and one has Z where a flag should stand.
    EXPECT_EQ(parse_codecs("Encoders:\n V..... = Video\n ------\n V..... = Video\n V....D x264 a   b\n"
                           " D..... data  c\n VZ.... odd  d\n",
                           "Encoders:"),
              (std::vector<Entry>{{"x264", "V....D", StreamKind::Video, "a b"}}));
    // This listing has no dashes, so the legend has to be told by its equals sign. A row before
    // the heading is skipped, and so is nopads, whose third column has no arrow.
    EXPECT_EQ(parse_filters(" TSC early A->A x\nFilters:\n  T.. = Timeline support\n  | = Source or sink\n"
                            " TS  blur  V->V  Blur it\n TSC nopads Audio\n"),
              (std::vector<Entry>{{"blur", "TS", {}, "V->V Blur it"}}));
    // file stands in both lists and becomes one entry with both flags, while a name before
    // "Input:" belongs to neither.
    EXPECT_EQ(
        parse_protocols("Supported file protocols:\nlost\nInput:\n  file\n  http\nOutput:\n  file\n  md5\n"),
        (std::vector<Entry>{{"file", "IO"}, {"http", "I"}, {"md5", "O"}}));
}

// An ffmpeg that notes each run beside itself, and prints one option.
fs::path noting_ffmpeg(aiselkwin_tests::TemporaryFolder const& folder) {
    // It ignores its arguments and answers every question with the same text, in which each parser
    // finds its own heading or nothing. The file of runs takes the program's name with ".runs"
    // behind it, and gets one line for each run.
    auto const program =
        folder.file("ffmpeg", "#!/bin/sh\necho run >> \"$0.runs\"\n"
                              "printf 'Encoders:\\n---\\nV..... x264 a\\nMain options:\\n-y   yes\\n'\n");
    // A file that was just written cannot be run before it has the permission.
    fs::permissions(program, fs::perms::owner_all);
    return program;
}

TEST(CatalogCache, ServesAsLongAsTheExecutableIsTheSame) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const ffmpeg = noting_ffmpeg(folder);
    auto const cache = folder.path() / "cache/ffmpeg";
    auto const runs = [&] {
        return text::lines(aiselkwin_tests::read_file(folder.path() / "ffmpeg.runs")).size();
    };
    auto const built = load_or_build(ffmpeg, cache);
    EXPECT_EQ(built.encoders, (std::vector<Entry>{{"x264", "V.....", StreamKind::Video, "a"}}));
    // Only the difference matters: how many runs one build takes may change without breaking the
    // test.
    auto const after_build = runs();
    EXPECT_EQ(load_or_build(ffmpeg, cache), built);
    EXPECT_EQ(runs(), after_build);

    // Every change below starts from this intact text, so the damage of one case does not carry
    // over to the next.
    auto const whole = aiselkwin_tests::read_file(cache / "catalog.json");
    // Blanks at the end and a missing kind still leave the file usable. Another layout number,
    // text behind the end, a missing or doubled main and an unknown kind make it worthless, and
    // ffmpeg is asked again.
    struct {
        char const* what;
        char const* with;
        bool served;
    } const changes[] = {
        {"}]}}", "}]}}\n ", true},
        {",\"kind\":\"Video\"", "", true},
        {"\"layout\":2", "\"layout\":1", false},
        {"}]}}", "}]}}x", false},
        {",\"main\":true", "", false},
        {"\"main\":true", "\"main\":true,\"main\":true", false},
        {"\"Video\"", "\"Smell\"", false},
    };
    for (auto const& change : changes) {
        auto const changed = text::replace_all(whole, change.what, change.with);
        // A replacement that finds nothing would leave the cache intact and the case would prove
        // nothing.
        ASSERT_NE(changed, whole) << change.what;
        folder.file("cache/ffmpeg/catalog.json", changed);
        auto const before = runs();
        load_or_build(ffmpeg, cache);
        EXPECT_EQ(runs() == before, change.served) << change.what << " -> " << change.with;
    }
    // The time of the file is part of what makes an executable the same: one second later is
    // enough to ask it again, although its content did not change.
    fs::last_write_time(ffmpeg, fs::last_write_time(ffmpeg) + std::chrono::seconds(1));
    auto const before = runs();
    EXPECT_EQ(load_or_build(ffmpeg, cache), built);
    EXPECT_GT(runs(), before);
}

// Else every filter would be refused until the program ends, or until the user installs another ffmpeg.
TEST(CatalogCache, AsksOnceMoreWhereAListingFailed) {
    aiselkwin_tests::TemporaryFolder const folder;
    // The first question for the filters creates a folder and fails. At the second one mkdir fails
    // because the folder exists, so the script goes on and prints the list. The listing option has
    // to be the second argument for this to work.
    auto const ffmpeg =
        folder.file("ffmpeg", "#!/bin/sh\n[ \"$2\" = -filters ] && mkdir \"$0.asked\" && exit 1\n"
                              "printf 'Filters:\n TS blur V->V Blur\nMain options:\n-y   yes\n'\n");
    fs::permissions(ffmpeg, fs::perms::owner_all);
    CatalogSlot slot;
    // The first catalogue is served although it lacks the filters, and the next call builds it
    // anew.
    EXPECT_FALSE(slot.of(ffmpeg)->has_filter("blur"));
    EXPECT_TRUE(slot.of(ffmpeg)->has_filter("blur"));

    auto const never = folder.path() / "missing";
    // A program that does not exist fails each time. The slot tries twice, giving two objects, and
    // then keeps the second, so a broken ffmpeg is not started at every call.
    auto const first = slot.of(never), second = slot.of(never);
    EXPECT_NE(first, second);
    EXPECT_EQ(slot.of(never), second);
}

TEST(CatalogCache, KeepsNothingWithoutOptionsAndServesWithoutAFolder) {
    aiselkwin_tests::TemporaryFolder const folder;
    // /bin/false runs but prints nothing, and the missing program does not even start. Neither may
    // leave a file behind that would be served later.
    EXPECT_FALSE(load_or_build("/bin/false", folder.path()).is_whole);
    EXPECT_FALSE(load_or_build(folder.path() / "missing", folder.path()).is_whole);
    EXPECT_FALSE(fs::exists(folder.path() / "catalog.json"));
    auto const ffmpeg = noting_ffmpeg(folder);
    // The cache folder would have to lie inside a regular file and cannot be created, yet the
    // catalogue is still returned.
    EXPECT_FALSE(load_or_build(ffmpeg, ffmpeg / "no folder").options.empty());
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::catalog
