#pragma once

// One turn of the conversation. The model is offered tools; what it calls is answered at once, and the
// answers go back to it, until it has said what it wants to say. Actions are only checked here: they become
// cards, or run, when the turn is over.

#include "core/base/cancel.h"
#include "core/chat/parser.h"
#include "core/chat/perception.h"
#include "core/chat/session.h"
#include "core/chat/tools/knowledge.h"
#include "core/chat/tools/refusals.h"
#include "core/providers/calls.h"

#include <cstddef>
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace aiselkwin_core::chat::tools {

constexpr std::size_t most_requests = 6; // of one turn

// What a turn borrows, and the user's message. The callbacks come on the caller's thread.
struct ToolLoopRequest {
    session::ChatSession& session;
    ToolRefusalSet& refusals;
    net::client::HttpClient const& client;
    providers::ActiveProvider const& provider;
    std::string model;
    std::string text;
    std::vector<providers::ChatImage> images;
    providers::TextSink text_sink;
    CancelToken token; // the turn's: a stop while the turn was being prepared is not lost
    std::optional<std::filesystem::path> video;
    std::optional<FfmpegToolContext> ffmpeg;                   // offers ffmpeg_help and recipe
    perception::PerceptionContext const* perception = nullptr; // offers the tools that perceive the video
    // What the model is to know of an action that was accepted. The error is why its card would refuse it: the
    // model hears it while it can still propose something better.
    std::function<std::expected<std::string, std::string>(parser::AcceptedAction const&)> look_into =
        [](auto const&) { return std::string(); };
    std::function<void(perception::PerceptionStatus const&)> on_status;
    std::function<void(perception::MeasuredSpans)> on_spans;
};

struct ToolTurnOutcome {
    std::string text;
    parser::ParsedReply reply;
    std::vector<providers::ToolStep> steps; // none when the turn was sent without tools
    bool used_tools = false;
    bool cut = false;                                  // the last answer, at the model's length limit
    std::optional<providers::ProviderError> failure{}; // of a later request, after actions were accepted
};

// Blocks until the turn is over; cancelling its token ends it soon.
[[nodiscard]] std::expected<ToolTurnOutcome, session::SessionError> run_tool_loop(ToolLoopRequest request);

// The turn's actions as they stand in a text, for a turn in which the model said nothing else.
std::string action_calls_text(ToolTurnOutcome const& outcome);

} // namespace aiselkwin_core::chat::tools
