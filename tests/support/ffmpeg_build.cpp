/*
 * Packs two shell scripts into a real .tar.xz archive and describes it as a pinned build, with the
 * digest and size that a download of it must have. The packing is done by python3, which the
 * machine needs to have.
 */
#include "tests/support/ffmpeg_build.h"

#include "core/process.h"
#include "core/sha256.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_tests {

using namespace aiselkwin_core;
using namespace aiselkwin_core::ffmpeg::download;
using ffmpeg::ExecutableRole;

std::string const& packed_ffmpeg() {
    // Packed on the first call and kept for the whole process. An archive records file times, so
    // packing again could give other bytes, and a digest handed out earlier would no longer fit.
    static std::string const content = [] {
        TemporaryFolder const folder;
        folder.file("build/bin/ffmpeg", "#!/bin/sh\necho ffmpeg version new\n");
        folder.file("build/bin/ffprobe", "#!/bin/sh\necho ffprobe version new\n");
        auto const file = folder.path() / "build.tar.xz";
        auto const run = process::run_program(
            "python3",
            {"-c",
             "import sys, tarfile\n"
             "with tarfile.open(sys.argv[1], 'w:xz') as archive: archive.add(sys.argv[2], 'build')",
             file, folder.path() / "build"},
            std::chrono::seconds(60));
        EXPECT_TRUE(run && run->success);
        return read_file(file);
    }();
    return content;
}

PinnedBuild pinned_ffmpeg(std::string const& address) {
    Sha256 digest;
    digest.add(packed_ffmpeg());
    // The paths begin with "build/" because the packing stores the folder under that name,
    // wherever the temporary folder lies.
    PinnedArchive archive{.address = address,
                          .sha256 = digest.finish(),
                          .files = {{"build/bin/ffmpeg", ExecutableRole::Ffmpeg},
                                    {"build/bin/ffprobe", ExecutableRole::Ffprobe}},
                          .size = packed_ffmpeg().size(),
                          .kind = archive::ArchiveKind::TarXz};
    return {{Arch::X64, Os::Linux}, {std::move(archive)}};
}

} // namespace aiselkwin_tests
