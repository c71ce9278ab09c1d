/*
 * Turns the events of a session into finished, translated lines and keeps the latest of them. push
 * words each event and stamps it with the time since the log's creation; append stores the line
 * and drops the oldest one beyond the limit. The error count and the index of the last start line
 * must follow each removal, so lines are added through append alone.
 */
#include "app/ui/activity_log/activity_log.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/i18n.h"

#include <algorithm>
#include <fmt/format.h>
#include <utility>

namespace AiSelkwin::ui::activity_log {

namespace {

namespace core = aiselkwin_core;
namespace activity = session::activity;
using core::i18n::tr_args;

constexpr std::size_t most_entries = 1000;

// The duration is written with one decimal.
std::string text_of(activity::Created const& created) {
    std::string const seconds = core::numbers::fixed(std::chrono::duration<double>(created.took).count(), 1);
    return created.by_command ? tr_args("Log.Done", {"0", seconds, created.file})
                              : tr_args("Log.Finished", {seconds, created.file});
}

} // namespace

void ActivityLog::push(session::ActivityEvent const& event, Instant now) {
    // Whole seconds, rounded down: 59.9 becomes 59. An instant before the log's creation counts as
    // 0.
    auto const time =
        std::chrono::floor<std::chrono::seconds>(std::max(now - created_, Instant::duration::zero()));
    auto const started = [&](std::string const& work) {
        append({.text = tr_args("Log.Started", {work}), .time = time});
        // Taken after append, which may have dropped the oldest line: in a full log this is 999,
        // not 1000.
        last_started_ = entries_.size() - 1;
    };
    core::match(
        event, [&](activity::Started const& begun) { started(begun.work); },
        [&](activity::CommandChanged const& changed) {
            // A changed command without a known start line begins one; otherwise that line gets
            // the new text and keeps its time.
            if (!last_started_) return started(changed.command);
            entries_[*last_started_].text = tr_args("Log.Started", {changed.command});
        },
        [&](activity::Transcribing const& work) {
            append({.text = tr_args("Log.Transcribing", {work.file, work.language}), .time = time});
        },
        [&](activity::Created const& created) { append({.text = text_of(created), .time = time}); },
        [&](activity::Failed const& failed) {
            append({.text = tr_args("Log.Failed", {failed.reason}), .time = time, .error = true});
            for (auto const& line : failed.error_lines)
                append({.text = fmt::format("    {}", line), .time = time, .error = true});
        },
        [&](activity::Cancelled const& cancelled) {
            append({.text = tr_args("Log.Cancelled", {cancelled.target}), .time = time});
        },
        [&](activity::Refused const& refused) {
            append({.text = tr_args("Log.Refused", {refused.reason}), .time = time, .error = true});
        },
        [&](activity::Undone const& undone) {
            append({.text = tr_args("Log.Undone", {undone.report}), .time = time, .folder = undone.folder});
        });
}

void ActivityLog::append(LogEntry entry) {
    // Counted on entry and taken off on removal, so that errors() needs no walk through the lines.
    if (entry.error) ++errors_;
    entries_.push_back(std::move(entry));
    if (entries_.size() <= most_entries) return;
    if (entries_.front().error) --errors_;
    entries_.pop_front();
    // All lines move up by one: index 5 becomes 4. Index 0 was the removed line itself, and
    // nothing is left to replace.
    if (last_started_) last_started_ = *last_started_ > 0 ? std::optional(*last_started_ - 1) : std::nullopt;
}

void ActivityLog::clear() {
    entries_.clear();
    errors_ = 0;
    // An index kept past the clearing would point beyond the end at the next changed command.
    last_started_.reset();
}

} // namespace AiSelkwin::ui::activity_log
