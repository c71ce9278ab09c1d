/*
 * Makes a chat attachment of a picture file on disk and puts its refusals into words.
 * load_attachment checks the cheap things first, kind of file, name and size, and then reads the
 * content and lets sniff_image_mime decide the type. That same function judges what ffmpeg wrote
 * in capture.cpp.
 */
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/providers/vision.h"
#include "core/vision/capture.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

namespace aiselkwin_core::vision::capture {

namespace {

constexpr std::size_t largest_file = 10 << 20;

// The file may grow while it is read.
std::expected<std::string, AttachmentError> read_image(std::filesystem::path const& path) {
    // lstat in load_attachment has refused links already; O_NOFOLLOW refuses one that took the
    // file's place since.
    platform::Descriptor const file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
    if (!file) return std::unexpected(FileUnreadable{process::SystemError{errno}});
    std::string data;
    std::array<std::byte, 65536> piece;
    // A file of exactly 10485760 bytes goes round once more, reads 0 and is accepted. One byte
    // more ends the loop.
    while (data.size() <= largest_file) {
        auto const count = platform::read_some(file, piece);
        if (!count) return std::unexpected(FileUnreadable{count.error()});
        if (*count == 0) return data;
        data.append(reinterpret_cast<char const*>(piece.data()), *count);
    }
    // This is the count read so far, at most one piece over the limit, and not the file's full
    // size.
    return std::unexpected(FileTooLarge{data.size()});
}

} // namespace

std::string attachment_error_text(AttachmentError const& error) {
    return match(
        error, [](NotAFile) { return std::string("not a file"); },
        [](NotAnImageName) { return std::string("not a png, jpg, jpeg or webp file"); },
        [](NotAnImage) { return std::string("its content is not a png, jpeg or webp image"); },
        [](FileTooLarge e) { return fmt::format("too large ({} bytes, at most {})", e.size, largest_file); },
        [](FileUnreadable const& e) { return fmt::format("could not be read: {}", e.error.text()); });
}

bool has_image_extension(std::filesystem::path const& path) {
    constexpr std::string_view extensions[] = {"png", "jpg", "jpeg", "webp"};
    auto const extension = path_parts::extension(path);
    return extension && std::ranges::any_of(extensions, [&](std::string_view known) {
               return text::equal_ignoring_ascii_case(known, *extension);
           });
}

std::expected<ImageAttachment, AttachmentError> load_attachment(std::filesystem::path const& path) {
    struct stat status {};
    // lstat does not follow links, so a link to a picture is NotAFile, as are a folder and a
    // missing path.
    if (lstat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return std::unexpected(NotAFile{});
    if (!has_image_extension(path)) return std::unexpected(NotAnImageName{});
    if (auto const size = static_cast<std::uint64_t>(status.st_size); size > largest_file)
        return std::unexpected(FileTooLarge{size});
    auto data = TRY(read_image(path));
    auto const media_type = sniff_image_mime(data);
    if (!media_type) return std::unexpected(NotAnImage{});
    return ImageAttachment{.media_type = std::string(*media_type), .data = std::move(data)};
}

std::optional<std::string> vision_notice(std::string_view provider_id, std::string_view model,
                                         std::span<ImageAttachment const> images) {
    using namespace providers::catalog;
    // Any answer but Yes brings the notice, so a model of unknown abilities gets it too.
    if (images.empty() || model_supports_vision(provider_id, model) == VisionSupport::Yes)
        return std::nullopt;
    return i18n::tr_args("Chat.VisionNotSupported", {model});
}

std::optional<std::string_view> sniff_image_mime(std::string_view data) {
    if (data.starts_with("\x89PNG\r\n\x1a\n")) return "image/png";
    if (data.starts_with("\xff\xd8\xff")) return "image/jpeg";
    // Bytes 4 to 7 hold the RIFF length and are skipped. The size check comes first because substr
    // throws when it starts behind the end.
    if (data.size() >= 12 && data.starts_with("RIFF") && data.substr(8, 4) == "WEBP") return "image/webp";
    return std::nullopt;
}

} // namespace aiselkwin_core::vision::capture
