/*
 * Turns bytes that arrive in arbitrary pieces into events or JSON values. LineSplitter keeps an
 * unfinished line between calls and hands whole lines to a decoder's callback. SseDecoder gathers
 * fields until an empty line closes the event, while NdjsonDecoder reads each line by itself.
 * Lines and event data are limited to longest_line, which bounds what is kept in memory.
 */
#include "core/providers/stream.h"

#include "core/base/result.h"
#include "core/base/text.h"
#include "core/net/json_line.h"

#include <nlohmann/json.hpp>
#include <utility>

namespace aiselkwin_core::providers::stream {

void LineSplitter::feed(std::string_view bytes, Sink const& sink) {
    // Returns before the flag below is touched, so an empty piece between CR and LF does not part
    // the pair.
    if (bytes.empty()) return;
    if (std::exchange(after_carriage_return_, false) && bytes.starts_with('\n')) bytes.remove_prefix(1);
    while (!bytes.empty()) {
        auto const end = bytes.find_first_of("\r\n");
        auto const line = bytes.substr(0, end);
        // Counts the part kept from earlier pieces as well. The fault is reported once, when the
        // limit is passed; the rest of the line is dropped without a word up to its end.
        if (!discarding_ && rest_.size() + line.size() > longest_line) {
            rest_ = {};
            at_start_ = false;
            discarding_ = true;
            sink(std::nullopt);
        }
        if (end == bytes.npos) {
            if (!discarding_) rest_ += line;
            return;
        }
        if (!std::exchange(discarding_, false)) take(line, sink);
        bool const is_pair = bytes.substr(end).starts_with("\r\n");
        // A CR as the last byte may be half of a CR LF. The line is given out at once, and the
        // next call skips a leading LF; otherwise that LF would count as an empty line and close
        // an SSE event too early.
        after_carriage_return_ = bytes[end] == '\r' && end + 1 == bytes.size();
        bytes.remove_prefix(end + (is_pair ? 2 : 1));
    }
}

void LineSplitter::take(std::string_view line, Sink const& sink) {
    // `line` now points into rest_, so rest_ may be cleared only after the sink has returned.
    if (!rest_.empty()) line = rest_ += line;
    if (std::exchange(at_start_, false)) line = text::without_byte_order_mark(line);
    sink(line);
    rest_.clear();
}

std::vector<SseItem> SseDecoder::feed(std::string_view bytes) {
    std::vector<SseItem> items;
    lines_.feed(bytes, [&](std::optional<std::string_view> line) {
        if (done_) return;
        if (line)
            read_line(*line, items);
        else
            fail(StreamFault::LineTooLong, items);
    });
    return items;
}

void SseDecoder::read_line(std::string_view line, std::vector<SseItem>& items) {
    if (line.empty()) return end_event(items);
    if (!text::is_valid_utf8(line)) return fail(StreamFault::InvalidUtf8, items);
    // After a fault the fields are skipped until the empty line, which end_event takes as the
    // start of a fresh event.
    if (failed_ || line.starts_with(':')) return;
    auto const colon = line.find(':');
    auto const field = line.substr(0, colon);
    auto value = colon == line.npos ? "" : line.substr(colon + 1);
    if (value.starts_with(' ')) value.remove_prefix(1);

    if (field == "data") {
        // The 1 is the line feed between two data lines: "a" and "b" become "a\nb", 3 bytes.
        auto const size = data_ ? data_->size() + 1 + value.size() : value.size();
        if (size > longest_line) return fail(StreamFault::DataTooLarge, items);
        if (data_)
            data_->append("\n").append(value);
        else
            data_ = value;
    } else if (field == "event") {
        name_ = value;
    } else if (field == "id") {
        // Such an id is ignored and the one before it stays. An empty id, by contrast, clears it.
        if (value.contains('\0')) return;
        id_ = value.empty() ? nullptr : std::make_shared<std::string const>(value);
    } else {
        return;
    }
    open_ = true;
}

void SseDecoder::end_event(std::vector<SseItem>& items) {
    open_ = failed_ = false;
    auto name = std::exchange(name_, {});
    auto data = std::exchange(data_, std::nullopt);
    // An event without data gives no item, yet its name is forgotten and its id stays for those
    // that follow.
    if (!data) return;
    if (*data == "[DONE]") {
        done_ = true;
        items.emplace_back(SseDone{});
        return;
    }
    items.emplace_back(SseEvent{.data = *std::move(data),
                                .name = name.empty() ? std::nullopt : std::optional(std::move(name)),
                                .id = id_});
}

void SseDecoder::fail(StreamFault fault, std::vector<SseItem>& items) {
    data_.reset();
    name_.clear();
    open_ = failed_ = true;
    items.emplace_back(fault);
}

namespace {

void read_json_line(std::string_view line, std::vector<NdjsonItem>& items) {
    std::vector<net::client::JsonLine> values;
    net::client::parse_json_line(line, values);
    for (auto& value : values)
        items.push_back(match(
            std::move(value), [](Json&& json) -> NdjsonItem { return std::move(json); },
            [](net::client::NotUtf8&&) -> NdjsonItem { return StreamFault::InvalidUtf8; },
            [](net::client::NotJson&&) -> NdjsonItem { return StreamFault::NotJson; }));
}

} // namespace

std::vector<NdjsonItem> NdjsonDecoder::feed(std::string_view bytes) {
    std::vector<NdjsonItem> items;
    lines_.feed(bytes, [&](std::optional<std::string_view> line) {
        if (line)
            read_json_line(*line, items);
        else
            items.emplace_back(StreamFault::LineTooLong);
    });
    return items;
}

// Feeding a line end pushes the kept text through the usual path. After a line that was too long
// nothing is kept, and its fault has been reported already.
std::vector<NdjsonItem> NdjsonDecoder::finish() {
    return lines_.rest().empty() ? std::vector<NdjsonItem>{} : feed("\n");
}

} // namespace aiselkwin_core::providers::stream
