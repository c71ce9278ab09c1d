/*
 * Sorts a model's answer into text to show, actions that may go ahead and proposals that are
 * refused. json_blocks cuts out the fenced blocks, proposals reads the actions in them, and
 * accepted applies the limits and has PathResolver turn file names into paths. A tool call is
 * written out as such a block and sent through parse_reply, so both ways obey the same rules.
 * Inputs come before the output in an accepted action's paths, and the accessors at the end of the
 * chain count on that.
 */
#include "core/chat/parser.h"

#include "core/base/json.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/chat/parser/json_block.h"
#include "core/ffmpeg/gate/unseen.h"
#include "core/providers/tool_calls.h"
#include "core/subtitles/formats.h"
#include "core/subtitles/transcript.h"

#include <algorithm>
#include <expected>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::parser {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view fence = "```";
constexpr auto none = std::string_view::npos;

// Only at the start of a line: in prose three backticks are just that.
std::size_t opening_fence(std::string_view answer, std::size_t from) {
    for (std::size_t found = answer.find(fence, from); found != none; found = answer.find(fence, found + 1)) {
        // Blanks before the fence are allowed. The search looks back beyond from, so a fence right
        // behind a closed block on the same line does not open another.
        std::size_t const before = answer.substr(0, found).find_last_not_of(" \t");
        if (before == none || answer[before] == '\n') return found;
    }
    return none;
}

// What follows the label "json"; none for a block with another.
std::optional<std::string_view> after_json_label(std::string_view block) {
    constexpr std::string_view label = "json";
    // With nothing but blanks the search gives npos; the minimum then removes the whole block
    // instead of going past its end.
    block.remove_prefix(std::min(block.find_first_not_of(" \t"), block.size()));
    if (!text::equal_ignoring_ascii_case(block.substr(0, label.size()), label)) return std::nullopt;
    block.remove_prefix(label.size());
    // The label has to end here: "json5" is another label. What is returned still reaches to the
    // end of block, which json_blocks needs for its arithmetic.
    if (block.empty() || !text::is_space(text::character_at(block, 0).value)) return std::nullopt;
    return block;
}

// A fence inside a JSON string belongs to the string. No string goes past its line, so that a missing quote
// hides no more than that.
std::size_t end_of_json(std::string_view answer, std::size_t from) {
    bool in_string = false;
    for (std::size_t i = from; i < answer.size(); ++i) {
        // Tested before the quotes, and only outside a string: in {"x":"```"} the fence is passed
        // over.
        if (!in_string && answer.substr(i).starts_with(fence)) return i;
        // A quote flips the state and a line break always ends the string.
        if (answer[i] == '"' || answer[i] == '\n')
            in_string = answer[i] == '"' && !in_string;
        else if (in_string && answer[i] == '\\')
            ++i;
    }
    return none;
}

// A fence that ends its line. One on the opening line closes code within prose.
std::size_t end_of_other_block(std::string_view answer, std::size_t from) {
    // Without a line break this is npos, and the first fence found then closes the block.
    std::size_t const first_line = answer.find('\n', from);
    for (std::size_t found = answer.find(fence, from); found != none; found = answer.find(fence, found + 1)) {
        // The carriage return is passed over for answers with Windows line ends.
        std::size_t const after = answer.find_first_not_of(" \t\r", found + fence.size());
        // A later fence with text behind it, such as one that opens a nested block, does not close
        // this one.
        if (found < first_line || after == none || answer[after] == '\n') return found;
    }
    return none;
}

// A fenced block labelled json.
struct Block {
    // A view into the answer, which has to outlive the block.
    std::string_view body;
    std::size_t start, end; // with the fences
};

std::vector<Block> json_blocks(std::string_view answer) {
    std::vector<Block> blocks;
    std::size_t end = 0;
    // The search goes on behind the closing fence, which would otherwise open the next block.
    // Blocks with other labels are passed over whole, so a json block quoted inside one is not
    // taken for an action.
    for (std::size_t start = opening_fence(answer, 0); start != none; start = opening_fence(answer, end)) {
        std::size_t const content = start + fence.size();
        auto const json = after_json_label(answer.substr(content));
        std::size_t const closing = json ? end_of_json(answer, content) : end_of_other_block(answer, content);
        // A block that never closes, as in an answer cut short, ends the search. It stays in the
        // text and nothing in it is carried out.
        if (closing == none) break;
        end = closing + fence.size();
        // Both views end where the answer ends, so cutting off everything from the closing fence
        // leaves the body. In "```json {}```" six characters follow the label, three belong to the
        // fence, and " {}" remains.
        std::size_t const after_json = answer.size() - closing;
        if (json) blocks.push_back({json->substr(0, json->size() - after_json), start, end});
    }
    return blocks;
}

