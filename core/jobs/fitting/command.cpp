/*
 * Turns the text of a command into a Command that rules can look at and change, and back into
 * text. take_apart() divides the arguments behind the last input, takes the film itself out of the
 * inputs and lists its further openings as turns. The wanted part then lives in two places, `read`
 * and the output's own time options; stretch() puts them together, and seek_in_film() and
 * seek_in_output() move the start between them. write() returns what `read` holds to the
 * proposal's fields, not to the text.
 */
#include "core/jobs/fitting/command.h"

#include "core/base/extensions.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/gate/file_names.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/rewiring.h"
#include "core/ffmpeg/run/arguments.h"

#include <algorithm>
#include <fmt/format.h>
#include <utility>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace gate = ffmpeg::gate;
namespace reading = ffmpeg::reading;
using ffmpeg::flow::Input;
using ffmpeg::flow::Kind;
using ffmpeg::flow::Length;
using ffmpeg::graph::FilterNode;
using media::timecode::format_hms_millis;

using Arguments = std::span<std::string const>;

// Behind the last "-i" and its file everything is the output's.
std::size_t count_of_inputs(Arguments arguments) {
    // Searched from the back: in "-i a.mp4 -i logo.png -an" the last "-i" is at 2, so four
    // arguments belong to the inputs. The limit is for an "-i" that ends the text without a file.
    for (auto at = arguments.size(); at-- > 0;)
        if (arguments[at] == "-i") return std::min(at + 2, arguments.size());
    return 0;
}

// The film may be named as the first input, with the part that is wanted of it or without.
struct NamedFilm {
    // How many arguments at the front name the film, its times included; zero where it isn't
    // named.
    std::size_t arguments = 0;
    reading::Stretch part{};
};
NamedFilm named_film(Arguments inputs, std::filesystem::path const& film) {
    constexpr std::string_view times[] = {"-ss", "-t", "-to"};
    std::size_t at = 0;
    // Steps over pairs of times as long as an "-i" and a file can still follow. "-ss 10 -t 5 -i
    // film.mp4" has six arguments: two pairs are passed, and the "-i" is found at 4. Any other
    // option in front ends the search, and the input then counts as a further one.
    while (at + 3 < inputs.size() && std::ranges::count(times, inputs[at]) > 0 &&
           reading::read_time(inputs[at + 1]))
        at += 2;
    if (inputs.size() < at + 2 || inputs[at] != "-i" || !gate::names_loaded_video(film, inputs[at + 1]))
        return {};
    auto const options = gate::pair_output_options(inputs.first(at));
    auto const start = reading::last_time(options, "-ss");
    auto const part = reading::stretch(options);
    // A start before the film or a length of zero cannot be kept in `read`, so such an input stays
    // among the further ones with its options. No length at all is something else than zero and
    // passes.
    return (start && start->negative) || part.length == Duration() ? NamedFilm() : NamedFilm{at + 2, part};
}

// Numbers go as ffmpeg counts inputs, with 0 for the film itself, so the first further one is 1.
// `begin` is where the options of the next input start: in "-i logo.png -ss 5 -i film.mp4" the
// logo is 1, and the film comes back as 2, read from second 5.
std::vector<Turn> turns_in(Arguments further_inputs, std::filesystem::path const& film) {
    std::vector<Turn> turns;
    std::uint32_t number = 0;
    for (std::size_t at = 0, begin = 0; at + 1 < further_inputs.size(); ++at) {
        if (further_inputs[at] != "-i") continue;
        auto const options = further_inputs.subspan(begin, at - begin);
        begin = at + 2;
        ++number;
        if (!gate::names_loaded_video(film, further_inputs[at + 1])) continue;
        bool const has_other_times =
            std::ranges::count(options, "-stream_loop") + std::ranges::count(options, "-itsoffset") > 0;
        auto const read = reading::stretch(gate::pair_output_options(options));
        turns.push_back({number, has_other_times ? std::nullopt : std::optional(read)});
    }
    return turns;
}

} // namespace

std::vector<std::string> Command::output_arguments() const {
    std::vector<std::string> arguments;
    for (auto const& [name, value] : options) {
        arguments.push_back(name);
        if (value) arguments.push_back(*value);
    }
    return arguments;
}

// A duration of zero means that nobody knows it, not that the film is empty.
std::optional<Duration> length_of(ffmpeg::probe::MediaInfo const& film) {
    return film.duration.is_zero() ? std::nullopt : std::optional(film.duration);
}

reading::Stretch Command::stretch() const {
    return read.part(reading::stretch(options));
}

