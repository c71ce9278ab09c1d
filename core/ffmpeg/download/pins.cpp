/*
 * Keeps the table of pinned builds and decides which of them may be offered. Windows and Linux
 * rows have one archive with both programs, macOS rows one zip for each program. offered_build
 * looks for the row of this_platform and returns it only if check_pin finds no fault, so an
 * incomplete row is treated like a missing one. The same file_name that builds the paths of the
 * shared archives is used to check them.
 */
#include "core/ffmpeg/download/pins.h"

#include "core/base/text.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg::download {

namespace {

using archive::ArchiveKind;

std::string file_name(ExecutableRole role, Os os) {
    return std::string(role_name(role)) + (os == Os::Windows ? ".exe" : "");
}

// Nobody has verified a digest yet. Until somebody does, and enters it here with the archive's address, the
// program says that there is no build to download.
std::string const no_digest(64, '0');

// One archive with a folder of programs.
PinnedBuild both_in_one(Platform platform, std::string_view build_name, ArchiveKind kind,
                        std::uint64_t size) {
    // Both programs are entries of this one archive. With the build name "linux64" their folder is
    // "ffmpeg-n9.1-7-gb19b76de55-linux64-gpl-9.1/bin/".
    PinnedArchive archive{.sha256 = no_digest, .size = size, .kind = kind};
    for (auto const role : executable_roles)
        archive.files.push_back({fmt::format("ffmpeg-n9.1-7-gb19b76de55-{}-gpl-9.1/bin/{}", build_name,
                                             file_name(role, platform.os)),
                                 role});
    return {platform, {std::move(archive)}};
}

// Here the path is the bare program name, at the top of its own zip.
PinnedBuild one_each(Arch arch, std::uint64_t ffmpeg_size, std::uint64_t ffprobe_size) {
    PinnedBuild build{{arch, Os::MacOs}, {}};
    for (auto const& [role, size] :
         {std::pair{ExecutableRole::Ffmpeg, ffmpeg_size}, std::pair{ExecutableRole::Ffprobe, ffprobe_size}})
        build.archives.push_back({.sha256 = no_digest,
                                  .files = {{std::string(role_name(role)), role}},
                                  .size = size,
                                  .kind = ArchiveKind::Zip});
    return build;
}

// Capital letters are refused as well, so a digest must be entered in lower case.
bool is_digest(std::string_view text) {
    return text.size() == 64 && text != no_digest && text.find_first_not_of("0123456789abcdef") == text.npos;
}

// Counts over the whole build, because the two programs may lie in different archives.
std::ptrdiff_t count_files(PinnedBuild const& build, ExecutableRole role) {
    std::ptrdiff_t count = 0;
    for (auto const& archive : build.archives)
        count += std::ranges::count(archive.files, role, &PinnedFile::role);
    return count;
}

} // namespace

std::string text_of(Platform const& platform) {
    // Indexed by the value of Os, so the order must stay that of the enum.
    constexpr std::array<std::string_view, 3> systems{"windows", "linux", "macos"};
    return fmt::format("{}-{}", systems[std::size_t(platform.os)],
                       platform.arch == Arch::X64 ? "x64" : "arm64");
}

std::optional<Platform> this_platform() {
#if defined(__x86_64__)
    return Platform{Arch::X64, Os::Linux};
#elif defined(__aarch64__)
    return Platform{Arch::Arm64, Os::Linux};
#else
    return std::nullopt;
#endif
}

std::string text_of(NoPinnedBuild const& error) {
    std::string const text = "no pinned ffmpeg build for this platform";
    return error.platform ? fmt::format("{} ({})", text, text_of(*error.platform)) : text;
}

std::span<PinnedBuild const> pinned_builds() {
    // Built on the first call and kept until the program ends, so the returned span stays valid.
    static std::array const builds{
        both_in_one({Arch::X64, Os::Windows}, "win64", ArchiveKind::Zip, 204'967'991),
        both_in_one({Arch::Arm64, Os::Windows}, "winarm64", ArchiveKind::Zip, 145'251'611),
        both_in_one({Arch::X64, Os::Linux}, "linux64", ArchiveKind::TarXz, 64'532'092),
        both_in_one({Arch::Arm64, Os::Linux}, "linuxarm64", ArchiveKind::TarXz, 54'513'760),
        one_each(Arch::X64, 34'064'287, 33'959'464),
        one_each(Arch::Arm64, 28'623'086, 28'541'295),
    };
    return builds;
}

std::expected<PinnedBuild, NoPinnedBuild> offered_build() {
    auto const platform = this_platform();
    for (auto const& build : pinned_builds())
        if (build.platform == platform && pin_is_usable(build)) return build;
    return std::unexpected(NoPinnedBuild{platform});
}

bool pin_is_usable(PinnedBuild const& build) {
    return check_pin(build).has_value();
}

// Stops at the first fault: sizes and digests of all archives come first, then the programs one by
// one.
std::expected<void, std::string> check_pin(PinnedBuild const& build) {
    auto const platform = text_of(build.platform);
    for (auto const& archive : build.archives)
        if (archive.size == 0 || !is_digest(archive.sha256))
            return std::unexpected(fmt::format("no digest pinned for {} ({})", platform, archive.address));
    for (auto const role : executable_roles) {
        // Zero means that the program is missing, two that it is named twice, in one archive or
        // across several.
        if (auto const count = count_files(build, role); count != 1)
            return std::unexpected(
                fmt::format("the pin of {} names {} {} times", platform, role_name(role), count));
        // Compares what follows the last slash. For "x/bin/ffmpeg" that is "ffmpeg"; without a
        // slash, rfind gives npos, and npos + 1 wraps to 0, so the whole path is compared.
        for (auto const& archive : build.archives)
            for (auto const& file : archive.files)
                if (file.role == role &&
                    file.path.substr(file.path.rfind('/') + 1) != file_name(role, build.platform.os))
                    return std::unexpected(
                        fmt::format("the pin of {} names {} for {}", platform, file.path, role_name(role)));
    }
    return {};
}

} // namespace aiselkwin_core::ffmpeg::download
