/*
 * Turns a filtergraph into the text that ffmpeg gets, or into a refusal. Each parsed filter is
 * matched with its rule, its parameters receive their keys, and each value is checked by the kind
 * of its key; a file value is resolved and leaves an Edit with offsets into the graph. The edits
 * are applied, and the result is parsed again and compared with what was checked. If that first
 * pass refuses, a second one runs on the graph with one subtitle file's name escaped. Renaming
 * files shares the keys and the edits but checks nothing.
 */
#include "core/ffmpeg/gate/filter_checks.h"

#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/allow/filters.h"
#include "core/ffmpeg/gate/file_names.h"
#include "core/ffmpeg/gate/input_files.h"
#include "core/ffmpeg/gate/name_hint.h"
#include "core/ffmpeg/gate/value_kinds.h"
#include "core/ffmpeg/graph.h"
#include "core/safety.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace aiselkwin_core::ffmpeg::gate {

namespace {

using allow::filters::FilterRule;
using allow::filters::KeyKind;
using allow::filters::KeyRule;
using graph::FilterNode;
using graph::FilterParam;

std::unexpected<Refusal> refuse_parameter(std::string_view name, std::string detail) {
    return refuse(NotAllowed{RefusedKind::FilterParameter, std::string(name), std::move(detail)});
}

// What the gate understood of a filter, to be compared with what the edited text says.
struct ReadFilter {
    std::string name;
    // In written order. A key is empty only where as_written made the entry, for a value without
    // one; check_parameters fills every key in.
    std::vector<std::pair<std::optional<std::string>, std::string>> parameters;
    bool operator==(ReadFilter const&) const = default;
};

// Replaces the bytes from start up to, but not including, end. The offsets belong to the graph as
// it was parsed, before any other edit.
struct Edit {
    std::size_t start, end;
    std::string text;
};

// Gives each parameter its key: its own, or the next of those that values without a key take.
class Keys {
public:
    // Keeps a reference, so the rule must outlive this object.
    explicit Keys(FilterRule const& rule) : rule_(rule) {}
    // Call it once for each parameter of one filter, in written order, because the position and
    // the keyed state carry over from call to call.
    std::optional<std::string> next(FilterParam const& parameter) {
        if (parameter.key) {
            keyed_ = true;
            return parameter.key;
        }
        // Once a key=value has been seen, a value without a key gets none. With positional keys a
        // and b, "1:2" gives a=1 and b=2, while "a=1:2" fails at the 2, as does a third bare
        // value.
        if (keyed_ || position_ == rule_.positional_keys.size()) return std::nullopt;
        return std::string(rule_.positional_keys[position_++]);
    }

private:
    FilterRule const& rule_;
    std::size_t position_ = 0;
    bool keyed_ = false;
};

ReadFilter as_written(FilterNode const& node) {
    ReadFilter filter{node.name, {}};
    for (auto const& parameter : node.params)
        filter.parameters.emplace_back(parameter.key, parameter.value);
    return filter;
}

// Reads a filter of the edited graph under the same conditions that check_filter sets for its name
// and separators. An empty result equals no ReadFilter, so whatever cannot be read here makes the
// comparison in check_as_written fail.
std::optional<ReadFilter> read_again(FilterNode const& node) {
    auto const* const rule = allow::filters::find(node.name);
    if (rule == nullptr || node.hides_colon || node.name != node.raw_name) return std::nullopt;
    auto filter = as_written(node);
    // check_whole_arguments also returns such a filter as written, so keys must not be filled in
    // here or the two would differ.
    if (rule->custom_check != nullptr) return filter;
    Keys keys(*rule);
    for (std::size_t at = 0; at < node.params.size(); ++at) {
        filter.parameters[at].first = keys.next(node.params[at]);
        if (!filter.parameters[at].first) return std::nullopt;
    }
    return filter;
}

// Blanks get a backslash too, whatever the specials are, so that a parser does not trim them from
// the ends of a name.
std::string escaped(std::string_view text, std::string_view specials) {
    std::string result;
    for (char const c : text) {
        if (specials.contains(c) || std::string_view(" \t\r\n").contains(c)) result += '\\';
        result += c;
    }
    return result;
}

// ffmpeg decodes a parameter twice.
std::string escaped_path(std::filesystem::path const& path) {
    // The inner pass is for the filter's own options, the outer one for the graph. An apostrophe
    // becomes \' and then \\\', since the outer pass escapes both characters. A comma means
    // something to the graph alone and gets a single backslash.
    return escaped(escaped(path.native(), "\\':"), "\\':[],;");
}

// Demands on the kind of file, made only for ass and subtitles. The loaded video itself is fine
// for subtitles, which then draws one of its tracks, but not for ass.
std::expected<void, Refusal> check_rendered_file(std::string_view filter, std::string_view parameter,
                                                 std::filesystem::path const& path, bool is_video) {
    auto const extension = text::ascii_lower(path_parts::extension(path).value_or(""));
    if (filter == "ass" && (is_video || (extension != "ass" && extension != "ssa")))
        return refuse_parameter(parameter, "ass renders a .ass or .ssa file");
    if (filter != "subtitles" || is_video) return {}; // the video's own subtitle track
    if (extension != "srt" && extension != "vtt")
        return refuse_parameter(
            parameter, "subtitles renders a .srt or .vtt file, or the loaded video's own subtitle track");
    if (!safety::sniff_subtitle_file(path))
        return refuse_parameter(parameter,
                                "the file must be an existing SubRip (a number, then a timing line with "
                                "-->) or WebVTT (WEBVTT) file");
    return {};
}

// Takes a file value from its written form to the path that goes into the graph: protocol away,
// form checked, resolved within the allowed folder, then checked for what the filter renders.
std::expected<std::filesystem::path, Refusal> confine(std::string_view filter, std::string const& parameter,
                                                      std::string_view value,
                                                      std::filesystem::path const& video) {
    auto const name = TRY(input_name(video, value));
    if (!value_matches_kind(Form::InputFile, name))
        return refuse(NotAllowed{RefusedKind::Value, parameter, expected_value_text(Form::InputFile)});
    auto const extension = lowercase_extension(name);
    // Tested before the path is resolved, so that the hint towards the ass filter appears even if
    // the file cannot be found.
    if (filter == "subtitles" && (extension == "ass" || extension == "ssa"))
        return refuse_parameter(parameter,
                                "an .ass or .ssa file is rendered by the ass filter: write ass=<file>.ass");
    auto path = TRY(resolve_input(video, name, parameter));
    TRY(check_rendered_file(filter, parameter, path, path_parts::same(path, video)));
    // The value has passed as a name, but the resolved path also holds the folders above it, whose
    // bytes nobody wrote in the graph.
    if (!text::is_valid_utf8(path.native()))
        return refuse(NotAllowed{RefusedKind::Value, parameter, "the file's path must be readable text"});
    return path;
}

std::expected<KeyRule, Refusal> find_key(FilterRule const& rule, std::string_view key,
                                         std::string_view parameter) {
    // The rule's own rows come first, so a rule that lists "enable" itself decides what that key
    // may hold.
    auto const row = std::ranges::find(rule.keys, key, &KeyRule::name);
    if (row != rule.keys.end()) return *row;
    if (key == "enable") return KeyRule{key, KeyKind::Expression, ""}; // the timeline option of every filter
    std::vector<std::string_view> known;
    for (auto const& allowed : rule.keys)
        if (allowed.kind != KeyKind::Own) known.push_back(allowed.name);
    known.push_back("enable");
    return refuse_parameter(parameter,
                            fmt::format("the keys of {} are: {}", rule.name, fmt::join(known, ", ")));
}

// Both try their first argument some thousand times, so that one within another has no end that anybody sees.
bool repeats_within_repeated(std::string_view expression) {
    std::vector<bool> open; // for each parenthesis: whether what stands in it is repeated
    for (std::size_t at = 0; at < expression.size(); ++at) {
        auto const before = expression.substr(0, at);
        if (expression[at] == '(') {
            bool const repeats = before.ends_with("root") || before.ends_with("taylor");
            // Counts all the open levels, not just the innermost: in "root(sin(taylor(" the stack
            // is true, false when taylor opens, and that is a hit. "root(x,1)+taylor(x,1)" passes,
            // because the first level is closed by then. Names are matched by their ending, so a
            // longer name that ends in "root" counts as well.
            if (repeats && std::ranges::count(open, true) > 0) return true;
            open.push_back(repeats);
        } else if (expression[at] == ')' && !open.empty()) {
            // Reached only with something open; a stray ')' is passed over, since popping an empty
            // vector is undefined.
            open.pop_back();
        }
    }
    return false;
}

// ffmpeg ignores blanks in an expression. A text to draw holds one only behind "%{", where it also takes away what
// quotes a character.
bool may_loop_for_ever(std::string_view filter, std::string_view key, std::string expression) {
    // Works on its own copy, so the value that goes to ffmpeg keeps its blanks. Without this step
    // "while (1,1)" would not contain "while(".
    std::erase_if(expression, [](char c) { return std::string_view(" \t\n\v\f\r\\'").contains(c); });
    bool const is_text = filter == "drawtext" && key == "text";
    // For drawtext's text only what follows the first "%{" is evaluated. A text without it cannot
    // loop, even if it shows the word "while(".
    auto const start = is_text ? expression.find("%{") : 0;
    if (start == std::string::npos) return false;
    auto const evaluated = std::string_view(expression).substr(start);
    return evaluated.contains("while(") || repeats_within_repeated(evaluated);
}

// Silence before a sound may fill a disk. "2000", "2s" or "44100S", which counts samples.
bool is_short_delay(std::string_view value) {
    constexpr double longest = 24 * 3600, fewest_samples = 8000; // in a second
    double unit = 0.001;
    if (value.ends_with('s')) unit = 1;
    if (value.ends_with('S')) unit = 1 / fewest_samples;
    // The unit still equals 0.001 only when no suffix was found, so the comparison of doubles is
    // exact here.
    if (unit != 0.001) value.remove_suffix(1);
    auto const delay = numbers::parse<double>(value);
    // The product is in seconds: "2000" is 2, "90000s" exceeds the 86400 of a day, and "44100S"
    // counts as 44100 / 8000 = 5.5125. Dividing by a low sample rate makes the estimate longer
    // than the delay at any higher rate. Text that is no number fails.
    return delay && *delay >= 0 && *delay * unit <= longest;
}

// Checks the parameters one by one and returns them with their keys filled in. Edits are appended
// in written order, which with_edits relies on; after a refusal they are of no use.
std::expected<ReadFilter, Refusal> check_parameters(FilterRule const& rule, FilterNode const& node,
                                                    std::filesystem::path const& video,
                                                    std::vector<Edit>& edits) {
    ReadFilter filter{node.name, {}};
    Keys keys(rule);
    for (auto const& parameter : node.params) {
        auto const key = keys.next(parameter);
        if (!key)
            return refuse_parameter(rule.name,
                                    fmt::format("{} takes at most {} value(s) without a name, before any "
                                                "key=value: name the parameters",
                                                rule.name, rule.positional_keys.size()));
        auto const name = shown_name(fmt::format("{}.{}", rule.name, *key));
        auto const found = TRY(find_key(rule, *key, name));
        auto value = parameter.value;
        // Comes on top of the check by kind below, which knows nothing of how long a delay is.
        if (rule.name == "adelay" && *key == "delays" && !is_short_delay(value))
            return refuse_parameter(name, "expected milliseconds such as 2000, at most a day");
        switch (found.kind) {
        case KeyKind::Expression:
            if (may_loop_for_ever(rule.name, *key, value))
                return refuse_parameter(name, "an expression with while(), or with root() or taylor() in one "
                                              "another, may never end: write it without");
            break;
        case KeyKind::Word:
            if (!value_matches_kind(Form::Word, value))
                return refuse_parameter(name, "expected a number or one named constant, one word");
            break;
        case KeyKind::Own:
            if (value != found.detail)
                return refuse_parameter(name, fmt::format("expected {}", found.detail));
            break;
        case KeyKind::Refused:
            return refuse_parameter(name, std::string(found.detail));
        case KeyKind::ConfinedFile: {
            auto const path = TRY(confine(rule.name, name, value, video));
            // Replaces the whole parameter, key included, so the key is written out even where the
            // value stood without one.
            edits.push_back({parameter.start, parameter.end, *key + "=" + escaped_path(path)});
            // The record keeps the plain path, not the escaped one: read_again yields decoded
            // values, and the two must be equal.
            value = path.native();
            break;
        }
        }
        filter.parameters.emplace_back(key, std::move(value));
    }
    return filter;
}

// For rules that judge their arguments as one text. The parsed parameters are joined again with
// ':' for that, so a key "a" with the value "b" appears as "a=b". No edits are made, so such a
// filter stays in the graph as it was written.
std::expected<ReadFilter, Refusal> check_whole_arguments(FilterRule const& rule, FilterNode const& node) {
    std::vector<std::string> arguments;
    for (auto const& parameter : node.params)
        arguments.push_back(parameter.key ? *parameter.key + "=" + parameter.value : parameter.value);
    if (rule.custom_check(fmt::format("{}", fmt::join(arguments, ":")))) return as_written(node);
    return refuse_parameter(
        rule.name, "expected a channel layout (mono, stereo, 2.1, 3.0, 4.0, 5.0, 5.1, 7.1) then cN=terms "
                   "joined by + or -, each term a number, cM or a number * cM, channels separated by '|'");
}

// Picks the refusal by order: a quoted name, a name that is not allowed, a filter that the
// installed ffmpeg lacks, a hidden colon, and only then the arguments. The rule is needed from the
// second step on.
std::expected<ReadFilter, Refusal> check_filter(FilterNode const& node, std::filesystem::path const& video,
                                                std::vector<catalog::Entry> const& carried,
                                                std::vector<Edit>& edits) {
    if (node.name != node.raw_name) return refuse(QuotedFilterName{shown_name(node.raw_name)});
    auto const* const rule = allow::filters::find(node.name);
    if (rule == nullptr) {
        // The 5 of "-vf hue=s=0:enable='between(t,5,6)'", whose quotes were the command line's.
        bool const is_rest = !node.name.empty() && !text::is_ascii_letter(node.name.front());
        return refuse(NotAllowed{RefusedKind::Filter, shown_name(node.name),
                                 is_rest ? "put a value that holds commas in single quotes, and all the "
                                           "filters together in double ones"
                                         : name_hint(allow::filters::names(), node.name)});
    }
    if (!catalog::holds(carried, rule->name))
        return refuse(NotCarried{RefusedKind::Filter, std::string(rule->name), {}});
    if (node.hides_colon) return refuse(HiddenSeparator{std::string(rule->name)});
    if (rule->custom_check != nullptr) return check_whole_arguments(*rule, node);
    return check_parameters(*rule, node, video, edits);
}

std::string with_edits(std::string_view graph, std::vector<Edit> const& edits) {
    std::string edited(graph);
    // From the last edit to the first, because a replacement of another length shifts everything
    // behind it. If bytes 5 to 10 grew to 20 bytes first, an edit at 30 would hit the wrong place.
    // The edits must be in ascending order and must not overlap.
    for (auto edit = edits.rbegin(); edit != edits.rend(); ++edit)
        edited.replace(edit->start, edit->end - edit->start, edit->text);
    return edited;
}

std::expected<std::string, Refusal> check_as_written(std::string_view graph,
                                                     std::filesystem::path const& video,
                                                     std::vector<catalog::Entry> const& carried_filters) {
    std::vector<ReadFilter> filters;
    std::vector<Edit> edits;
    for (auto const& node : graph::parse_filtergraph(graph)) {
        // All the filters add to the same list of edits, as their offsets refer to the one graph.
        auto filter = TRY(check_filter(node, video, carried_filters, edits));
        filters.push_back(std::move(filter));
    }
    auto edited = with_edits(graph, edits);

    // A path is only as safe as its escaping: the text that ffmpeg gets must say what was checked.
    auto const again = graph::parse_filtergraph(edited);
    // Also false when the edited text splits into more or fewer filters than were checked, for
    // instance because a character of a path ended one early.
    bool const same =
        std::ranges::equal(again, filters, [](FilterNode const& node, ReadFilter const& filter) {
            return read_again(node) == filter;
        });
    if (!same) return refuse(HiddenSeparator{"the filtergraph"});
    return edited;
}

// Models write a file's name as people do, subtitles='L'été.srt', and few master the three backslashes that
// ffmpeg wants before the apostrophe. Where such a file stands beside the video, it is the one that is meant.
std::string with_name_escaped(std::string_view graph, std::filesystem::path const& video) {
    // Longer spellings come first: "subtitles=" is also found in "subtitles=filename=a.srt" and
    // would make "filename=a.srt" the name.
    for (std::string_view const parameter :
         {"subtitles=filename=", "subtitles=f=", "subtitles=", "ass=filename=", "ass=f=", "ass="}) {
        auto const found = graph.find(parameter);
        if (found == graph.npos) continue;
        auto const start = found + parameter.size();
        bool const quoted = graph.substr(start).starts_with('\'');
        for (std::string_view const extension : {".srt", ".vtt", ".ass", ".ssa"}) {
            // The name is taken to end at the first such extension behind the parameter, whatever
            // quotes, commas or colons lie between.
            auto const dot = graph.find(extension, start);
            if (dot == graph.npos) continue;
            auto const end = dot + extension.size();
            std::string name(graph.substr(start + quoted, end - start - quoted));
            // Takes away backslashes that were meant as escapes, so that a half-escaped name can
            // be compared with the one on disk.
            std::erase(name, '\\');
            std::error_code error;
            // Being there only selects the reading. The new graph still goes through
            // check_as_written, which resolves and checks the file like any other.
            if (!std::filesystem::exists(video.parent_path() / name, error)) continue;
            bool const closed = quoted && graph.substr(end).starts_with('\'');
            // Drops the surrounding quotes, which the escaping replaces:
            // subtitles='L'été.srt',scale=2 becomes subtitles=L\\\'été.srt,scale=2. Only one name
            // is mended in a call.
            return fmt::format("{}{}{}", graph.substr(0, start), escaped_path(name),
                               graph.substr(end + closed));
        }
    }
    return std::string(graph);
}

} // namespace

