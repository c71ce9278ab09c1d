#include "core/chat/tools/loop.h"

#include "core/base/json.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/chat/actions.h"
#include "core/chat/parser/json_block.h"
#include "core/chat/tools/catalog.h"
#include "core/i18n.h"
#include "core/providers/tool_calls.h"

#include <algorithm>
#include <fmt/ranges.h>
#include <iterator>
#include <nlohmann/json.hpp>
#include <stop_token>

namespace aiselkwin_core::chat::tools {

using providers::ProviderError;
using providers::ToolCall;
using session::SessionError;
using session::SessionRequest;

namespace {

void begin_paragraph(std::string& text) {
    if (!text.empty()) text += "\n\n";
}

bool opens_video(ToolCall const& call) {
    auto const arguments = providers::read_arguments(call.arguments);
    return call.name == "app_command" && arguments &&
           json::as_text(json::member(*arguments, "command")) == "open_video";
}

// The turn as long as tools are offered.
class ToolTurn {
public:
    ToolTurn(ToolLoopRequest const& request, SessionRequest const& running)
        : request_(request), running_(running), tools_(action_tools()), video_(request.video.value_or("")) {
        if (request.ffmpeg) offer(knowledge_tools());
        if (request.perception) offer(read_only_tool_specs(*request.perception));
    }

    std::expected<void, ProviderError> run() {
        do {
            std::string round_text;
            auto answer = providers::call_provider_with_tools(
                request_.client, request_.provider, running_.request, {tools_, outcome_.steps},
                request_.token, round_text, outcome_.text, request_.text_sink);
            if (!answer) return end_early(std::move(answer.error()), round_text);
            add_text(answer->text);
            outcome_.cut = answer->cut_at_length;
            // Asked again, the model would only run into its limit again.
            if (outcome_.cut) drop_unfinished_call(answer->tool_calls);
            if (answer->tool_calls.empty()) break;
            take_step(*std::move(answer));
            // Also after the last request: nobody wants the actions of a turn that was stopped.
            throw_if_cancelled(request_.token);
        } while (!outcome_.cut && outcome_.steps.size() < most_requests &&
                 outcome_.reply.actions.size() < parser::most_actions);
        return {};
    }

    [[nodiscard]] bool has_steps() const { return !outcome_.steps.empty(); }

    // What the session keeps: the texts, with the actions as they would stand in them.
    [[nodiscard]] std::string recorded() const {
        std::string text(text::trim(recorded_));
        if (text.empty()) text = text::trim(refused_);
        // The user may ask the model to go on, and then it has to know with what.
        if (text.empty() && outcome_.cut) text = "(cut at the length limit)";
        return text;
    }

    ToolTurnOutcome finish() && {
        outcome_.used_tools = true;
        // The conversation shows the model its earlier calls as blocks of text, and some go on in that way.
        if (!called_an_action_)
            outcome_.reply = parser::parse_reply(outcome_.text, request_.video);
        else
            outcome_.reply.text = outcome_.text;
        return std::move(outcome_);
    }

private:
    void offer(std::vector<Json> tools) {
        tools_.insert(tools_.end(), std::move_iterator(tools.begin()), std::move_iterator(tools.end()));
    }

    // What was proposed is worth having without the model's last words about it. A stop is meant for all of it.
    std::expected<void, ProviderError> end_early(ProviderError error, std::string const& said) {
        if (!has_actions() || std::holds_alternative<providers::WasCancelled>(error))
            return std::unexpected(std::move(error));
        add_text(said);
        outcome_.failure = std::move(error);
        return {};
    }

    [[nodiscard]] bool has_actions() const {
        if (called_an_action_) return !outcome_.reply.actions.empty();
        return has_steps() && !parser::parse_reply(outcome_.text, request_.video).actions.empty();
    }

    void add_text(std::string const& text) {
        if (text.empty()) return;
        if (!outcome_.text.ends_with('\n')) begin_paragraph(outcome_.text);
        outcome_.text += text;
        begin_paragraph(recorded_);
        recorded_ += text;
    }

    static void drop_unfinished_call(std::vector<ToolCall>& calls) {
        if (calls.empty()) return;
        auto const& last = calls.back().arguments;
        if (text::trim(last).empty() || !providers::read_arguments(last)) calls.pop_back();
    }

    void take_step(providers::ProviderAnswer answer) {
        // What the model does next takes the place of what was refused before.
        if (std::ranges::any_of(answer.tool_calls, actions::find, &ToolCall::name))
            outcome_.reply.rejected.clear();
        lacks_video_ = false;
        providers::ToolStep step{.text = std::move(answer.text), .received = std::move(answer.received)};
        for (ToolCall const& call : answer.tool_calls) {
            auto [text, images] = answer_call(call);
            step.answers.push_back(std::move(text));
            step.images.push_back(std::move(images));
        }
        step.calls = std::move(answer.tool_calls);
        outcome_.steps.push_back(std::move(step));
    }

    struct CallAnswer {
        std::string text;
        std::vector<providers::CaptionedImage> images = {};
    };

