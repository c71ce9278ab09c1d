/*
 * Settles how pictures and sound enter the command's filters. name_inputs() prepares the graph,
 * and open_for_each_turn() gives a film that is joined to itself an input for each time. Later the
 * clean_ functions put mending filters in front of the others, for the film through
 * Command::add_first, which asks for them turn by turn. clean_picture() has to run before
 * clean_sound(), which learns from `standing` whether the picture stands and the sound needs an
 * end.
 */
#include "core/base/path_parts.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/ffmpeg/rewiring.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>
#include <fmt/ranges.h>
#include <map>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace reading = ffmpeg::reading;
using ffmpeg::flow::Kind;
using media::timecode::format_hms_millis;

// The film without what the command sees to itself, or can do with.
Film left_to_mend(Film film, Command const& command) {
    // Works on a copy: a fact taken out here is one that picture_filters no longer gets to see.
    if (command.uses({"yadif", "bwdif"})) film.interlaced = false;
    if (command.times_pictures()) film.uneven_rate.reset();
    // Where each pixel keeps a colour of its own, a side may be odd.
    std::string const pixels(
        reading::last_value(command.options, "-pix_fmt").value_or(film.pixel_format.value_or("")));
    // The resolution stays only where odd sides would matter. With libx264 a film in yuv420p keeps
    // it and one in yuv444p loses it, unless a "format" filter may change the pixels on the way.
    if (!command.refuses_odd_sides() || (pixels.contains("444") && !command.uses({"format"})))
        film.resolution.reset();
    return film;
}

// "setpts=N/FRAME_RATE/TB": a film of 24 pictures a second may have places for 30, and would run ahead of its sound.
bool counts_pictures(Command const& command) {
    return std::ranges::any_of(command.filters(), [](auto const& filter) {
        // A capital N is enough to tell: "PTS-STARTPTS" has none.
        return filter.name == "setpts" && ffmpeg::graph::value_of(filter, "expr", {}, 0).contains('N');
    });
}

// Where filters have to end picture and sound themselves. ffmpeg reads on behind a picture that stands. And played
// backwards, both begin where they ended, while cameras end the one some tenths of a second before the other.
std::optional<Duration> end_in_filters(Command const& command, Turn const& turn, Film const& film,
                                       bool stands) {
    bool const turns_both = command.uses({"reverse"}) && command.uses({"areverse"});
    // A standing picture needs an end only where reading is limited. Times that are unknown, as
    // those of a looped input, give none.
    if (!turn.read || (!turns_both && !(stands && turn.read->length))) return std::nullopt;
    return turn.read->within(length_of(film));
}

} // namespace

void name_inputs(Command& command, Film const& film) {
    // Of several graphs each takes what those before it have left.
    if (std::ranges::count_if(command.options, reading::holds_complex_graph) > 1) return;
    // The film comes first in this list, so a place in it is also ffmpeg's number of the input.
    auto const inputs = command.known_inputs(film);
    for (auto& option : command.options)
        if (reading::holds_complex_graph(option))
            option.value = ffmpeg::rewiring::with_inputs_named(*option.value, inputs);
}

void clean_picture(Command& command, Film const& film) {
    auto const left = left_to_mend(film, command);
    bool const may_stand = ffmpeg::has_standing_pictures(left);
    // Where the output seeks, the film's own clock goes on from there.
    bool const drops = reading::last_time(command.options, "-ss").has_value();
    // Any one of the three reasons is enough, but not against a command that seeks in its output
    // or times pictures by itself.
    bool const from_beginning = !drops && !command.times_pictures() &&
                                (may_stand || counts_pictures(command) || ffmpeg::may_begin_late(film));
    // Made for each turn, as another opening of the film may be read for another length.
    auto const filters_for = [&](Turn const& turn) {
        ffmpeg::Entrance const entrance{.from_beginning = from_beginning,
                                        .end = end_in_filters(command, turn, film, may_stand)};
        return fmt::to_string(fmt::join(ffmpeg::picture_filters(left, entrance), ","));
    };
    // Only where the picture enters and isn't copied. A lead that is already known is kept; zero
    // just marks that pictures stand.
    if (command.add_first(Kind::Picture, filters_for) && may_stand)
        command.standing = command.standing.value_or(Duration());
}

void square_added_films(Command& command, Film const& film) {
    if (film.sample_aspect == 1) return;
    auto const inputs = command.known_inputs(film);
    for (std::uint32_t number = 1; number < inputs.size(); ++number) {
        // Picture and sound together make a film; a logo or a song has one kind. Further openings
        // of the loaded film are left out, as clean_picture has already been through them.
        bool const is_film = inputs[number].kinds.size() == 2;
        if (!is_film || std::ranges::count(command.turns, number, &Turn::input) > 0) continue;
        for (auto& option : command.options)
            if (reading::holds_complex_graph(option))
                option.value =
                    ffmpeg::rewiring::with_first(*option.value, Kind::Picture, ffmpeg::squaring, number);
    }
}