std::vector<Input> Command::known_inputs(ffmpeg::probe::MediaInfo const& film) const {
    Input own{ffmpeg::flow::length_of(read.within(length_of(film)))};
    // Where neither picture nor sound is known, as in a film not looked into yet, no kind is taken
    // away.
    bool const is_seen = film.video_codec || film.has_cover, is_heard = !film.audio_tracks.empty();
    if (is_seen && !is_heard) own.kinds.erase(Kind::Sound);
    if (is_heard && !is_seen) own.kinds.erase(Kind::Picture);
    std::vector known{std::move(own)};
    for (std::size_t at = 0; at + 1 < inputs.size(); ++at) {
        if (inputs[at] != "-i") continue;
        auto const& source = inputs[at + 1];
        // An input has no options if its "-i" comes first or directly behind the file of another.
        // In "-i a.png -loop 1 -i b.png" the second "-i" is at 4 with "-loop" at 2, so only a.png
        // counts as a still of length zero; how long b.png runs is left open.
        bool const has_options = at == 1 || (at > 1 && inputs[at - 2] != "-i"); // "-loop", "-framerate"
        bool const is_still = gate::is_image_extension(source) && !has_options;
        known.push_back({is_still ? Length(0) : std::nullopt, ffmpeg::flow::kinds_in(source)});
    }
    return known;
}

bool Command::adds_any(std::initializer_list<media::MediaKind> kinds) const {
    for (std::size_t at = 1; at < inputs.size(); ++at)
        if (inputs[at - 1] == "-i" &&
            std::ranges::count(kinds, media::extensions::kind_of_extension(inputs[at])) > 0)
            return true;
    return false;
}

bool Command::adds_subtitles_alone() const {
    // Exactly two arguments, so subtitles with options of their own don't count, such as the "-ss"
    // that seek_in_film puts in front of them.
    return inputs.size() == 2 && adds_any({media::MediaKind::Subtitle});
}

bool Command::makes_film() const {
    return media::extensions::kind_of_extension(output) == media::MediaKind::Video;
}

bool Command::copies_picture() const {
    return makes_film() && reading::used_streams(options).video == reading::Use::Copied;
}

bool Command::times_pictures() const {
    return std::ranges::any_of(options, [](auto const& option) {
        // By its beginning, as the option may name a stream: "-fps_mode:v".
        return option.name == "-vsync" || option.name.starts_with("-fps_mode");
    });
}

std::string Command::video_encoder() const {
    return reading::used_video_encoder(output_arguments(), output);
}

bool Command::refuses_odd_sides() const {
    // Both encoders store colour at half the width and height in the usual pixel formats, which
    // needs even sides. left_to_mend makes the exception for 4:4:4.
    auto const encoder = video_encoder();
    return encoder == "libx264" || encoder == "libx265";
}

// Parsed anew at each call from the options as they are then; changing the result changes nothing
// in the command.
std::vector<FilterNode> Command::filters() const {
    std::vector<FilterNode> all;
    for (auto const& option : options)
        if (reading::holds_graph(option))
            std::ranges::move(ffmpeg::graph::parse_filtergraph(*option.value), std::back_inserter(all));
    return all;
}

bool Command::uses(std::initializer_list<std::string_view> names) const {
    return std::ranges::any_of(
        filters(), [&](auto const& filter) { return std::ranges::count(names, filter.name) > 0; });
}

// Names must match in full, and repeated options all go: "-c" leaves "-c:v" alone.
void Command::remove(std::initializer_list<std::string_view> names) {
    std::erase_if(options, [&](auto const& option) { return std::ranges::count(names, option.name) > 0; });
}

// Uses the size of the time without its sign, so a negative start has to be turned away before the
// call, as begin_at_key_frame does.
void Command::seek_in_film() {
    auto const sought = reading::last_time(options, "-ss").value_or(reading::Time{});
    if (reading::last_time(options, "-t")) remove({"-to"}); // ffmpeg overlooks it
    remove({"-ss"});
    for (auto& [name, value] : options)
        if (auto const end = name == "-to" && value ? reading::read_time(*value) : std::nullopt) {
            // "-to" is a point on a clock that now starts anew, so it becomes a length: "-ss 10
            // -to 25" reads from 10 and leaves "-t" with 15 seconds.
            name = "-t";
            value = format_hms_millis(end->size - sought.size);
        }
    // Added, not set: the output's start counts from where reading already begins.
    read.start += sought.size;
    // Subtitles go by the film's clock.
    if (!sought.size.is_zero() && adds_subtitles_alone())
        inputs.insert(inputs.begin(), {"-ss", format_hms_millis(sought.size)});
}

void Command::seek_in_output() {
    if (read.start.is_zero()) return;
    // Taken before anything is removed, as it needs both starts.
    auto const from = stretch().start;
    remove({"-ss"});
    options.insert(options.begin(), {"-ss", format_hms_millis(from)});
    read.start = {};
}