    CallAnswer answer_call(ToolCall const& call) {
        if (request_.ffmpeg && call.name == ffmpeg_help)
            return {help_answer(*request_.ffmpeg, call, request_.token)};
        if (request_.ffmpeg && call.name == recipe) return {recipe_answer(*request_.ffmpeg, call)};
        // The rest of such an answer is meant for the video that didn't open.
        if (lacks_video_ && !opens_video(call))
            return {fmt::format("rejected: {}", i18n::tr("Action.VideoDidNotOpen"))};
        if (request_.perception && offers(*request_.perception, call.name)) return perceive(call);

        called_an_action_ |= actions::find(call.name) != nullptr;
        auto& reply = outcome_.reply;
        auto const before = reply.actions.size();
        auto checked = parser::tool_call_result(call, request_.video, reply);
        bool const accepted = reply.actions.size() > before;
        auto const found = accepted ? request_.look_into(reply.actions.back()) : "";
        bool const stays = accepted && found;
        lacks_video_ = opens_video(call) && !stays;
        // The model would take a refused call that it sees again for a good example.
        if (checked.block) (stays ? recorded_ : refused_) += "\n\n" + *checked.block;
        if (!accepted) return {std::move(checked.answer)};
        if (!found) {
            reply.actions.pop_back();
            return {parser::rejected_note(reply, call.name, parser::CardRefuses{found.error()})};
        }
        checked.answer += *found;
        if (reply.actions.back().video_to_open())
            follow_video();
        else if (takes_a_place(*checked.block))
            checked.answer += "\nIt takes the place of the one that you proposed before for the same file.";
        return {std::move(checked.answer)};
    }

    // The user needn't see a video open that the model has only looked into.
    void follow_video() {
        auto const& actions = outcome_.reply.actions;
        works_.emplace_back();
        video_ = *actions.back().video_to_open();
        if (actions.size() > 1 && actions.end()[-2].video_to_open()) drop(actions.size() - 2);
    }

    // Who mends one of two calls often sends both again. Each file gets one card.
    bool takes_a_place(std::string const& block) {
        auto const& newest = outcome_.reply.actions.back();
        works_.emplace_back();
        if (spec_of(newest.action).action_class != actions::ActionClass::WritesFiles) return false;
        auto const* const output = newest.output();
        works_.back() = output ? output->native() : video_.native() + block;
        // The name of a batch's output only tells how each file is named.
        if (auto const* const command = std::get_if<FfmpegAction>(&newest.action))
            works_.back() += fmt::format("{}", fmt::join(command->batch, "/"));
        auto const earlier = std::ranges::find(works_, works_.back()) - works_.begin();
        if (earlier + 1 == std::ssize(works_)) return false;
        drop(static_cast<std::size_t>(earlier));
        return true;
    }

    void drop(std::size_t action) {
        auto const at = static_cast<std::ptrdiff_t>(action);
        outcome_.reply.actions.erase(outcome_.reply.actions.begin() + at);
        works_.erase(works_.begin() + at);
    }

    CallAnswer perceive(ToolCall const& call) {
        auto const& context = *request_.perception;
        if (request_.on_status) request_.on_status(perception::status_notice(call));
        auto answer = perception::run_perception_tool(context, call, budget_, request_.token);
        if (answer.spans && request_.on_spans) request_.on_spans(*std::move(answer.spans));
        return {std::move(answer.text), std::move(answer.images)};
    }

    ToolLoopRequest const& request_;
    SessionRequest const& running_;
    std::vector<Json> tools_;
    perception::PerceptionBudget budget_;
    ToolTurnOutcome outcome_;
    std::string recorded_, refused_;
    std::filesystem::path video_;    // that the turn is about by now
    std::vector<std::string> works_; // what each accepted action writes, if it does
    bool lacks_video_ = false;
    bool called_an_action_ = false;
};

std::expected<ToolTurnOutcome, SessionError> send_without_tools(ToolLoopRequest const& request,
                                                                SessionRequest running) {
    auto reply = providers::send_streaming(request.client, request.provider, running.request, request.token,
                                           request.text_sink);
    if (!reply) return std::unexpected(std::move(reply.error()));
    ToolTurnOutcome outcome{.cut = reply->cut_at_length};
    outcome.text = TRY(finish_answer(std::move(running), std::move(reply->text)));
    outcome.reply = parser::parse_reply(outcome.text, request.video);
    return outcome;
}

std::expected<ToolTurnOutcome, SessionError> run_turn(ToolLoopRequest const& request,
                                                      SessionRequest running) {
    std::string_view const provider = request.provider.entry->id;
    std::string const model = running.request.model;
    if (request.provider.entry->wire != providers::WireKind::Ollama &&
        !request.refusals.known_without_tools(provider, model)) {
        ToolTurn turn(request, running);
        auto const ended = turn.run();
        if (ended) {
            TRY(finish_answer(std::move(running), turn.recorded()));
            return std::move(turn).finish();
        }
        if (turn.has_steps() || ended.error() != ProviderError(providers::model_without_tools))
            return std::unexpected(ended.error());
        request.refusals.remember_without_tools(provider, model);
    }
    return send_without_tools(request, std::move(running));
}

} // namespace

std::expected<ToolTurnOutcome, SessionError> run_tool_loop(ToolLoopRequest request) {
    auto running = TRY(request.session.build_turn_messages(std::move(request.model), std::move(request.text),
                                                           std::move(request.images)));
    try {
        throw_if_cancelled(request.token);
        return run_turn(request, std::move(running));
    } catch (Cancelled const&) {
        return std::unexpected(ProviderError(providers::WasCancelled{}));
    }
}

std::string action_calls_text(ToolTurnOutcome const& outcome) {
    if (!outcome.used_tools) return outcome.text;
    std::string text;
    for (providers::ToolStep const& step : outcome.steps)
        for (ToolCall const& call : step.calls) {
            if (!actions::find(call.name)) continue;
            auto action = providers::read_arguments(call.arguments);
            if (!action) continue;
            (*action)["action"] = call.name;
            begin_paragraph(text);
            text += parser::fenced_json_block(*action);
        }
    // Without such calls the actions, if there are any, stood in the text.
    return text.empty() && !outcome.reply.actions.empty() ? outcome.text : text;
}

} // namespace aiselkwin_core::chat::tools
