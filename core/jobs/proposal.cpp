#include "core/jobs/proposal.h"

#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/base/timecode.h"

#include <algorithm>

namespace aiselkwin_core::jobs {

std::vector<Duration> ProposedCommand::seek_points() const {
    if (kept.empty() || kept.front().start.is_zero()) return {};
    return {kept.front().start};
}

std::string quote_if_spaced(std::string_view text) {
    for (std::size_t at = 0; at < text.size();) {
        auto const character = text::character_at(text, at);
        if (text::is_space(character.value)) return '"' + std::string(text) + '"';
        at += character.length;
    }
    return std::string(text);
}

std::string command_text(ProposedCommand const& command, std::optional<std::filesystem::path> const& video) {
    std::string text = "ffmpeg";
    for (auto const point : command.seek_points())
        text += " -ss " + media::timecode::format_hms_millis(point);
    if (video) text += " -i " + quote_if_spaced(path_parts::display(video->filename()));
    if (auto const arguments = text::trim(command.action.arguments); !arguments.empty())
        text.append(" ").append(arguments);
    auto const output = path_parts::file_name(command.output).value_or(command.action.output);
    return text + " " + quote_if_spaced(path_parts::display(output));
}

} // namespace aiselkwin_core::jobs
