#pragma once

// Puts an answer together from the bytes of its body. Where an answer ends differs between the wire formats,
// and a body that ends earlier is a broken answer, never a short one.

#include "core/providers/stream.h"
#include "core/providers/wire.h"

#include <expected>
#include <functional>
#include <string_view>
#include <vector>

namespace aiselkwin_core::providers {

struct AnswerSink {
    TextSink on_text;                  // each piece, before it joins the answer
    std::function<void()> on_thinking; // once for each event that holds a thought
};

class AnswerStream {
public:
    AnswerStream(WireFormat const& format, bool offers_tools, AnswerSink const& sink)
        : format_(format), offers_tools_(offers_tools), sink_(sink), reader_(format.reader()) {}

    enum class Progress { GoesOn, Complete };
    // Once the answer is complete, the rest of the body does not count.
    [[nodiscard]] std::expected<Progress, ProviderError> feed(std::string_view bytes);
    [[nodiscard]] std::expected<void, ProviderError> end_of_body();
    [[nodiscard]] ProviderAnswer finish();

private:
    std::expected<Progress, ProviderError> read_events(std::vector<stream::SseItem> const& items);
    std::expected<Progress, ProviderError> read_lines(std::vector<stream::NdjsonItem> const& items);
    std::expected<Progress, ProviderError> read(Json const& event);

    WireFormat const& format_;
    bool offers_tools_;
    AnswerSink const& sink_;
    std::unique_ptr<EventReader> reader_;
    stream::SseDecoder events_;
    stream::NdjsonDecoder lines_;
    std::vector<PendingToolCall> calls_;
    ProviderAnswer answer_;
    bool finished_ = false;
};

} // namespace aiselkwin_core::providers
