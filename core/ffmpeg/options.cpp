/*
 * Turns the text of ffmpeg's full help into a list of options, each with whether it takes the next
 * argument. One pass over the lines carries two flags: nothing counts before the first heading,
 * and from the first heading that ends in "AVOptions:" on only indented lines count. A line goes
 * to the reader for its half of the help, and both readers let option_name cut out the name. A
 * name is kept where it first appears, so a main option stays as it is when a codec or filter has
 * one of the same name.
 */
#include "core/ffmpeg/options.h"

#include "core/base/text.h"

#include <algorithm>
#include <array>
#include <unordered_set>

namespace aiselkwin_core::ffmpeg::catalog {

namespace {

// Their help lines show an argument, although they take none.
constexpr std::array<std::string_view, 3> plain_in_spite_of_help{"-hide_banner", "-re", "-xerror"};

// Their help lines show no argument, although they take one. "-autorotate" and "-autoscale" are missing on
// purpose: older versions give them a value, newer ones none, and the help does not tell.
constexpr std::array<std::string_view, 27> valued_in_spite_of_help{"-filter_threads",
                                                                   "-vstats_version",
                                                                   "-seek_timestamp",
                                                                   "-stats_enc_post",
                                                                   "-apply_cropping",
                                                                   "-copypriorss",
                                                                   "-fps_mode",
                                                                   "-stats_enc_pre",
                                                                   "-stats_mux_pre",
                                                                   "-content_light",
                                                                   "-guess_layout_max",
                                                                   "-stats_enc_post_fmt",
                                                                   "-thread_queue_size",
                                                                   "-stats_enc_pre_fmt",
                                                                   "-stats_mux_pre_fmt",
                                                                   "-mastering_display",
                                                                   "-shortest_buf_duration",
                                                                   "-filter_buffered_frames",
                                                                   "-filter_complex_threads",
                                                                   "-vsync",
                                                                   "-disposition",
                                                                   "-discard",
                                                                   "-top",
                                                                   "-async",
                                                                   "-apad",
                                                                   "-frame_drop_threshold",
                                                                   "-reinit_filter"};

// The byte has to exist, and each caller checks that first: the line isn't empty, or is longer
// than the place it asks for.
bool is_space_at(std::string_view text, std::size_t byte) {
    return text::is_space(text::character_at(text, byte).value);
}

// "-f fmt             force format" has an argument, "-y                 overwrite output files" has none.
bool shows_argument(std::string_view line) {
    // The size of the first word serves as an offset, which is right only because parse_help_full
    // sends lines here that begin with the hyphen itself.
    auto const rest = line.substr(text::first_word(line).size());
    // One space and then a word is an argument; two or more spaces are the gap before the
    // description. Where the line ends with the name, the rest is too short and there is none.
    return rest.size() > 1 && rest.front() == ' ' && !is_space_at(rest, 1);
}

std::optional<CliOption> main_option(std::string_view line) {
    auto name = option_name(line);
    if (!name) return std::nullopt;
    // The first list overrules the help, the second only adds to it. Both are compared with the
    // bare name, so "-disposition[:<stream_spec>]" is found as "-disposition".
    bool const takes_value =
        std::ranges::find(plain_in_spite_of_help, *name) == plain_in_spite_of_help.end() &&
        (shows_argument(line) ||
         std::ranges::find(valued_in_spite_of_help, *name) != valued_in_spite_of_help.end());
    return CliOption{.name = *std::move(name), .takes_value = takes_value, .main = true};
}

// Lines that are indented deeper name the constants of the option above them.
std::optional<CliOption> component_option(std::string_view line) {
    // Exactly two spaces, since with more the third byte is no hyphen. A line of just "  -" must
    // be refused before its fourth byte is read.
    if (!line.starts_with("  -") || line.size() == 3 || is_space_at(line, 3)) return std::nullopt;
    auto name = option_name(line);
    if (!name) return std::nullopt;
    // Options of this kind are set by a name and a value, so the line isn't asked for an argument.
    return CliOption{.name = *std::move(name), .takes_value = true, .main = false};
}

} // namespace

std::optional<std::string> option_name(std::string_view text) {
    auto name = text::first_word(text);
    // Without a bracket, find gives npos and substr keeps the whole word.
    name = name.substr(0, name.find('['));
    auto const allowed = [](char c) {
        return text::is_ascii_letter(c) || text::is_ascii_digit(c) || c == '-' || c == '?' || c == '_';
    };
    // A word with any other character is refused as a whole, not cut short: "-a=b" gives none, and
    // so does a hyphen alone.
    if (name.size() < 2 || name.front() != '-' || !std::ranges::all_of(name.substr(1), allowed))
        return std::nullopt;
    return std::string(name);
}

std::vector<CliOption> parse_help_full(std::string_view text) {
    std::vector<CliOption> options;
    std::unordered_set<std::string> known;
    auto const add = [&](std::optional<CliOption> option) {
        // The set takes a copy of the name, so the option is still whole when it moves into the
        // list. A later line of the same name is dropped even if it disagrees about the value.
        if (option && known.insert(option->name).second) options.push_back(*std::move(option));
    };
    bool in_sections = false;
    bool in_components = false; // from the first "... AVOptions:" to the end
    for (auto const line : text::lines(text)) {
        if (line.empty()) continue;
        if (is_space_at(line, 0)) {
            if (in_components) add(component_option(line));
        } else if (line.front() == '-') {
            if (in_sections && !in_components) add(main_option(line));
        } else if (auto const header = text::trim_end(line); header.ends_with(':')) {
            in_sections = true;
            // Once set, it stays set: a later heading without that ending doesn't lead back to the
            // main options.
            in_components = in_components || header.ends_with("AVOptions:");
        }
    }
    // Some builds leave the frame size out of their help, and all of them take it.
    if (std::ranges::any_of(options, &CliOption::main)) add(CliOption{"-s", true, true});
    return options;
}

} // namespace aiselkwin_core::ffmpeg::catalog
