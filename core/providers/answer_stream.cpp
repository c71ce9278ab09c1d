/*
 * Decodes body bytes into events or lines, has the format's reader turn each into deltas, and
 * gathers these into one answer while the sink hears of text and thoughts. Bytes go into feed
 * until it reports Complete; if the body ends first, end_of_body decides whether the answer
 * counts, and finish then hands it over. The format and the sink are held by reference and must
 * outlive the stream.
 */
#include "core/providers/answer_stream.h"

#include "core/base/result.h"

#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers {

using Progress = AnswerStream::Progress;

namespace {

constexpr Unreadable ended_early{"the stream ended before the answer did"};

} // namespace

std::expected<Progress, ProviderError> AnswerStream::feed(std::string_view bytes) {
    return format_.framing == Framing::JsonLines ? read_lines(lines_.feed(bytes))
                                                 : read_events(events_.feed(bytes));
}

std::expected<void, ProviderError> AnswerStream::end_of_body() {
    if (format_.framing == Framing::JsonLines) {
        // What finish() yields is read like any other line, so the answer may still be completed
        // here.
        if (TRY(read_lines(lines_.finish())) == Progress::Complete) return {};
        return std::unexpected(ended_early);
    }
    if (events_.incomplete())
        return std::unexpected(Unreadable{"an event stream cut in the middle of an event"});
    // Here the finish mark alone did not complete the answer, so it is checked now that the body
    // is over. For the other formats a body that ends without Complete is broken.
    if (format_.ends_with == EndsWith::Body && finished_) return {};
    return std::unexpected(ended_early);
}

std::expected<Progress, ProviderError> AnswerStream::read_events(std::vector<stream::SseItem> const& items) {
    for (auto const& item : items) {
        if (std::holds_alternative<stream::SseDone>(item)) return Progress::Complete;
        auto const* const event = std::get_if<stream::SseEvent>(&item);
        if (!event) return std::unexpected(Unreadable{"an unreadable event stream"});
        auto const value = json::parse(event->data, json::DuplicateKeys::LastWins);
        if (!value) return std::unexpected(Unreadable{format_.unreadable_event});
        // Items behind the completing one in the same batch are left unread.
        if (TRY(read(*value)) == Progress::Complete) return Progress::Complete;
    }
    return Progress::GoesOn;
}

std::expected<Progress, ProviderError>
AnswerStream::read_lines(std::vector<stream::NdjsonItem> const& items) {
    for (auto const& item : items) {
        auto const* const value = std::get_if<Json>(&item);
        if (!value) return std::unexpected(Unreadable{format_.unreadable_event});
        if (TRY(read(*value)) == Progress::Complete) return Progress::Complete;
    }
    return Progress::GoesOn;
}

std::expected<Progress, ProviderError> AnswerStream::read(Json const& event) {
    auto const* const error = json::member(event, "error");
    // Only an exceeded context is singled out here; an event with any other error still goes to
    // the reader.
    if (error && is_context_exceeded(*error)) return std::unexpected(ContextExceeded{});
    auto const deltas = TRY(reader_->read(event));
    for (auto const& delta : deltas) {
        if (auto const* const piece = std::get_if<ToolCallPiece>(&delta)) {
            // Pieces of tool calls are dropped if no tools were offered.
            if (offers_tools_) TRY(accumulate_tool_call(calls_, *piece));
        } else if (auto const* const text = std::get_if<TextPiece>(&delta)) {
            sink_.on_text(text->text);
            answer_.text += text->text;
        } else if (std::holds_alternative<Thinking>(delta)) {
            sink_.on_thinking();
        } else if (std::holds_alternative<LengthCut>(delta)) {
            answer_.cut_at_length = true;
        } else {
            finished_ = true;
        }
    }
    // Asked only after the loop, so that deltas behind the finish mark in the same event still
    // join the answer.
    return finished_ && format_.ends_with == EndsWith::Finish ? Progress::Complete : Progress::GoesOn;
}

ProviderAnswer AnswerStream::finish() {
    // Moves the calls and the answer out, so it may be called only once, after the last feed.
    answer_.tool_calls = finish_tool_calls(std::move(calls_));
    if (!answer_.tool_calls.empty()) answer_.received = std::make_shared<Json const>(reader_->received());
    return std::move(answer_);
}

} // namespace aiselkwin_core::providers
