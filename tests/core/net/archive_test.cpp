/*
 * Checks the unpacking of chosen files from zip and tar.xz archives. Each test describes its
 * archives as short Python programs, lets one Python run write them into a temporary folder under
 * their numbers, and then extracts two entries from each. An empty text stands for success,
 * otherwise the exact message is compared. The broken archives are good ones with single bytes
 * patched, so that each message can be traced to one field.
 */
#include "core/archive.h"

#include "core/process.h"
#include "tests/support/temporary_folder.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::archive {
namespace {

using aiselkwin_tests::read_file;
using aiselkwin_tests::TemporaryFolder;

// Python's own writers, since they also write what no well-meaning tool would.
constexpr std::string_view writers = R"(
import io, lzma, struct, sys, tarfile, zipfile, warnings
warnings.simplefilter("ignore")
big = b"0123456789" * 20000
def zip(*entries, link=None, **options):
    with zipfile.ZipFile(path, "w", zipfile.ZIP_DEFLATED, **options) as z:
        for name, data in entries:
            info = zipfile.ZipInfo("placeholder")
            info.filename = name
            info.compress_type = zipfile.ZIP_DEFLATED
            if name == link: info.create_system, info.external_attr = 3, 0o120777 << 16
            z.writestr(info, data)
def tar(*entries, link=None, kind=tarfile.SYMTYPE, form=tarfile.PAX_FORMAT):
    raw = io.BytesIO()
    with tarfile.open(fileobj=raw, mode="w", format=form) as t:
        for name, data in entries:
            info = tarfile.TarInfo(name)
            info.size = len(data)
            if name == link: info.type, info.linkname, info.size = kind, "/etc/passwd", 0
            if name.endswith("/"): info.type = tarfile.DIRTYPE
            t.addfile(info, io.BytesIO(data))
    open(path, "wb").write(lzma.compress(raw.getvalue()))
def patch(at, new):
    data = bytearray(open(path, "rb").read())
    at = at if at >= 0 else len(data) + at
    data[at:at + len(new)] = new
    open(path, "wb").write(data)
)";

// One run for all programs; each writes one archive, named by its number.
void write_archives(fs::path const& folder, std::vector<std::string> const& programs) {
    std::string script(writers);
    // Each program finds its own target in path, which is set anew before it, so the number of a
    // program is also the name of its file.
    for (std::size_t i = 0; i < programs.size(); ++i)
        script += fmt::format("path = sys.argv[1] + '/{}'\n{}\n", i, programs[i]);
    auto const run =
        process::run_program("python3", {"-c", script, folder.string()}, std::chrono::seconds(60));
    // A failed ASSERT leaves only this function; the caller goes on and then fails on the missing
    // archives.
    ASSERT_TRUE(run && run->success);
}

class Archive : public testing::Test {
protected:
    // Asks for bin/one and bin/two; the text of the failure, or nothing.
    std::string extracted(std::size_t number, ArchiveKind kind, std::uint64_t cap = 1'000'000) const {
        // The wanted name is written in a roundabout way on purpose: it must match "bin/one" and
        // "./bin/one" in the archive, yet messages about a missing entry repeat it as it was asked
        // for.
        auto const result = extract(folder.path() / std::to_string(number), kind,
                                    {{"bin//./one", one}, {"bin/two", two}}, folder.path(), cap, {});
        return result ? "" : text_of(result.error());
    }
    TemporaryFolder folder;
    fs::path one = folder.path() / "one";
    fs::path two = folder.path() / "two";
};

