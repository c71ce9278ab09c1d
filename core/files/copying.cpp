#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/files.h"

#include <array>
#include <cerrno>
#include <fcntl.h>
#include <fmt/format.h>
#include <limits>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

namespace aiselkwin_core::files {

namespace {

constexpr log::Logger logger{"aiselkwin_core::files"};

IoError system_error(int code = errno) {
    return platform::SystemError{code};
}

enum class Purpose { Copy, Move };

// Copies one entry with all that is in it, and is done when that is on the disk. Who may not read the original may
// not read the copy either, not even while it is written. The copy of something that moves also has its links and
// dates.
class Copier {
public:
    Copier(Purpose purpose, CancelToken const& cancel) : purpose_(purpose), cancel_(cancel) {}

    std::expected<void, IoError> copy(fs::path const& source, fs::path const& target, bool is_folder) {
        if (!is_folder) return copy_file(source, target);
        TRY(copy_folder(source, target));
        // Nothing more comes into any of them: it would change their dates, and some may not be written to.
        for (auto const& [folder, original] : folders_) {
            platform::Descriptor const made(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
            if (!made) return std::unexpected(system_error());
            TRY(finish(made, original));
        }
        return {};
    }

    [[nodiscard]] std::size_t left_out() const { return left_out_; }

private:
    std::expected<void, IoError> copy_file(fs::path const& source, fs::path const& target) {
        // Opening a pipe would wait for somebody who writes to it.
        platform::Descriptor const from(open(source.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
        struct stat status {};
        if (!from || fstat(from.get(), &status) != 0) return std::unexpected(system_error());
        if (S_ISDIR(status.st_mode)) return std::unexpected(system_error(EISDIR));
        if (!S_ISREG(status.st_mode))
            return std::unexpected(IoError(EINVAL, path_parts::display(source) + " is not a file"));
        platform::Descriptor const to(open(target.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        if (!to) return std::unexpected(system_error());
        TRY(copy_bytes(from, to));
        TRY(finish(to, status));
        // Only when a file is closed does a network disk say that it did not fit. Any of its descriptors will
        // do.
        if (close(dup(to.get())) != 0) return std::unexpected(system_error());
        return {};
    }

    std::expected<void, IoError> copy_folder(fs::path const& source, fs::path const& target) {
        struct stat status {};
        if (lstat(source.c_str(), &status) != 0 || mkdir(target.c_str(), 0700) != 0)
            return std::unexpected(system_error());
        std::error_code error;
        fs::directory_iterator all(source, error);
        for (; !error && all != fs::directory_iterator(); all.increment(error)) {
            auto const& entry = all->path();
            auto const copy = target / entry.filename();
            auto const type = fs::symlink_status(entry, error).type();
            if (error) break;
            if (type == fs::file_type::directory)
                TRY(copy_folder(entry, copy));
            else if (type == fs::file_type::regular)
                TRY(copy_file(entry, copy));
            else
                pass_over(entry, copy, type);
        }
        if (error) return std::unexpected(system_error(error.value()));
        folders_.push_back({target, status});
        return {};
    }

    std::expected<void, IoError> copy_bytes(platform::Descriptor const& from,
                                            platform::Descriptor const& to) {
        std::span const piece(piece_.get(), piece_size);
        for (;;) {
            throw_if_cancelled(cancel_);
            auto const count = TRY(platform::read_some(from, piece));
            if (count == 0) return {};
            TRY(platform::write_all(to, piece.first(count)));
        }
    }

    // A disk that knows no modes or dates still takes the copy.
    std::expected<void, IoError> finish(platform::Descriptor const& copy, struct stat const& original) {
        struct stat made {};
        if (fstat(copy.get(), &made) == 0) {
            // What a folder hands on to all that comes into it is up to the place, not to the original. And its owner may
            // put things into it, also when it comes from a disk to which nobody can write.
            mode_t const of_folder = S_ISDIR(made.st_mode) ? (made.st_mode & S_ISGID) | S_IWUSR : 0;
            (void)fchmod(copy.get(), (original.st_mode & 0777) | of_folder);
        }
        std::array const dates{original.st_atim, original.st_mtim};
        if (purpose_ == Purpose::Move) (void)futimens(copy.get(), dates.data());
        // EINVAL: a folder on a disk that keeps its names by other means
        if (fsync(copy.get()) != 0 && errno != EINVAL) return std::unexpected(system_error());
        return {};
    }

    void pass_over(fs::path const& entry, fs::path const& copy, fs::file_type type) {
        bool const link = type == fs::file_type::symlink;
        std::error_code error;
        if (link && purpose_ == Purpose::Move) fs::copy_symlink(entry, copy, error);
        if (link && purpose_ == Purpose::Move && !error) return;
        ++left_out_;
        logger.info("the copy passes over the {} {}", link ? "link" : "special file",
                    path_parts::display(entry));
    }

    static constexpr std::size_t piece_size = 1 << 20;

    Purpose purpose_;
    CancelToken const& cancel_;
    std::unique_ptr<std::byte[]> piece_ = std::make_unique_for_overwrite<std::byte[]>(piece_size);
    std::vector<std::pair<fs::path, struct stat>> folders_; // the inner ones first
    std::size_t left_out_ = 0;
};

// Moves it to "name", "name (1)", "name (2)" and so on, whichever is free first.
std::expected<fs::path, IoError> place(fs::path const& entry, fs::path const& folder,
                                       std::string const& name) {
    for (std::uint32_t number = 0;; ++number) {
        auto target = folder / (number == 0 ? name : numbered_name(name, number));
        auto const placed = rename_no_replace(entry, target);
        if (placed) return target;
        if (placed.error().code != EEXIST) return std::unexpected(placed.error());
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

std::expected<void, IoError> check_not_inside(fs::path const& folder, fs::path const& source,
                                              std::string_view verb) {
    std::error_code error;
    auto const real_source = fs::canonical(source, error);
    auto const real_folder = error ? fs::path() : fs::canonical(folder, error);
    if (error) return std::unexpected(system_error(error.value()));
    if (path_parts::is_inside(real_folder, real_source))
        return std::unexpected(IoError(EINVAL, fmt::format("cannot {} a folder into itself", verb)));
    return {};
}

std::expected<bool, IoError> is_folder(fs::path const& source) {
    std::error_code error;
    bool const folder = fs::is_directory(fs::symlink_status(source, error));
    if (error) return std::unexpected(system_error(error.value()));
    return folder;
}

std::expected<fs::path, IoError> copy_with(Copier& copier, fs::path const& source, fs::path const& folder) {
    auto const name = TRY(name_of(source));
    bool const whole_folder = TRY(is_folder(source));
    if (whole_folder) TRY(check_not_inside(folder, source, "copy"));
    Temporary const copy(temporary_sibling(folder, "." + name)); // hidden until it is whole
    TRY(copier.copy(source, copy.path(), whole_folder));
    return place(copy.path(), folder, name);
}

} // namespace

std::expected<fs::path, IoError> copy_into_folder(fs::path const& source, fs::path const& folder,
                                                  CancelToken const& cancel) {
    Copier copier(Purpose::Copy, cancel);
    auto copy = TRY(copy_with(copier, source, folder));
    platform::flush_name(copy);
    return copy;
}

std::string text_of(MoveError const& error) {
    return match(
        error, [](IoError const& e) { return e.text(); },
        [](SourceKept const& e) {
            return fmt::format("copied to {} but the source could not be trashed: {}",
                               path_parts::display(e.copy), e.detail);
        });
}

std::expected<fs::path, MoveError> move_into_folder(fs::path const& source, fs::path const& folder,
                                                    CancelToken const& cancel) {
    auto const name = TRY(name_of(source));
    if (path_parts::same(real_path(*path_parts::parent(source)), real_path(folder))) return source;
    if (TRY(is_folder(source))) TRY(check_not_inside(folder, source, "move"));
    auto moved = place(source, folder, name);
    if (moved) return *std::move(moved);
    if (moved.error().code != EXDEV) return std::unexpected(std::move(moved).error());

    Copier copier(Purpose::Move, cancel);
    auto const copy = TRY(copy_with(copier, source, folder));
    auto const kept = [&](std::string detail) {
        return std::unexpected(SourceKept{.copy = copy, .detail = std::move(detail)});
    };
    if (copier.left_out() > 0)
        return kept(fmt::format("{} of its links and special files have no copy", copier.left_out()));
    if (auto const flushed = platform::flush_to_disk(folder); !flushed) return kept(flushed.error().text());
    if (auto const trashed = platform::move_to_trash(source); !trashed) return kept(trashed.error().detail);
    return copy;
}

} // namespace aiselkwin_core::files
