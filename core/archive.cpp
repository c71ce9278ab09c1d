/*
 * Extracts chosen entries from a zip file or an xz-compressed tar. Zip entries are taken straight
 * from the input, while xz is first unpacked into a tar in the scratch folder and the entries are
 * then taken from that. Input reads at given offsets, and Output writes under a byte budget and a
 * cancel token; write_entry joins an entry's reader to such an output. Failures travel up as
 * ArchiveError values, which text_of puts into words.
 */
#include "core/archive.h"

#include "core/archive/parts.h"
#include "core/base/result.h"
#include "core/base/text.h"

#include <cerrno>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

namespace aiselkwin_core::archive {

std::string text_of(ArchiveError const& error) {
    return match(
        error, [](Io const& e) { return "archive I/O error: " + e.detail; },
        [](Corrupt const& e) { return "corrupt archive: " + e.detail; },
        [](UnsafeEntry const& e) { return "unsafe archive entry refused: " + text::quoted(e.name); },
        [](MissingEntry const& e) { return "the archive has no entry " + text::quoted(e.name); },
        [](DuplicateEntry const& e) {
            return fmt::format("the archive has entry {} twice", text::quoted(e.name));
        },
        [](TooLarge const& e) { return fmt::format("the archive extracts to more than {} bytes", e.cap); },
        [](DictionaryTooLarge const& e) {
            return fmt::format("the archive declares a {}-byte LZMA2 dictionary, more than {} bytes",
                               e.declared, e.limit);
        },
        [](WasCancelled const&) { return std::string("extraction cancelled"); });
}

// Turns an entry's name into a clean relative path: "./a//b" becomes "a/b", while "a/../b" is
// refused even though it would stay inside. A name such as "./" gives an empty path, not a
// refusal.
std::optional<std::string> entry_path(std::string_view name) {
    if (name.empty() || name.starts_with('/') ||
        name.find_first_of(std::string_view("\0:\\", 3)) != name.npos)
        return std::nullopt;
    std::string path;
    for (auto const component : text::split(name, '/')) {
        if (component == "..") return std::nullopt;
        if (component.empty() || component == ".") continue;
        if (!path.empty()) path += '/';
        path += component;
    }
    return path;
}

Result<Input> Input::open(fs::path const& path) {
    Input input;
    input.file_ = platform::Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!input.file_ || fstat(input.file_.get(), &status) != 0) return io_failure({errno});
    input.size_ = static_cast<std::uint64_t>(status.st_size);
    return input;
}

// May return fewer bytes than asked for, and 0 means the end. The size is the one taken at
// opening. The read leaves no file position behind, so calls do not disturb each other.
Result<std::size_t> Input::read_at(std::uint64_t offset, std::span<std::byte> into) const {
    if (offset >= size_) return 0;
    for (;;) {
        auto const count = pread(file_.get(), into.data(), into.size(), static_cast<off_t>(offset));
        if (count >= 0) return static_cast<std::size_t>(count);
        if (errno != EINTR) return corrupt(platform::SystemError{errno}.text());
    }
}

// Repeats short reads until the span is full. Both an early end and a failed read are reported
// with the caller's text.
Result<void> Input::read_exact_at(std::uint64_t offset, std::span<std::byte> into,
                                  std::string_view when_short) const {
    while (!into.empty()) {
        auto const count = read_at(offset, into);
        if (!count || *count == 0) return corrupt(std::string(when_short));
        offset += *count;
        into = into.subspan(*count);
    }
    return {};
}

Result<Output> Output::create(fs::path const& path) {
    Output output;
    output.file_ = platform::Descriptor(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    if (!output.file_) return io_failure({errno});
    return output;
}

Result<void> Output::write(std::span<std::byte const> bytes, Budget& budget, CancelToken const& cancel) {
    if (cancel.stop_requested()) return std::unexpected(WasCancelled{});
    // Checked before anything is written, so a piece that does not fit leaves no part on disk:
    // with 30 bytes remaining of a cap of 100, a piece of 40 is refused and the error names 100.
    // The budget is the caller's, so files written with the same one share its total.
    if (bytes.size() > budget.remaining) return std::unexpected(TooLarge{budget.cap});
    budget.remaining -= bytes.size();
    if (auto const written = platform::write_all(file_, bytes); !written) return io_failure(written.error());
    return {};
}

Result<void> Output::flush() {
    if (fsync(file_.get()) != 0) return io_failure({errno});
    return {};
}

Result<void> write_entry(EntryReader const& read, fs::path const& destination, Budget& budget,
                         CancelToken const& cancel) {
    auto output = TRY(Output::create(destination));
    auto const piece = std::make_unique<Piece>();
    for (;;) {
        if (cancel.stop_requested()) return std::unexpected(WasCancelled{});
        auto const count = TRY(read(*piece));
        // A count of zero is the entry's end; an empty entry thus still leaves an empty file.
        // Success is reported only after the data has been synced.
        if (count == 0) return output.flush();
        TRY(output.write(std::span(*piece).first(count), budget, cancel));
    }
}

std::expected<void, ArchiveError> extract(fs::path const& archive, ArchiveKind kind,
                                          std::vector<WantedEntry> const& wanted, fs::path const& scratch,
                                          std::uint64_t cap, CancelToken const& cancel) {
    TRY(normalised<bool>(wanted)); // a name that cannot be wanted is the caller's mistake: say so first
    auto const input = TRY(Input::open(archive));
    if (kind == ArchiveKind::Zip) return extract_zip(input, wanted, cap, cancel);
    TRY(check_xz_container(input));
    auto const tar = scratch / "archive.tar";
    // The cap applies to the unpacked tar as a whole, headers and unwanted entries included, and
    // then again to what is extracted from it.
    TRY(decode_xz(input, tar, cap, cancel));
    // The result is kept instead of returned at once, so that the tar is removed after a failed
    // extraction too. An error in removing it does not replace the result.
    auto extracted = extract_tar(tar, wanted, cap, cancel);
    std::error_code ignored;
    fs::remove(tar, ignored);
    return extracted;
}

} // namespace aiselkwin_core::archive