TEST_F(Archive, GivesTheWantedFilesOfBothKinds) {
    // A tar header has room for 100 bytes of name, so 300 force an extra record, which the two tar
    // formats write differently. The entries behind it must still be found.
    std::string const long_name(300, 'n');
    write_archives(
        folder.path(),
        {R"(zip(("bin/", b""), ("bin/two", b"2"), ("./bin/one", big), ("other", b"x")))",
         "tar((\"bin/\", b\"\"), (\"" + long_name + R"(", b"x"), ("bin/two", b"2"), ("./bin/one", big)))",
         "tar((\"" + long_name +
             R"(", b"x"), ("bin/two", b"2"), ("bin/one", big), form=tarfile.GNU_FORMAT))"});
    for (std::size_t i = 0; i < 3; ++i) {
        auto const kind = i == 0 ? ArchiveKind::Zip : ArchiveKind::TarXz;
        EXPECT_EQ(extracted(i, kind), "") << i;
        EXPECT_EQ(read_file(one).size(), 200'000U);
        EXPECT_EQ(read_file(one).substr(199'990), "0123456789");
        EXPECT_EQ(read_file(two), "2");
        EXPECT_FALSE(fs::exists(folder.path() / "archive.tar"));
        // The two files make 200,000 + 1 bytes, one more than this cap.
        EXPECT_EQ(extracted(i, kind, 200'000), "the archive extracts to more than 200000 bytes");
    }
}

// One bad entry is enough to refuse an archive, even when both wanted files are in it. Names are
// compared after tidying, so "bin//one" repeats "bin/one"; a repeated name that nobody asked for
// does no harm. In the zip rows, byte 37 is the first of the packed data, behind a header of 30
// bytes and the 7 of "bin/one", and the sixth byte from the end begins the offset of the
// directory.
TEST_F(Archive, IsRefusedWholeForWhatItMustNotHold) {
    // In the xz rows, the stream header takes 12 bytes, so byte 12 is the size of the first block
    // header and byte 16 the dictionary size. The footer takes 12 as well: its last byte ends the
    // magic, and the eighth from the end begins the size of the index. Header and footer together
    // need 24 bytes, so 23 are too short.
    struct {
        std::string program, result;
    } const cases[] = {
        {R"(zip(*good, ("../evil", b"")))", R"(unsafe archive entry refused: "../evil")"},
        {R"(zip(*good, ("C:/x", b"")))", R"(unsafe archive entry refused: "C:/x")"},
        {R"(zip(*good, ("a\\b", b"")))", R"(unsafe archive entry refused: "a\\b")"},
        {R"(zip(*good, ("/abs", b"")))", R"(unsafe archive entry refused: "/abs")"},
        {R"(zip(*good, ("link", b"/etc/passwd"), link="link"))", R"(unsafe archive entry refused: "link")"},
        {R"(zip(*good, ("bin//one", b"again")))", R"(the archive has entry "bin/one" twice)"},
        {R"(zip(*good, ("x", b""), ("x", b"")))", ""},
        {R"(zip(*good[1:]))", R"(the archive has no entry "bin//./one")"},
        {R"(zip(*good); patch(37, b"\xff"))", "corrupt archive: invalid deflate data"},
        {R"(zip(*good); patch(40, b"\0\0\0"))", "corrupt archive: invalid checksum"},
        {R"(zip(*good); patch(-6, b"\xff\xff\xff"))",
         "corrupt archive: the directory lies outside the archive"},
        {R"(open(path, "wb").write(b"PK"))", "corrupt archive: no directory found"},
        {R"(tar(*good, ("../evil", b"")))", R"(unsafe archive entry refused: "../evil")"},
        {R"(tar(*good, ("link", b""), link="link"))", R"(unsafe archive entry refused: "link")"},
        {R"(tar(*good, ("link", b""), link="link", kind=tarfile.LNKTYPE))",
         R"(unsafe archive entry refused: "link")"},
        {R"(tar(*good, ("pipe", b""), link="pipe", kind=tarfile.FIFOTYPE))",
         R"(unsafe archive entry refused: "pipe")"},
        {R"(tar(*good, ("./bin/one", b"again")))", R"(the archive has entry "bin/one" twice)"},
        {R"(tar(*good[:1]))", R"(the archive has no entry "bin/two")"},
        {R"(open(path, "wb").write(b"x" * 23))", "corrupt archive: xz: too short"},
        {R"(tar(*good); patch(-1, b"X"))", "corrupt archive: xz: no stream footer"},
        {R"(tar(*good); patch(-8, b"\xff\xff"))", "corrupt archive: xz: index out of the stream"},
        {R"(tar(*good); patch(12, b"\0"))", "corrupt archive: xz: empty block header"},
        {R"(tar(*good); patch(16, b"\x28"))",
         "the archive declares a 4294967295-byte LZMA2 dictionary, more than 536870912 bytes"},
        {R"(tar(*good); patch(16, b"\x29"))", "corrupt archive: xz: LZMA2 dictionary size"},
        {R"(tar(*good); patch(60, b"\0\0\0\0"))", "corrupt archive: corrupt xz stream"},
    };
    std::vector<std::string> programs;
    for (auto const& c : cases)
        programs.push_back(R"(good = (("bin/one", b"one" * 50), ("bin/two", b"two")); )" + c.program);
    write_archives(folder.path(), programs);
    for (std::size_t i = 0; i < programs.size(); ++i) {
        auto const& [program, result] = cases[i];
        // A row that writes raw bytes does not show its kind in the program, so the expected
        // message decides: "xz" in it means a tar.
        bool const is_tar = program.starts_with("tar") || result.contains("xz");
        EXPECT_EQ(extracted(i, is_tar ? ArchiveKind::TarXz : ArchiveKind::Zip), result) << program;
    }
}

TEST_F(Archive, BelievesNoDeclaredSize) {
    // The directory says 10 bytes; the data unpack to 200,000.
    write_archives(folder.path(), {R"(
zip(("bin/one", big), ("bin/two", b"2"))
data = open(path, "rb").read()
patch(data.index(b"PK\x01\x02") + 24, struct.pack("<I", 10)))"});
    // The cap has to count the bytes that come out, since the 10 in the directory would pass.
    // Output stops at the cap, so the file on disk, checked next, never grows beyond it.
    EXPECT_EQ(extracted(0, ArchiveKind::Zip, 100'000), "the archive extracts to more than 100000 bytes");
    EXPECT_LE(fs::file_size(one), 100'000U);
}

TEST_F(Archive, StopsWhenAsked) {
    auto const flag = std::make_unique<CancelFlag>();
    // Asked to stop before it begins, so the result does not depend on how fast the archive
    // unpacks.
    flag->request_stop();
    write_archives(folder.path(), {R"(tar(("bin/one", big)))"});
    auto const result = extract(folder.path() / "0", ArchiveKind::TarXz, {{"bin/one", one}}, folder.path(),
                                1'000'000, flag->get_token());
    EXPECT_EQ(text_of(result.error()), "extraction cancelled");
}

} // namespace
} // namespace aiselkwin_core::archive
