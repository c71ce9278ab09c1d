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

std::string number_examples(std::span<std::size_t const> numbers) {
    auto const shown = numbers.first(std::min(numbers.size(), most_numbers));
    return fmt::format("{}{}", fmt::join(shown, ", "), numbers.size() > most_numbers ? "…" : "");
}

std::string note(std::string_view key, std::vector<std::size_t> const& numbers) {
    return i18n::tr_args(key, {std::to_string(numbers.size()), number_examples(numbers)});
}

} // namespace

std::string error_text(subtitles::SubtitleError const& error) {
    using namespace subtitles;
    auto const plain = [](std::string_view key) { return std::string(i18n::tr(key)); };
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

OutcomeText outcome_text(std::string_view file_name, std::size_t cues,
                         std::vector<std::size_t> const& untranslated,
                         std::vector<std::size_t> const& unchanged) {
    std::vector<std::string> summary, details;
    if (!untranslated.empty()) {
        summary.push_back(note("Translate.UntranslatedText", untranslated));
        details.push_back(note("Translate.Untranslated", untranslated));
    }
    if (!unchanged.empty()) {
        summary.push_back(note("Translate.UnchangedText", unchanged));
        details.push_back(note("Translate.Unchanged", unchanged));
    }
    auto const count = std::to_string(cues);
    if (summary.empty()) return {i18n::tr_args("Translate.Created", {file_name, count}), std::nullopt};
    return {i18n::tr_args("Translate.CreatedWithNotes",
                          {file_name, count, fmt::format("{}", fmt::join(summary, "; "))}),
            fmt::format("{}", fmt::join(details, " · "))};
}

} // namespace aiselkwin_core::chat::translation