std::expected<std::string, Refusal> check_filter_graph(std::string_view graph,
                                                       std::filesystem::path const& video,
                                                       std::vector<catalog::Entry> const& carried_filters) {
    // A graph that passes as written is never reinterpreted; the escaped reading is tried only
    // after a refusal.
    auto checked = check_as_written(graph, video, carried_filters);
    if (checked) return checked;
    auto meant = check_as_written(with_name_escaped(graph, video), video, carried_filters);
    // If both readings fail, the refusal is the one for the text that was really written, not for
    // the mended one.
    return meant ? meant : checked;
}

// Hands each file value to rename in its decoded form and escapes the result anew. Unknown filters
// and keys are passed over, not refused.
std::string with_files_renamed(std::string_view graph, std::function<void(std::string&)> const& rename) {
    std::vector<Edit> edits;
    for (auto const& node : graph::parse_filtergraph(graph)) {
        auto const* const rule = allow::filters::find(node.name);
        if (rule == nullptr) continue;
        Keys keys(*rule);
        for (auto const& parameter : node.params) {
            // A value that gets no key becomes an empty one, which is then looked up like any
            // other.
            auto const key = keys.next(parameter).value_or("");
            auto const row = std::ranges::find(rule->keys, key, &KeyRule::name);
            if (row == rule->keys.end() || row->kind != KeyKind::ConfinedFile) continue;
            auto name = parameter.value;
            rename(name);
            // Without a new name there is no edit, so those bytes of the graph stay exactly as
            // they were.
            if (name != parameter.value)
                edits.push_back({parameter.start, parameter.end, key + "=" + escaped_path(name)});
        }
    }
    return with_edits(graph, edits);
}

} // namespace aiselkwin_core::ffmpeg::gate
