/*
 * Turns a refusal into one English sentence. text_of visits the variant, and overload resolution
 * picks the describe for the alternative it holds, so an alternative without one does not compile.
 * The describe functions put names and details in unchanged: a name that comes from the command
 * has to pass through shown_name before it is stored, as protocol_refusal does it.
 */
#include "core/ffmpeg/gate/refusal.h"

#include "core/base/result.h"
#include "core/base/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace aiselkwin_core::ffmpeg::gate {

namespace {

std::string_view word_for(RefusedKind kind) {
    // There is no default label, so a compiler that checks switches can point at a new kind that
    // has no word yet.
    switch (kind) {
    case RefusedKind::Option:
        return "option";
    case RefusedKind::Value:
        return "value";
    case RefusedKind::Encoder:
        return "encoder";
    case RefusedKind::BitstreamFilter:
        return "bitstream filter";
    case RefusedKind::Muxer:
        return "muxer";
    case RefusedKind::InputFormat:
        return "input format";
    case RefusedKind::LavfiGenerator:
        return "lavfi generator";
    case RefusedKind::OutputExtension:
        return "output extension";
    case RefusedKind::InputExtension:
        return "input extension";
    case RefusedKind::Filter:
        return "filter";
    case RefusedKind::FilterParameter:
        return "filter parameter";
    }
    return "";
}

std::string describe(Overwrite const&) {
    return "overwriting is not allowed: -y is refused, ffmpeg runs with -n";
}
std::string describe(Protocol const& refusal) {
    return fmt::format("network and stream protocols are not allowed: {}:", refusal.name);
}
std::string describe(OutsideFolders const& refusal) {
    return fmt::format(
        "the file named by {} must stay in the video's folder, or in a folder you chose to save it in",
        refusal.name);
}
std::string describe(WritesInput const& refusal) {
    // The name "output" stands for the loaded video and is not shown as an option; another name is
    // put into the sentence as it is.
    if (refusal.name == "output") return "the output is the loaded video, which is never written over";
    return fmt::format("the output is the same file as the one named by {}, which is never written over",
                       refusal.name);
}
std::string describe(StrayArgument const&) {
    return "an argument that is neither an option nor the value of one is another output file for ffmpeg: "
           "the program adds the output file itself, so give each option its value and nothing more";
}
std::string describe(HiddenSeparator const& refusal) {
    return fmt::format("the parameters of {} hide a ':' behind a quote or an escape, which ffmpeg reads as a "
                       "separator once decoded: separate parameters with a plain ':'",
                       refusal.name);
}
std::string describe(QuotedFilterName const& refusal) {
    return fmt::format(
        "the filter name {} carries a quote, an escape or a label, which ffmpeg decodes before "
        "running it: write the name plainly",
        refusal.name);
}
std::string describe(ValueReading const& refusal) {
    return fmt::format(
        "the installed ffmpeg does not read {} the way this program does (whether it takes a value), "
        "so it is refused",
        refusal.name);
}
std::string describe(EndlessInput const& refusal) {
    return fmt::format(
        "the input loops without end ({}) and nothing bounds the output: add -t, -to, -shortest or "
        "-frames to bound the output, or give a finite -stream_loop",
        refusal.name);
}
std::string describe(NotAllowed const& refusal) {
    // For a value the name is that of its option, and the value itself is not repeated. Kind
    // Value, name "-crf" and detail "expected 0 or 1" give "the value given to -crf is refused:
    // expected 0 or 1".
    auto text = refusal.kind == RefusedKind::Value
                    ? fmt::format("the value given to {} is refused", refusal.name)
                    : fmt::format("{} '{}' is not allowed", word_for(refusal.kind), refusal.name);
    if (!refusal.detail.empty()) text += ": " + refusal.detail;
    return text;
}
std::string describe(NotCarried const& refusal) {
    auto text = fmt::format("{} '{}' is allowed but the installed ffmpeg does not carry it",
                            word_for(refusal.kind), refusal.name);
    // With no alternatives the sentence ends before the colon instead of offering an empty list.
    if (!refusal.alternatives.empty())
        text += fmt::format(": use one of {}", fmt::join(refusal.alternatives, ", "));
    return text;
}

} // namespace

std::string text_of(Refusal const& refusal) {
    return std::visit([](auto const& reason) { return describe(reason); }, refusal);
}

std::string shown_name(std::string_view name) {
    // all_of is true for an empty name, hence the test in front. The limit counts bytes: "libx264"
    // is repeated, while a name with a blank, a quote or a letter outside ASCII is withheld whole,
    // not cut.
    bool const plain = !name.empty() && name.size() <= 48 && std::ranges::all_of(name, [](char c) {
        return text::is_ascii_letter(c) || text::is_ascii_digit(c) || std::string_view("+-.:_").contains(c);
    });
    return plain ? std::string(name) : "(unreadable name)";
}

Refusal protocol_refusal(std::string_view scheme) {
    // Lowered first, so "HTTP" and "http" make equal refusals. The ':' is left to describe.
    return Protocol{shown_name(text::ascii_lower(scheme))};
}

} // namespace aiselkwin_core::ffmpeg::gate
