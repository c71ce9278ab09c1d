/*
 * Sends a question to the chat, waits for its answer, confirms that an action brought the player
 * to 2 s, and sees the conversation come back when it is read again. ask has to come first,
 * because it notes in memory.asked the time from which the other checks measure their patience.
 * They read the chat's rows afresh on each call and return Pending until the rows show what is
 * wanted or the time is up.
 */
#include "app/script/checks.h"
#include "app/ui/player/loaded_video.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>
#include <ranges>

namespace AiSelkwin::script {

namespace {

namespace core = aiselkwin_core;
using namespace std::chrono_literals;
using session::ChatRow;
using session::RowKind;

constexpr auto patience = 30s;
constexpr auto patience_with_the_disk = 90s;
constexpr char const* server_variable = "AISELKWIN_SCRIPT_LLM_URL";

bool is_blank(std::string_view text) {
    return core::text::trim(text).empty();
}

} // namespace

StepResult ask(Stage& stage, Memory& memory, std::string_view question) {
    // The question goes out once; asked keeps the time of that success, and repeated calls do not
    // move it.
    if (memory.asked) return Done{};
    char const* const server = std::getenv(server_variable);
    if (!server || !*server) return Failure{fmt::format("{} names no chat server", server_variable)};
    auto const* const entry = core::providers::catalog::entry_by_id("openai_compatible");
    // Set before submit_input, so that the question goes to the server from the variable. It is
    // set again on each call until the chat takes the question.
    stage.use_provider({.entry = entry, .model = "fake-model", .address = server, .max_retries = 3});
    if (stage.chat.submit_input(question)) {
        memory.asked = stage.context.now();
        return Done{};
    }
    // A refusal can be temporary: the chat is on hold, or its last row still says that the history
    // is loading. Then the next call tries again, while other refusals fail at once.
    auto const rows = stage.chat.rows();
    if (stage.chat.hold() || (!rows.empty() && rows.back().text == core::i18n::tr("Chat.HistoryLoading")))
        return Pending{};
    return Failure{"the chat refused the question"};
}

StepResult answers(Stage& stage, Memory& memory) {
    auto const rows = stage.chat.rows() | std::views::reverse;
    // Outcome rows can stand after the answer, so they are skipped from the end: with User,
    // Answer, outcome the row that is judged is the Answer.
    auto const last = std::ranges::find_if_not(rows, &ChatRow::is_outcome);
    if (last != rows.end() && !stage.chat.answering()) {
        // A User row in last place means that no answer has come yet, so it waits, as does a blank
        // Answer. Another kind ends the check with its own text.
        if (last->kind != RowKind::Answer && last->kind != RowKind::User)
            return Failure{fmt::format("the chat gave no answer: {}", last->text)};
        if (last->kind == RowKind::Answer && !is_blank(last->text)) return Done{};
    }
    if (!expired(*memory.asked, patience, stage.context.now())) return Pending{};
    return Failure{fmt::format("no answer in the chat within {} s", patience.count())};
}

StepResult shows_two_seconds(Stage& stage, Memory& memory) {
    auto const rows = stage.chat.rows();
    auto const failed = std::ranges::find(rows | std::views::reverse, RowKind::ActionFailed, &ChatRow::kind);
    if (failed != std::ranges::rend(rows))
        return Failure{fmt::format("the answer's action failed: {}", failed->text)};
    auto const status = stage.player.open_status();
    if (auto const* const broken = std::get_if<ui::open_status::Failed>(&status))
        return Failure{fmt::format("the player failed: {}", broken->notice)};
    auto const position = stage.player.position();
    bool const told = std::ranges::find(rows, RowKind::ActionNote, &ChatRow::kind) != rows.end();
    // All of this must hold in the same call. The position may be off by 0.1 s: 1.95 s passes, 2.2
    // s does not.
    if (std::holds_alternative<ui::open_status::Loaded>(status) && told && position &&
        std::abs(position->seconds() - 2) <= 0.1)
        return Done{};
    if (!expired(*memory.asked, patience, stage.context.now())) return Pending{};
    return Failure{fmt::format("the player did not show 2 s within {} s (picture at {}, outcome shown: {})",
                               patience.count(), position ? position->seconds() : -1, told)};
}

StepResult reads_conversation_back(Stage& stage, Memory& memory) {
    // Asked again on later calls only while the chat has not taken the request.
    if (!memory.step.read_back) memory.step.read_back = stage.chat.read_conversation_again();
    auto const rows = stage.chat.rows();
    auto const question = std::ranges::find(rows, RowKind::User, &ChatRow::kind);
    // Searches from the first question on, so an answer before it does not count. Without a
    // question the range is empty and the result is false.
    bool const answered = std::any_of(question, rows.end(), [](ChatRow const& row) {
        return row.kind == RowKind::Answer && !is_blank(row.text);
    });
    if (memory.step.read_back && answered) return Done{};
    if (!expired(*memory.asked, patience_with_the_disk, stage.context.now())) return Pending{};
    return Failure{fmt::format("the video's conversation was not read back (messages: {})", rows.size())};
}

} // namespace AiSelkwin::script
