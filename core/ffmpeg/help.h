#pragma once

// Lets the model read the help of the very ffmpeg that will run its command, and search what that build
// carries. Only names from its catalogue ever reach ffmpeg, and no answer is longer than 8 KiB.

#include "core/base/cancel.h"
#include "core/ffmpeg/catalog.h"
#include "core/process.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace aiselkwin_core::ffmpeg::catalog {

enum class HelpTopic : std::uint8_t { Filter, Encoder, Decoder, Muxer, Demuxer, Search };

struct HelpRequest {
    HelpTopic topic = HelpTopic::Search;
    std::string name; // of a component, or the keyword
};

struct UnknownTopic {
    std::string topic;
};
struct NameRequired {};
struct InvalidName {};
struct NotListed {
    HelpTopic topic;
    std::string name;
};
struct Run {
    process::ProcessRunError reason;
};
struct Failed {};
using HelpFailure = std::variant<UnknownTopic, NameRequired, InvalidName, NotListed, Run, Failed>;
std::string text_of(HelpFailure const& failure);

// Blocks for at most five seconds.
[[nodiscard]] std::expected<std::string, HelpFailure>
help_answer(std::filesystem::path const& ffmpeg, Catalog const& catalog, std::string_view topic,
            std::optional<std::string_view> name, CancelToken const& cancel);

[[nodiscard]] std::expected<HelpRequest, HelpFailure>
check_help_request(Catalog const& catalog, std::string_view topic, std::optional<std::string_view> name);

// A line for each filter and encoder whose name or description holds the keyword, in whatever case.
std::string help_search(Catalog const& catalog, std::string_view keyword);
std::string cap_help_text(std::string text, std::size_t limit);

} // namespace aiselkwin_core::ffmpeg::catalog
