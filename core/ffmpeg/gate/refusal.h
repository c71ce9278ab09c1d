#pragma once

// Why a command that the model proposed may not run. The text goes back to the model, which is expected to
// correct the command, so it names the culprit and, wherever the program knows it, what to write instead.

#include <expected>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace aiselkwin_core::ffmpeg::gate {

enum class RefusedKind {
    Option,
    Value,
    Encoder,
    BitstreamFilter,
    Muxer,
    InputFormat,
    LavfiGenerator,
    OutputExtension,
    InputExtension,
    Filter,
    FilterParameter,
};

struct Overwrite {
    bool operator==(Overwrite const&) const = default;
};
struct Protocol {
    std::string name;
    bool operator==(Protocol const&) const = default;
};
struct OutsideFolders {
    std::string name; // which file: "output", "-i" or a filter's parameter
    bool operator==(OutsideFolders const&) const = default;
};
struct WritesInput {
    std::string name; // "output" for the loaded video, else the option that named the input
    bool operator==(WritesInput const&) const = default;
};
struct StrayArgument {
    bool operator==(StrayArgument const&) const = default;
};
struct HiddenSeparator {
    std::string name; // the filter
    bool operator==(HiddenSeparator const&) const = default;
};
struct QuotedFilterName {
    std::string name; // as written
    bool operator==(QuotedFilterName const&) const = default;
};
struct ValueReading {
    std::string name; // the option
    bool operator==(ValueReading const&) const = default;
};
struct EndlessInput {
    std::string name; // the looping option
    bool operator==(EndlessInput const&) const = default;
};
struct NotAllowed {
    RefusedKind kind;
    std::string name; // for a value, the option that took it
    std::string detail;
    bool operator==(NotAllowed const&) const = default;
};
struct NotCarried {
    RefusedKind kind;
    std::string name;
    std::vector<std::string> alternatives;
    bool operator==(NotCarried const&) const = default;
};

using Refusal = std::variant<Overwrite, Protocol, OutsideFolders, WritesInput, StrayArgument, HiddenSeparator,
                             QuotedFilterName, ValueReading, EndlessInput, NotAllowed, NotCarried>;

std::string text_of(Refusal const& refusal);

// return refuse(Overwrite{});
inline std::unexpected<Refusal> refuse(Refusal refusal) {
    return std::unexpected(std::move(refusal));
}

// A name from the model's text as a refusal may repeat it. Anything but a short plain word is withheld, so
// that a text smuggled into a command cannot speak to the model through its refusal.
std::string shown_name(std::string_view name);
Refusal protocol_refusal(std::string_view scheme);

} // namespace aiselkwin_core::ffmpeg::gate