struct Proposal {
    // Kept apart from the action, so that a refusal can still say which action was meant.
    std::optional<std::string> name;
    std::expected<ParsedAction, ActionError> action;

    // JSON that names no action is an example, or data that the user asked for.
    [[nodiscard]] bool is_ordinary_text() const {
        // A known action with a faulty field is not ordinary text: it has to appear among the
        // rejected ones.
        return !action && (std::holds_alternative<NoActionKey>(action.error()) ||
                           std::holds_alternative<NoSuchAction>(action.error()));
    }
};

// None when the block is to stay in the text.
std::vector<Proposal> proposals(std::string_view body) {
    // Text that does not parse leaves found empty, and the block then stays in the answer like any
    // other.
    auto const value = json::parse(text::trim(body), json::DuplicateKeys::LastWins);
    std::vector<Proposal> found;
    auto const add = [&](Json const& element) {
        found.push_back({json::as_text(json::member(element, "action")), check_arguments(element)});
    };
    if (value && value->is_array())
        std::ranges::for_each(*value, add);
    else if (value && value->is_object())
        add(*value);
    // One real action is enough to keep the whole list. In an array of a known action and an
    // object without a name, the second is then reported as rejected.
    if (std::ranges::all_of(found, &Proposal::is_ordinary_text)) found.clear();
    return found;
}

// Finds the files that an action names. The first refusal ends it.
class PathResolver {
public:
    using Result = std::expected<void, RejectReason>;

    // The video is held by reference and has to outlive the resolver.
    PathResolver(std::string_view action, std::optional<fs::path> const& video)
        : action_(action), video_(video) {}
    // Empties the resolver, hence only for one that is given up.
    std::vector<fs::path> take() && { return std::move(paths_); }

    Result operator()(FfmpegAction const& a) { return output(a.output); }
    Result operator()(EditSegments const& a) { return output(a.output); }
    Result operator()(Assemble const& a) {
        // Inputs first and output last: AcceptedAction::output takes the last path. TRY leaves at
        // the first name that is refused.
        TRY(inputs("inputs", a.inputs));
        return output(a.output);
    }
    Result operator()(SubtitleEdit const& a) {
        TRY(input("input", a.input));
        // The second file goes between the input and the output, which stays last.
        if (auto const* const merge = std::get_if<Merge>(&a.operation))
            TRY(input("second_input", merge->second_input));
        if (!a.output) return {};
        TRY(output(*a.output));
        // The name is judged on the resolved path, which output has just appended.
        return subtitle_name(subtitle_output_fits(paths_.back(), a.operation));
    }
    Result operator()(TranslateSubtitles const& a) {
        TRY(input("input", a.input));
        if (!a.output) return {};
        TRY(output(*a.output));
        return subtitle_name(is_subtitle_output_name(paths_.back()));
    }
    Result operator()(IncludeCompanions const& a) { return inputs("files", a.files); }
    Result operator()(AppCommand const& a) {
        auto found = check_path_argument(a.command, video_);
        if (!found) return std::unexpected(ActionError(Invalid{action_, "value", found.error()}));
        // Replaces the list; for OpenVideo its first entry is what video_to_open returns.
        paths_ = *std::move(found);
        return {};
    }
    // Catches each action without an overload above. A new action that names files needs its own,
    // or it would be accepted with no paths and no check of them.
    template <class ActionWithoutFiles> Result operator()(ActionWithoutFiles const&) { return {}; }

private:
    Result add(std::string_view field, std::expected<fs::path, safety::PathRefusal> path) {
        // The refusal is compared first, because folder_is_gone reads the video's path and asks
        // the disk. A vanished folder gets its own error, since the name itself may be fine.
        if (!path && path.error() == safety::PathRefusal::NotAllowed && folder_is_gone())
            return std::unexpected(FolderGone{action_});
        if (!path) return std::unexpected(PathRefused{action_, field, path.error()});
        paths_.push_back(*std::move(path));
        return {};
    }
    Result input(std::string_view field, std::string_view name) {
        auto path = safety::resolve_in_folder(video_, name, safety::Folders::OfTheVideo);
        // Reading the loaded video is allowed, so this refusal is turned back into its path.
        // output does not do so and leaves the refusal standing.
        if (!path && path.error() == safety::PathRefusal::LoadedVideo) path = *video_;
        return add(field, std::move(path));
    }
    Result inputs(std::string_view field, std::vector<std::string> const& names) {
        for (auto const& name : names)
            TRY(input(field, name));
        return {};
    }
    Result output(std::string_view name) {
        return add("output", safety::resolve_in_folder(video_, name, safety::Folders::AlsoChosen));
    }
    [[nodiscard]] bool folder_is_gone() const {
        std::error_code error;
        // Only a folder that is not there counts. One that cannot be examined has another file
        // type, and the path refusal stands.
        return fs::status(video_->parent_path(), error).type() == fs::file_type::not_found;
    }
    Result subtitle_name(bool fits) const {
        if (!fits) return std::unexpected(NotSubtitleName{action_, "output"});
        return {};
    }

