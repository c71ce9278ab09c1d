#pragma once

// Turns what a model answered into actions that the program may carry out, and into refusals that the model
// and the user can read. Actions come as fenced json blocks in the text, or as tool calls, which are written
// as such a block and read back: there is one way in, so both meet the same limits and checks.

#include "core/chat/action_error.h"
#include "core/chat/parsed_action.h"
#include "core/providers/message.h"
#include "core/safety.h"

#include <cstddef>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::chat::parser {

constexpr std::size_t most_actions = 8; // of one answer

struct NoVideo {
    std::string_view action;
};
struct FolderGone { // the loaded video's
    std::string_view action;
};
struct PathRefused {
    std::string_view action;
    std::string_view field;
    safety::PathRefusal refusal;
};
struct NotSubtitleName {
    std::string_view action;
    std::string_view field;
};
struct TooMany {};
struct CardRefuses { // what would run does not pass its checks
    std::string reason;
};
using RejectReason =
    std::variant<ActionError, NoVideo, FolderGone, PathRefused, NotSubtitleName, TooMany, CardRefuses>;
std::string text_of(RejectReason const& reason);

struct AcceptedAction {
    ParsedAction action;
    // The files it names, found inside the folders that it may touch: inputs first, then the output.
    std::vector<std::filesystem::path> paths;
    // None for every action but one that opens a video.
    [[nodiscard]] std::filesystem::path const* video_to_open() const;
    // None where the program names the file.
    [[nodiscard]] std::filesystem::path const* output() const;
};
struct RejectedAction {
    RejectReason reason;
    std::optional<std::string> action; // its name, as far as it had one
};
struct ParsedReply {
    std::string text; // the answer without its action blocks
    std::vector<AcceptedAction> actions;
    std::vector<RejectedAction> rejected;
};
ParsedReply parse_reply(std::string_view answer, std::optional<std::filesystem::path> const& video);

struct ToolCallAnswer {
    std::optional<std::string> block; // the call as it would stand in a text; none for broken arguments
    std::string answer;               // for the model
};
// One call of an action tool. `reply` is the turn's: it gains the action or the refusal.
ToolCallAnswer tool_call_result(providers::ToolCall const& call,
                                std::optional<std::filesystem::path> const& video, ParsedReply& reply);
// Notes a refusal and gives the model's answer.
std::string rejected_note(ParsedReply& reply, std::string_view action, RejectReason reason);

// Whether a subtitle file may be written under the name: it has such an extension, is not hidden, and looks like what
// it is.
bool is_subtitle_output_name(std::filesystem::path const& path);
// It also has the format that the edit converts to.
bool subtitle_output_fits(std::filesystem::path const& path, SubtitleOperation const& operation);

} // namespace aiselkwin_core::chat::parser