void clean_sound(Command& command, Film const& film) {
    if (film.audio_tracks.empty()) return;
    auto const& track = film.audio_tracks.front();
    // Among them those of an AVI, which stores no times.
    bool const counts = path_parts::lower_extension(command.output) == "avi" ||
                        command.uses({"loudnorm", "atempo", "adelay", "areverse", "asetpts", "amix", "amerge",
                                      "concat", "acrossfade"});
    bool const is_whole = track.unbroken && track.delay.is_zero() && !command.standing;
    command.add_first(Kind::Sound, [&](Turn const& turn) {
        auto const end = end_in_filters(command, turn, film, command.standing.has_value());
        std::vector<std::string> filters;
        if (end || (counts && !is_whole)) filters.emplace_back(ffmpeg::filling_pauses);
        // Fills up what is too short and cuts what is too long: an end of 12.5 seconds gives
        // "apad=whole_dur=12.5,atrim=end=12.5". It stands behind the filling of pauses, since apad
        // counts samples.
        if (end) filters.push_back(fmt::format("apad=whole_dur={0},atrim=end={0}", end->seconds()));
        // It has to know the channels of what it gets, and filters leave them open.
        if (!filters.empty() && command.uses({"amerge"}))
            filters.emplace_back("aformat=channel_layouts=stereo");
        return fmt::to_string(fmt::join(filters, ","));
    });
}

void clean_added_sound(Command& command, Film const&) {
    std::uint32_t number = 1;
    // Holds from "-itsoffset" to the next "-i" and no further: in "-itsoffset 2 -i a.mp3 -i b.mp3"
    // only input 1 is late.
    bool is_late = false;
    for (auto const& argument : command.inputs) {
        is_late |= argument == "-itsoffset";
        if (argument != "-i") continue;
        for (auto& option : command.options)
            if (is_late && reading::holds_complex_graph(option))
                option.value =
                    ffmpeg::rewiring::with_first(*option.value, Kind::Sound, ffmpeg::filling_pauses, number);
        is_late = false;
        ++number;
    }
}

void keep_form_of_sound(Command& command, Film const& film) {
    // An unknown number of channels compares as less than two, so below this line there is one to
    // read.
    if (film.audio_tracks.empty() || film.audio_tracks.front().channels < 2) return;
    auto const& track = film.audio_tracks.front();
    auto const rate = track.sample_rate ? fmt::format("sample_rates={}:", *track.sample_rate) : "";
    // Six channels at 48000 give "aformat=sample_rates=48000:channel_layouts=6c"; without a known
    // rate that part is left out.
    auto const form = fmt::format("aformat={}channel_layouts={}c", rate, *track.channels);
    for (auto& option : command.options)
        if (reading::holds_complex_graph(option))
            option.value = ffmpeg::rewiring::with_form_of_mixes(*option.value, form);
}

// When concat takes one input several times, ffmpeg has to hold the pictures for the later turns
// while the first one runs. With an input for each turn it reads them when they are due.
void open_for_each_turn(Command& command, Film const& film) {
    auto const inputs = command.known_inputs(film);
    auto const length = inputs.front().length;
    auto const is_seen = [](ffmpeg::flow::Stream const& stream) {
        return stream.kind == Kind::Picture && stream.from == "0";
    };
    auto const is_whole = [&](ffmpeg::flow::Stream const& stream) {
        return is_seen(stream) && stream.begin == 0 && stream.end == length;
    };
    auto const has_turns = [&](ffmpeg::flow::Step const& step) {
        // A film of 60 seconds is opened for up to 60 turns; beyond that the graph stays as it is.
        auto const turns = std::ranges::count_if(step.gets, is_seen);
        // Each opening takes as much memory as a second of the film.
        bool const is_worth_it = static_cast<double>(turns) <= length.value_or(ffmpeg::flow::never);
        return step.filter.name == "concat" && turns > 1 && is_worth_it &&
               std::ranges::any_of(step.gets, is_whole);
    };
    for (auto& option : command.options) {
        if (!reading::holds_complex_graph(option) ||
            std::ranges::none_of(ffmpeg::flow::follow(*option.value, inputs).steps, has_turns))
            continue;
        constexpr std::string_view own = "[0:";
        auto& text = *option.value;
        // Counted before any are added, so that new numbers follow on: with a logo as input 1, the
        // second "[0:v]" becomes "[2:v]" and the third "[3:v]".
        auto const opened = std::ranges::count(command.inputs, "-i");
        std::map<std::string, std::ptrdiff_t> turns; // by their labels
        for (auto at = text.find(own); at != text.npos; at = text.find(own, at + 1)) {
            auto const turn = turns[text.substr(at, text.find(']', at) - at)]++;
            if (turn == 0) continue;
            text.replace(at, own.size(), fmt::format("[{}:", opened + turn));
            // Picture and sound of one turn share an opening. In "[0:v][0:a][0:v][0:a]" the second
            // "[0:v]" adds input 1, and the second "[0:a]" finds it there.
            if (std::ranges::count(command.inputs, "-i") == opened + turn) continue;
            // Each opening is read from the same start and for the same length as the film itself,
            // or its turn would show another part.
            if (!command.read.start.is_zero())
                command.inputs.insert(command.inputs.end(), {"-ss", format_hms_millis(command.read.start)});
            if (command.read.length)
                command.inputs.insert(command.inputs.end(), {"-t", format_hms_millis(*command.read.length)});
            command.inputs.insert(command.inputs.end(), {"-i", film.path.filename().native()});
            command.turns.push_back({static_cast<std::uint32_t>(opened + turn), command.read});
        }
        // Makes write() name the film in front; without that, the first opening added here could
        // be taken for the film itself, and the numbers would no longer fit.
        command.names_film = true;
    }
}

} // namespace aiselkwin_core::jobs::fitting
