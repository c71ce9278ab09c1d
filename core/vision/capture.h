#pragma once

// Pictures for the model to look at: frames of a film, many of them on one contact sheet, and picture files
// that the user dropped on the window. Everything here blocks; a capture for at most half a minute.

#include "core/base/cancel.h"
#include "core/base/duration.h"
#include "core/process.h"
#include "core/providers/message.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

namespace aiselkwin_core::vision::capture {

using ImageAttachment = providers::ChatImage; // a PNG, JPEG or WebP picture

struct SpawnFailed {
    process::SystemError error;
};
struct TimedOut {};
struct NoFrame {};
struct TooLarge {};
struct ReadFailed {
    std::string detail;
};
struct WasCancelled {};
using CaptureError = std::variant<SpawnFailed, TimedOut, NoFrame, TooLarge, ReadFailed, WasCancelled>;
std::string capture_error_text(CaptureError const& error);

enum class Encoding { Png, Jpeg };

// A wider frame is scaled down to the largest width.
[[nodiscard]] std::expected<ImageAttachment, CaptureError>
capture_args(std::filesystem::path const& ffmpeg, std::filesystem::path const& media, Duration position,
             std::uint32_t largest_width, Encoding encoding, CancelToken const& cancel = {});

// The first 16 positions side by side, row by row, in one JPEG.
[[nodiscard]] std::expected<ImageAttachment, CaptureError>
contact_sheet(std::filesystem::path const& ffmpeg, std::filesystem::path const& media,
              std::span<Duration const> positions, std::uint32_t columns, CancelToken const& cancel = {});

struct NotAFile {};
struct NotAnImageName {};
struct NotAnImage {};
struct FileTooLarge {
    std::uint64_t size = 0;
};
struct FileUnreadable {
    process::SystemError error;
};
using AttachmentError = std::variant<NotAFile, NotAnImageName, NotAnImage, FileTooLarge, FileUnreadable>;
std::string attachment_error_text(AttachmentError const& error);

bool has_image_extension(std::filesystem::path const& path); // one that load_attachment takes
// The type is read from the content, whatever the name says.
[[nodiscard]] std::expected<ImageAttachment, AttachmentError>
load_attachment(std::filesystem::path const& path);

// What the user is told when the model may be unable to look at the message's pictures, which are sent all
// the same.
std::optional<std::string> vision_notice(std::string_view provider_id, std::string_view model,
                                         std::span<ImageAttachment const> images);

std::optional<std::string_view> sniff_image_mime(std::string_view data);

} // namespace aiselkwin_core::vision::capture
