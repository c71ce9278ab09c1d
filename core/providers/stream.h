#pragma once

// Providers stream their answers as server-sent events or as lines of JSON. These readers take the bytes as
// they arrive, cut anywhere, and give whole items. Broken input is an item too: the reader goes on after it.

#include "core/base/json.h"

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::providers::stream {

constexpr std::size_t longest_line = 1024 * 1024;

enum class StreamFault { LineTooLong, InvalidUtf8, DataTooLarge, NotJson };

// Cuts bytes into lines, which may end with CR, LF or both.
class LineSplitter {
public:
    // None stands for a line that was too long.
    using Sink = std::function<void(std::optional<std::string_view> line)>;
    void feed(std::string_view bytes, Sink const& sink);
    // What came after the last line end.
    [[nodiscard]] std::string_view rest() const { return rest_; }
    [[nodiscard]] bool in_a_line() const { return !rest_.empty() || discarding_; }

private:
    void take(std::string_view line, Sink const& sink);
    std::string rest_;
    bool after_carriage_return_ = false;
    bool discarding_ = false; // inside a line that is too long
    bool at_start_ = true;
};

struct SseEvent {
    std::string data; // its lines joined by line feeds
    std::optional<std::string> name;
    std::shared_ptr<std::string const> id; // stays until another event brings one
};
struct SseDone {}; // the event "[DONE]", after which nothing counts
using SseItem = std::variant<SseEvent, SseDone, StreamFault>;

class SseDecoder {
public:
    [[nodiscard]] std::vector<SseItem> feed(std::string_view bytes);
    // Whether a body that ends here ends in the middle of an event. Such an event does not count.
    [[nodiscard]] bool incomplete() const { return !done_ && (lines_.in_a_line() || open_); }

private:
    void read_line(std::string_view line, std::vector<SseItem>& items);
    void end_event(std::vector<SseItem>& items);
    void fail(StreamFault fault, std::vector<SseItem>& items);

    LineSplitter lines_;
    std::optional<std::string> data_;
    std::string name_;
    std::shared_ptr<std::string const> id_;
    bool open_ = false;   // something of an event was read, and its empty line has not come
    bool failed_ = false; // the rest of this event is skipped
    bool done_ = false;
};

using NdjsonItem = std::variant<Json, StreamFault>;

class NdjsonDecoder {
public:
    [[nodiscard]] std::vector<NdjsonItem> feed(std::string_view bytes);
    [[nodiscard]] std::vector<NdjsonItem> finish(); // the last line may lack its end

private:
    LineSplitter lines_;
};

} // namespace aiselkwin_core::providers::stream
