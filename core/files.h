#pragma once

// Work on whole files: the program's own, which are never seen half written, and those that a person copies,
// moves and renames in the file browser, where nothing is ever replaced. Everything here blocks: call it from
// a worker thread.

#include "core/base/secret_text.h"
#include "core/platform/files.h"

#include <cstddef>
#include <expected>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>

namespace aiselkwin_core::files {

namespace fs = std::filesystem;

// `code` is an errno value, so that callers can tell a missing file (ENOENT) from the rest.
struct IoError {
    int code = 0;
    std::string detail;

    IoError(int error, std::string text) : code(error), detail(std::move(text)) {}
    IoError(platform::SystemError const& error) : IoError(error.code, error.text()) {}
    [[nodiscard]] std::string const& text() const { return detail; }
};

// Replaces a file as a whole: whoever reads it, also after a crash, finds the old content or the new. Missing
// folders are made; only the user may read the file.
[[nodiscard]] std::expected<void, IoError> write_atomic(fs::path const& path,
                                                        std::span<std::byte const> bytes);
[[nodiscard]] std::expected<void, IoError> write_atomic(fs::path const& path, std::string_view text);

// Makes a file of the user's, its content on the disk when this returns; EEXIST when anything has its name.
[[nodiscard]] std::expected<void, IoError> create_file(fs::path const& path, std::string_view text);

[[nodiscard]] std::expected<std::string, IoError> read_file(fs::path const& path);
[[nodiscard]] std::expected<SecretText, IoError> read_secret_file(fs::path const& path);

} // namespace aiselkwin_core::files
