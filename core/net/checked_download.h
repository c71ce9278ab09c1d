#pragma once

// Fetches one file from a pinned address and proves on the way that it is the file that was pinned: never
// larger than expected, and with the expected SHA-256.

#include "core/base/cancel.h"
#include "core/files.h"
#include "core/net/client.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <variant>

namespace aiselkwin_core::checked_download {

namespace fs = std::filesystem;

struct Download {
    net::client::ClientError error;
};
struct TooLarge {
    std::uint64_t expected_size;
};
struct Digest {
    std::string computed, expected;
};
struct Write {
    std::string detail;
};
using CheckedDownloadError = std::variant<Download, TooLarge, Digest, Write>;
std::string text_of(CheckedDownloadError const& error); // "download failed: the request timed out"

// Blocks until the destination holds exactly the pinned file, flushed to disk. After a failure or a
// cancellation what was written stays there, for the caller to remove. `progress` hears the bytes written.
[[nodiscard]] std::expected<void, CheckedDownloadError>
fetch_verified(net::client::HttpClient const& client, std::string_view address, fs::path const& destination,
               std::uint64_t expected_size, std::string_view expected_sha256,
               std::function<void(std::uint64_t)> const& progress, CancelToken const& token);

// A new folder for a download that must be unpacked. Its name tells later runs which process made it.
[[nodiscard]] std::expected<fs::path, files::IoError> make_work_folder(fs::path const& base);

} // namespace aiselkwin_core::checked_download