    std::string_view action_;
    std::optional<fs::path> const& video_;
    std::vector<fs::path> paths_;
};

// The order decides which reason is told: a faulty field first, then the limit, the missing video
// and the paths.
std::expected<AcceptedAction, RejectReason> accepted(std::expected<ParsedAction, ActionError> checked,
                                                     std::optional<fs::path> const& video,
                                                     std::size_t accepted_before) {
    auto action = TRY(std::move(checked));
    // Only accepted actions count, so refused ones do not use up the limit.
    if (accepted_before >= most_actions) return std::unexpected(TooMany{});
    auto const& spec = spec_of(action);
    // Actions of other classes may go on without a video, unless a path they name is refused for
    // it.
    if (spec.action_class == actions::ActionClass::WritesFiles && !video)
        return std::unexpected(NoVideo{spec.name});
    PathResolver resolver(spec.name, video);
    // visit calls this very resolver, not a copy, so the paths it gathered can be taken out below.
    TRY(std::visit(resolver, action));
    return AcceptedAction{std::move(action), std::move(resolver).take()};
}

} // namespace

std::string text_of(RejectReason const& reason) {
    return match(
        reason, [](ActionError const& e) { return text_of(e); },
        [](NoVideo const& e) {
            return fmt::format("action \"{}\": {}", e.action, safety::text_of(safety::PathRefusal::NoVideo));
        },
        [](FolderGone const& e) {
            return fmt::format("action \"{}\": the loaded video's folder is no longer there: open the video "
                               "from where it is now",
                               e.action);
        },
        [](PathRefused const& e) {
            // This refusal has wording of its own here, which names the folder as the limit; the
            // others use the common text.
            if (e.refusal == safety::PathRefusal::NotAllowed)
                return fmt::format("action \"{}\": field \"{}\" leads outside the loaded video's folder",
                                   e.action, e.field);
            return fmt::format("action \"{}\": field \"{}\": {}", e.action, e.field,
                               safety::text_of(e.refusal));
        },
        [](NotSubtitleName const& e) {
            return fmt::format(
                "action \"{}\": field \"{}\" must name a subtitle file: a name not starting with a dot, "
                "ending in .srt, .vtt, .ass or .ssa, and of the target format when the operation converts",
                e.action, e.field);
        },
        [](TooMany const&) {
            return fmt::format("more than {} actions in one reply: this one was not run", most_actions);
        },
        [](CardRefuses const& e) { return e.reason; });
}

fs::path const* AcceptedAction::video_to_open() const {
    // The pointer leads into this object's paths and holds only as long as they are unchanged.
    auto const* const app = std::get_if<AppCommand>(&action);
    return app && std::holds_alternative<OpenVideo>(app->command) ? &paths.front() : nullptr;
}

fs::path const* AcceptedAction::output() const {
    // Where the output is optional it has to be tested: without one, the last path is an input. A
    // merge with an output has three paths: input, second input, output.
    auto const named = match(
        action, [](FfmpegAction const&) { return true; }, [](EditSegments const&) { return true; },
        [](Assemble const&) { return true; }, [](SubtitleEdit const& a) { return a.output.has_value(); },
        [](TranslateSubtitles const& a) { return a.output.has_value(); }, [](auto const&) { return false; });
    return named ? &paths.back() : nullptr;
}

