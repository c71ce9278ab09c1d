/*
 * Answers questions about the installed ffmpeg, either by running its own "-h" on one component or
 * by searching the catalogue in memory. A request first has its topic and name checked; a search
 * then ends without starting a process, while the other topics start ffmpeg with a name that the
 * catalogue lists. Both ways end in the same cap on the length. What goes wrong travels as a
 * HelpFailure and becomes words only in text_of. The catalogue is only read, and nothing is kept
 * between calls.
 */
#include "core/ffmpeg/help.h"

#include "core/base/result.h"
#include "core/base/text.h"

#include <algorithm>
#include <array>
#include <fmt/ranges.h>

namespace aiselkwin_core::ffmpeg::catalog {

namespace {

// In bytes, with the truncation mark counted in.
constexpr std::size_t longest_answer = 8192;
constexpr std::size_t longest_keyword = 64; // characters
constexpr std::chrono::seconds longest_run(5);

// As "-h" takes them, in the order of HelpTopic.
constexpr std::array<std::string_view, 6> topic_words{"filter", "encoder", "decoder",
                                                      "muxer",  "demuxer", "search"};

// Relies on the position: HelpTopic::Decoder is 2 and gives "decoder". check_help_request goes the
// opposite way, so a new topic needs the same place in both lists.
std::string_view word_of(HelpTopic topic) {
    return topic_words[std::size_t(topic)];
}

// Null for a search, which has no single list; check_help_request then applies the rules of a
// keyword instead of those of a component. The pointer leads into the catalogue and lives no
// longer than it.
std::vector<Entry> const* list_of(Catalog const& catalog, HelpTopic topic) {
    switch (topic) {
    case HelpTopic::Filter:
        return &catalog.filters;
    case HelpTopic::Encoder:
        return &catalog.encoders;
    case HelpTopic::Decoder:
        return &catalog.decoders;
    case HelpTopic::Muxer:
        return &catalog.muxers;
    case HelpTopic::Demuxer:
        return &catalog.demuxers;
    case HelpTopic::Search:
        break;
    }
    return nullptr;
}

// True for an empty name as well, since all_of holds for no characters; check_help_request has
// refused blank ones before it asks.
bool is_component_name(std::string_view name) {
    return std::ranges::all_of(name, [](char c) {
        return text::is_ascii_letter(c) || text::is_ascii_digit(c) || c == '_' || c == '.';
    });
}

} // namespace

std::string text_of(HelpFailure const& failure) {
    return match(
        failure,
        [](UnknownTopic const& f) {
            return fmt::format("unknown topic \"{}\": use one of {}", f.topic, fmt::join(topic_words, ", "));
        },
        [](NameRequired) { return std::string("a name is required for this topic"); },
        [](InvalidName) { return std::string("the name may only hold letters, digits, '_' and '.'"); },
        [](NotListed const& f) {
            return fmt::format("the installed ffmpeg has no {} named \"{}\"; try topic \"search\"",
                               word_of(f.topic), f.name);
        },
        [](Run const& f) { return "ffmpeg " + process::text_of(f.reason); },
        [](Failed) { return std::string("ffmpeg ended with an error"); });
}

// The first failure is the answer, in this order: the topic, the presence of a name, its form, its
// place in the catalogue.
std::expected<HelpRequest, HelpFailure> check_help_request(Catalog const& catalog, std::string_view topic,
                                                           std::optional<std::string_view> name) {
    auto const word = std::ranges::find(topic_words, topic);
    if (word == topic_words.end()) return std::unexpected(UnknownTopic{std::string(topic)});
    if (!name || text::trim(*name).empty()) return std::unexpected(NameRequired{});
    // The position found becomes the topic: "muxer" stands at 3, which is HelpTopic::Muxer. The
    // name is kept untrimmed, so blanks around a component's name are refused below.
    HelpRequest request{HelpTopic(word - topic_words.begin()), std::string(*name)};
    auto const list = list_of(catalog, request.topic);
    // A keyword never reaches a process, so only its length counts: 64 characters pass, 65 do not.
    if (list ? !is_component_name(*name) : text::count_characters(*name) > longest_keyword)
        return std::unexpected(InvalidName{});
    if (list && !holds(*list, *name)) return std::unexpected(NotListed{request.topic, request.name});
    return request;
}

std::expected<std::string, HelpFailure> help_answer(std::filesystem::path const& ffmpeg,
                                                    Catalog const& catalog, std::string_view topic,
                                                    std::optional<std::string_view> name,
                                                    CancelToken const& cancel) {
    auto const request = TRY(check_help_request(catalog, topic, name));
    if (request.topic == HelpTopic::Search)
        return cap_help_text(help_search(catalog, request.name), longest_answer);
    // Topic and name go to "-h" as one argument, such as "filter=scale".
    auto const component = fmt::format("{}={}", word_of(request.topic), request.name);
    auto const run = process::run_captured(
        {.program = ffmpeg, .arguments = {"-hide_banner", "-h", component}}, longest_run, cancel);
    // Run means that there is no result of the process at all, Failed that ffmpeg ended and
    // reported an error.
    if (!run) return std::unexpected(Run{run.error()});
    if (!run->success) return std::unexpected(Failed{});
    return cap_help_text(std::string(text::trim_end(run->stdout_text)), longest_answer);
}

std::string help_search(Catalog const& catalog, std::string_view keyword) {
    auto const wanted = text::to_lower(keyword);
    std::string found;
    for (auto const topic : {HelpTopic::Filter, HelpTopic::Encoder})
        for (auto const& entry : *list_of(catalog, topic))
            if (text::to_lower(entry.name).contains(wanted) ||
                text::to_lower(entry.description).contains(wanted))
                found += fmt::format("{}{} {}: {}", found.empty() ? "" : "\n", word_of(topic), entry.name,
                                     entry.description);
    // Finding nothing is an ordinary answer and not a HelpFailure.
    if (!found.empty()) return found;
    return fmt::format("no filter nor encoder of the installed ffmpeg matches \"{}\"", keyword);
}

std::string cap_help_text(std::string text, std::size_t limit) {
    constexpr std::string_view mark = "\n[truncated]";
    if (text.size() <= limit) return text;
    // Leaves room for the mark: of a limit of 8192 its 12 bytes are taken off, and 8180 remain for
    // the text. The limit must therefore not be smaller than the mark.
    text.resize(text::first_bytes(text, limit - mark.size()).size());
    return text.append(mark);
}

} // namespace aiselkwin_core::ffmpeg::catalog