void Command::add_own_filters(Kind kind, std::string_view filters) {
    auto const streams = reading::made_streams(options);
    auto const count = [&](bool of_graph) {
        return std::ranges::count_if(streams, [&](ffmpeg::flow::Stream const& stream) {
            return stream.kind == kind && stream.made_in.has_value() == of_graph;
        });
    };
    if (count(false) == 0 || count(true) > 0) return;
    std::string name = kind == Kind::Sound ? "-af" : "-vf";
    // "-map 0 -c copy -c:v:0 libx264": what is copied beside it, as a cover, takes no filters.
    std::string_view const codec = kind == Kind::Sound ? "-c:a:" : "-c:v:";
    // The codec's stream is carried over to the filter: "-c:v:0" loses its first two characters
    // and gives "-filter:v:0".
    for (auto const& option : options)
        if (option.name.starts_with(codec) && option.value != "copy" &&
            reading::last_value(options, "-c") == "copy")
            name = "-filter" + option.name.substr(2);
    options.push_back({std::move(name), std::string(filters)});
}

// `encodes` says that a filter option of its own still has to be found or made; `enters` is the
// answer to the caller. They part once such an option is found, since its filters then have their
// place but the stream still enters.
bool Command::add_first(Kind kind, FiltersFor const& filters_for) {
    auto const used = reading::used_streams(options);
    auto const made = media::extensions::kind_of_extension(output);
    bool encodes = kind == Kind::Sound
                       ? used.audio == reading::Use::Encoded && made != media::MediaKind::Image
                       : used.video == reading::Use::Encoded && made != media::MediaKind::Audio;
    bool enters = encodes;
    // The film itself stands in front, which the call of all.front() below relies on.
    std::vector<Turn> all{{0, read}};
    all.insert(all.end(), turns.begin(), turns.end());
    for (auto& option : options) {
        bool const is_own = reading::holds_filters_of(kind, option);
        if (!(is_own && encodes) && !reading::holds_complex_graph(option)) continue;
        if (is_own) encodes = false; // the filters have their place
        for (auto const& turn : all) {
            auto const filters = filters_for(turn);
            if (filters.empty()) continue;
            option.value = ffmpeg::rewiring::with_first(*option.value, kind, filters, turn.input);
            // A graph that doesn't read this input comes back without the filters, so their text
            // tells whether the stream enters there.
            enters |= option.value->contains(filters);
        }
    }
    if (auto const filters = filters_for(all.front()); encodes && !filters.empty())
        add_own_filters(kind, filters);
    return enters;
}

std::optional<Command> take_apart(ProposedCommand const& proposed, std::filesystem::path const& film) {
    auto split = ffmpeg::run::split_arguments(proposed.action.arguments);
    if (!split) return std::nullopt;
    auto const arguments = ffmpeg::run::strip_placeholders(*std::move(split)).arguments;
    auto const inputs = Arguments(arguments).first(count_of_inputs(arguments));
    auto options = gate::pair_output_options(Arguments(arguments).subspan(inputs.size()));
    auto const named = named_film(inputs, film);
    // Who reads one input more than are named there has counted the film by itself: it is opened once more.
    bool const is_further =
        reading::reads_input(options, static_cast<std::uint32_t>(std::ranges::count(inputs, "-i")));
    auto const [own, part] = is_further ? NamedFilm() : named;
    Command command{.read = {proposed.start + part.start, proposed.part},
                    .turns = turns_in(inputs.subspan(own), film),
                    .standing = proposed.standing,
                    .inputs = {inputs.begin() + static_cast<std::ptrdiff_t>(own), inputs.end()},
                    .options = std::move(options),
                    .output = proposed.output,
                    .names_film = named.arguments > 0};
    // From the film's beginning the length can limit reading itself. With a start it becomes the
    // output's: "-ss 10 -t 5 -i film.mp4" is read from 10, and "-t" with 5 seconds goes in front
    // of the output's options.
    if (part.length && part.start.is_zero())
        command.read.length = part.length;
    else if (part.length)
        command.options.insert(command.options.begin(), {"-t", format_hms_millis(*part.length)});
    return command;
}

void write(Command const& command, std::filesystem::path const& film, ProposedCommand& proposed) {
    auto arguments = command.inputs;
    // One that reads the film once more would be taken for the film itself, whose name may be left out. Where the model
    // has left it out, the gate tells which of the two is meant, and refuses "-t 5 -i film.mp4".
    auto const first = std::ranges::find(arguments, "-i");
    // Inputs of "-ss 5 -i film.mp4" become "-i film.mp4 -ss 5 -i film.mp4", so that the second
    // keeps its number 1.
    if (command.names_film && arguments.end() - first >= 2 && gate::names_loaded_video(film, first[1]))
        arguments.insert(arguments.begin(), {"-i", std::string(first[1])});
    std::ranges::move(command.output_arguments(), std::back_inserter(arguments));
    auto text = ffmpeg::run::join_arguments(arguments);
    // Nothing of the proposal has been touched so far, so text and times still belong together.
    if (!text) return;
    proposed.action.arguments = *std::move(text);
    proposed.start = command.read.start;
    proposed.part = command.read.length;
    proposed.standing = command.standing;
    proposed.drops_early_subtitles = command.drops_early_subtitles;
}

} // namespace aiselkwin_core::jobs::fitting