ParsedReply parse_reply(std::string_view answer, std::optional<fs::path> const& video) {
    ParsedReply reply;
    std::size_t text_start = 0;
    for (auto const& block : json_blocks(answer)) {
        auto found = proposals(block.body);
        // text_start is not moved, so the block goes into the text with the next piece that is
        // copied.
        if (found.empty()) continue;
        reply.text += answer.substr(text_start, block.start - text_start);
        // The block leaves the text even if all its actions are refused; they are found in
        // rejected instead.
        text_start = block.end;
        for (auto& proposal : found) {
            // The size grows within the loop, so the limit covers the whole answer and not each
            // block.
            auto action = accepted(std::move(proposal.action), video, reply.actions.size());
            if (action)
                reply.actions.push_back(*std::move(action));
            else
                reply.rejected.push_back({std::move(action).error(), std::move(proposal.name)});
        }
    }
    // The rest after the last block taken out; without such a block, the whole answer.
    reply.text += answer.substr(text_start);
    return reply;
}

std::string rejected_note(ParsedReply& reply, std::string_view action, RejectReason reason) {
    // Worded before the reason is moved into the list.
    std::string answer = "rejected: " + text_of(reason);
    reply.rejected.push_back({std::move(reason), std::string(action)});
    return answer;
}

ToolCallAnswer tool_call_result(providers::ToolCall const& call, std::optional<fs::path> const& video,
                                ParsedReply& reply) {
    auto arguments = providers::read_arguments(call.arguments);
    // Without readable arguments there is no block to show, but the refusal is still recorded
    // under the call's name.
    if (!arguments)
        return {.block = {}, .answer = rejected_note(reply, call.name, ActionError(NoActionKey{}))};
    (*arguments)["action"] = call.name;
    // Made after "action" was set to the call's name, which replaces a member of that name in the
    // arguments.
    std::string block = fenced_json_block(*arguments);

    // Moves the block out, so it may run only once; each use below returns at once.
    auto const answered = [&](std::string answer) {
        return ToolCallAnswer{std::move(block), std::move(answer)};
    };
    // Tested here because parse_reply starts with an empty reply and would count from zero for
    // each call.
    if (reply.actions.size() >= most_actions) return answered(rejected_note(reply, call.name, TooMany{}));
    auto read = parse_reply(block, video);
    // The block holds a single object, so there is at most one refusal or one action.
    if (!read.rejected.empty())
        return answered(rejected_note(reply, call.name, std::move(read.rejected.front().reason)));
    // Neither refused nor accepted means that parse_reply took the block for ordinary text. In an
    // answer that is fine, but a tool call has to be told that there is no such action.
    if (read.actions.empty())
        return answered(rejected_note(reply, call.name, ActionError(NoSuchAction{call.name})));

    auto& action = reply.actions.emplace_back(std::move(read.actions.front()));
    // The answer must not claim that a file was written: such an action still waits for the user.
    return answered(spec_of(action.action).action_class == actions::ActionClass::WritesFiles
                        ? "accepted: shown to the user as a card; it runs only when the user clicks Run"
                        : "accepted: it runs once this answer is over");
}

// A name like ".srt" is refused, as it is all ending and starts with a dot.
bool is_subtitle_output_name(fs::path const& path) {
    auto const name = path_parts::file_name(path);
    return name && !name->starts_with('.') && !ffmpeg::gate::is_misleading_name(*name) &&
           subtitles::transcript::subtitle_kind(path);
}

bool subtitle_output_fits(fs::path const& path, SubtitleOperation const& operation) {
    if (!is_subtitle_output_name(path)) return false;
    auto const* const convert = std::get_if<Convert>(&operation);
    if (!convert) return true;
    auto const target = subtitles::formats::subtitle_format_from_name(convert->target_format);
    // A target format that is not recognised does not count against the name here. If the target
    // is read as VTT, film.srt is refused and film.vtt fits.
    return !target || target == subtitles::transcript::subtitle_kind(path);
}

} // namespace aiselkwin_core::chat::parser
