/*
 * Builds the two kinds of text that a translation ends with: one sentence for a subtitle error, or
 * a summary of a finished file joined from the parts that apply. Both look up their wording by key
 * and fill in counts, line numbers or quoted names.
 */
#include "core/jobs/translation/texts.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <span>

namespace aiselkwin_core::chat::translation {

namespace {

constexpr std::size_t most_numbers = 5;

// Seven numbers show as the first five and an ellipsis; exactly five show without one. The min is
// needed because first() must not be asked for more than the span holds.
std::string number_examples(std::span<std::size_t const> numbers) {
    auto const shown = numbers.first(std::min(numbers.size(), most_numbers));
    return fmt::format("{}{}", fmt::join(shown, ", "), numbers.size() > most_numbers ? "…" : "");
}

// The count comes first and the examples second, and the texts behind the keys have to use them in
// that order. The count covers all numbers, not just those shown.
std::string note(std::string_view key, std::vector<std::size_t> const& numbers) {
    return i18n::tr_args(key, {std::to_string(numbers.size()), number_examples(numbers)});
}

} // namespace

std::string error_text(subtitles::SubtitleError const& error) {
    using namespace subtitles;
    auto const plain = [](std::string_view key) { return std::string(i18n::tr(key)); };
    // There is no branch for "anything else", so a new kind of SubtitleError needs its own text
    // here. The kinds about the output and Io drop their details and show a fixed sentence.
    return match(
        error, [&](UnknownFormat const&) { return plain("Translate.UnknownFormat"); },
        [](UnknownTargetFormat const& e) {
            return i18n::tr_args("Translate.UnknownTargetFormat", {text::quoted(e.name)});
        },
        [](UnknownEncoding const& e) {
            return i18n::tr_args("Translate.UnknownEncoding", {text::quoted(e.name)});
        },
        [](Undecodable const& e) { return i18n::tr_args("Translate.Undecodable", {e.encoding}); },
        [&](MissingWebVttHeader) { return plain("Translate.MissingWebVttHeader"); },
        [](InvalidAssFormat const& e) { return i18n::tr_args("Translate.InvalidAssFormat", {e.line}); },
        [](InvalidFrameRate const& e) {
            return i18n::tr_args("Translate.InvalidFrameRate",
                                 {numbers::to_text(e.from), numbers::to_text(e.to)});
        },
        [&](OutputIsInput const&) { return plain("Translate.OutputIsInput"); },
        [&](OutputExists const&) { return plain("Translate.OutputExists"); },
        [&](Io const&) { return plain("Translate.Io"); });
}

std::string outcome_text(Outcome const& outcome) {
    // The number of cues is told in every case, the other parts only when there is something to
    // tell. A file of 120 cues with 2 untranslated and nothing else amiss gets two parts. The
    // count is that of all translatable cues, including those that kept their source text.
    std::vector parts{i18n::tr_args("Translate.Created", {std::to_string(outcome.cues)})};
    if (!outcome.untranslated.empty()) parts.push_back(note("Translate.Untranslated", outcome.untranslated));
    if (!outcome.unchanged.empty()) parts.push_back(note("Translate.Unchanged", outcome.unchanged));
    if (outcome.unreadable > 0)
        parts.push_back(i18n::tr_args("Action.BlocksLeftOut", {std::to_string(outcome.unreadable)}));
    return fmt::to_string(fmt::join(parts, " · "));
}

} // namespace aiselkwin_core::chat::translation
