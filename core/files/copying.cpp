#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/files.h"

#include <cerrno>
#include <fcntl.h>
#include <fmt/format.h>
#include <functional>
#include <limits>
#include <sys/stat.h>
#include <unistd.h>

namespace aiselkwin_core::files {

namespace {

constexpr log::Logger logger{"aiselkwin_core::files"};

IoError system_error(int code = errno) {
    return platform::SystemError{code};
}

IoError trash_unfinished_copy(IoError error, fs::path const& path) {
    auto const trashed = platform::move_to_trash(path);
    auto const shown = path_parts::display(path);
    error.detail += trashed ? fmt::format("; the unfinished copy {} went to the trash", shown)
                            : fmt::format("; the unfinished copy {} could not be trashed: {}", shown,
                                          trashed.error().detail);
    return error;
}

std::expected<void, IoError> copy_bytes(platform::Descriptor const& from, platform::Descriptor const& to) {
    std::vector<std::byte> piece(1 << 20);
    for (;;) {
        auto const count = TRY(platform::read_some(from, piece));
        if (count == 0) break;
        TRY(platform::write_all(to, std::span(piece).first(count)));
    }
    // Only when a file is closed does a network disk say that it did not fit. Any of its descriptors will do.
    if (close(dup(to.get())) != 0) return std::unexpected(system_error());
    return {};
}

// Whether the target's name was free, and the copy made.
using Copied = std::expected<bool, IoError>;

Copied copy_file_no_replace(fs::path const& source, fs::path const& target) {
    // Opening a pipe would wait for somebody who writes to it.
    platform::Descriptor const from(open(source.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status {};
    if (!from || fstat(from.get(), &status) != 0) return std::unexpected(system_error());
    if (S_ISDIR(status.st_mode)) return std::unexpected(system_error(EISDIR));
    if (!S_ISREG(status.st_mode))
        return std::unexpected(IoError(EINVAL, path_parts::display(source) + " is not a file"));
    platform::Descriptor to(open(target.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (!to && errno == EEXIST) return false;
    if (!to) return std::unexpected(system_error());
    auto const copied = copy_bytes(from, to);
    to.close();
    if (!copied) return std::unexpected(trash_unfinished_copy(copied.error(), target));
    return true;
}

// Into a new, empty folder.
std::expected<void, IoError> copy_folder_tree(fs::path const& source, fs::path const& target) {
    std::error_code error;
    fs::directory_iterator all(source, error);
    for (; !error && all != fs::directory_iterator(); all.increment(error)) {
        auto const& entry = all->path();
        auto const copy = target / entry.filename();
        auto const type = fs::symlink_status(entry, error).type();
        if (error) break;
        if (type == fs::file_type::directory) {
            fs::create_directory(copy, error);
            if (error) break;
            TRY(copy_folder_tree(entry, copy));
        } else if (type == fs::file_type::regular) {
            TRY(copy_file_no_replace(entry, copy));
        } else {
            logger.info("the copy passes over the {} {}",
                        type == fs::file_type::symlink ? "link" : "special file", path_parts::display(entry));
        }
    }
    if (error) return std::unexpected(system_error(error.value()));
    return {};
}

Copied copy_folder(fs::path const& source, fs::path const& target) {
    if (mkdir(target.c_str(), 0777) != 0) {
        if (errno == EEXIST) return false;
        return std::unexpected(system_error());
    }
    auto const copied = copy_folder_tree(source, target);
    if (!copied) return std::unexpected(trash_unfinished_copy(copied.error(), target));
    return true;
}

// Tries "name", "name (1)", "name (2)" and so on until `put` finds one free.
std::expected<fs::path, IoError> under_free_name(fs::path const& folder, std::string const& name,
                                                 std::function<Copied(fs::path const&)> const& put) {
    for (std::uint32_t number = 0;; ++number) {
        auto target = folder / (number == 0 ? name : numbered_name(name, number));
        if (TRY(put(target))) return target;
        if (number == std::numeric_limits<std::uint32_t>::max())
            return std::unexpected(
                IoError(EEXIST, fmt::format("no free name for {} in {}", path_parts::display(name),
                                            path_parts::display(folder))));
    }
}

std::expected<std::string, IoError> name_of(fs::path const& source) {
    if (auto name = path_parts::file_name(source)) return *std::move(name);
    return std::unexpected(IoError(EINVAL, path_parts::display(source) + " has no name"));
}

fs::path real_path(fs::path const& path) {
    std::error_code error;
    auto real = fs::canonical(path, error);
    return error ? path : real;
}

} // namespace

std::expected<fs::path, IoError> copy_into_folder(fs::path const& source, fs::path const& folder) {
    auto const name = TRY(name_of(source));
    std::error_code error;
    auto const status = fs::symlink_status(source, error);
    if (error) return std::unexpected(system_error(error.value()));
    if (!fs::is_directory(status))
        return under_free_name(folder, name, std::bind_front(copy_file_no_replace, source));

    auto const real_source = fs::canonical(source, error);
    auto const real_folder = error ? fs::path() : fs::canonical(folder, error);
    if (error) return std::unexpected(system_error(error.value()));
    if (path_parts::is_inside(real_folder, real_source))
        return std::unexpected(IoError(EINVAL, "cannot copy a folder into itself"));
    return under_free_name(folder, name, std::bind_front(copy_folder, source));
}

std::string text_of(MoveError const& error) {
    return match(
        error, [](IoError const& e) { return e.text(); },
        [](SourceKept const& e) {
            return fmt::format("copied to {} but the source could not be trashed: {}",
                               path_parts::display(e.copy), e.detail);
        });
}

std::expected<fs::path, MoveError> move_into_folder(fs::path const& source, fs::path const& folder) {
    auto const name = TRY(name_of(source));
    if (path_parts::same(real_path(*path_parts::parent(source)), real_path(folder))) return source;

    auto moved = under_free_name(folder, name, [&](fs::path const& target) -> Copied {
        auto const renamed = rename_no_replace(source, target);
        if (renamed) return true;
        if (renamed.error().code == EEXIST) return false;
        return std::unexpected(renamed.error());
    });
    if (moved) return *std::move(moved);
    if (moved.error().code != EXDEV) return std::unexpected(std::move(moved).error());

    auto const copy = TRY(copy_into_folder(source, folder));
    auto const trashed = platform::move_to_trash(source);
    if (!trashed) return std::unexpected(SourceKept{.copy = copy, .detail = trashed.error().detail});
    return copy;
}

} // namespace aiselkwin_core::files
