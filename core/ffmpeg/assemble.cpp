/*
 * Builds the ffmpeg arguments that join films one after another, with or without cross-fades, or
 * lay one film over another. build_command checks the request, then lets InputList number the
 * inputs while Graph gathers the filter chains that refer to those numbers. Input 0 is the loaded
 * video, and each "-i" or silent source added to the text takes the next number, so both must grow
 * together. The chains end in the labels [v] and [a], and has_video and has_audio tell output_text
 * which of them exist. The expected length of the result is reckoned along the way and returned
 * with the command.
 */
#include "core/ffmpeg/assemble.h"

#include "core/base/result.h"
#include "core/ffmpeg/assemble/text.h"
#include "core/ffmpeg/gate/value_kinds.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/ffmpeg/run/arguments.h"

#include <algorithm>
#include <cmath>
#include <fmt/ranges.h>
#include <utility>

namespace aiselkwin_core::ffmpeg::assemble {

namespace {

// Also quoted by the error text, so the message follows a change here.
constexpr std::size_t most_files = 10;

using Inputs = std::span<AssembleInput const>;

// Tries the name instead of searching it for bad characters: put in quotes and split as a command
// would be, it must come back as one identical argument. A name with a quote inside fails, and so
// does an empty one.
bool survives_splitting(std::string const& name) {
    auto const split = run::split_arguments('"' + name + '"');
    return !name.empty() && split && *split == std::vector{name};
}

// Stricter than the split alone, since the name must also pass as the value of an "-i".
bool can_be_named(AssembleInput const& input) {
    return survives_splitting(input.name) && gate::value_matches_kind(gate::Form::InputFile, input.name);
}

// The command's inputs behind the loaded video. A film that comes twice is read twice: else its second turn would wait in
// the memory until the first is over. Only the loaded video can do without a name that a command may hold.
class InputList {
public:
    std::size_t file(AssembleInput const& input) {
        // The exchange runs only for the loaded video and marks its first turn, which is input 0.
        // On a later turn it is opened again by name, or shares input 0 if it has no usable one.
        // Loaded, other, loaded gives 0, 1, 2. The loaded video twice in a row gives 0 and 1, with
        // two "-i" in the text, the first of them standing for input 0.
        if (input.is_loaded && (!std::exchange(takes_loaded_, true) || !can_be_named(input))) return 0;
        auto const named = fmt::format("-i \"{}\" ", input.name);
        // Where the loaded video's own "-i" comes first, it stands for the one that the program adds.
        if (input.is_loaded && text_.empty()) text_ = named;
        return add(named);
    }
    // Uses the rate and layout that sound_chain asks for, so the silence joins the other sounds
    // without a conversion of its own. The trailing space lets the next input follow directly.
    std::size_t silence(Duration length) {
        return add(fmt::format("-f lavfi -i anullsrc=channel_layout=stereo:sample_rate=48000:duration={} ",
                               seconds_text(length)));
    }
    [[nodiscard]] std::string const& text() const { return text_; }

private:
    std::size_t add(std::string_view input) {
        text_ += input;
        // Raised before it is returned, so the first added input is number 1. Each call must add
        // exactly one input, or the labels in the graph would point at the wrong files.
        return ++last_;
    }
    std::string text_;
    std::size_t last_ = 0;
    bool takes_loaded_ = false;
};

// What a graph is made of, and what comes out of it.
struct Graph {
    // One filter chain for each entry, without a separator; build_command joins them with ";".
    std::vector<std::string> parts;
    bool has_video = false;
    bool has_audio = false;
    Duration duration;

    // A format_string is checked against its arguments at compile time, so a wrong placeholder
    // does not build.
    template <class... Args> void add(fmt::format_string<Args...> text, Args&&... args) {
        parts.push_back(fmt::format(text, std::forward<Args>(args)...));
    }
};

// Reports the first problem, with positions counted from one. Names are checked for all inputs
// before any stream is looked at, so a bad name in the last file comes before a missing picture in
// the first.
std::expected<void, AssembleError> check_files(Inputs inputs, bool is_pip, bool needs_video) {
    for (std::size_t at = 0; at < inputs.size(); ++at)
        if (!inputs[at].is_loaded && !survives_splitting(inputs[at].name))
            return std::unexpected(UnusableName{at + 1});
    for (std::size_t at = 0; at < inputs.size(); ++at) {
        auto const& input = inputs[at];
        // A picture without width or height counts as none, since the sizes below are reckoned
        // from both.
        if (needs_video && (!input.has_video || input.width == 0 || input.height == 0))
            return std::unexpected(NoVideo{at + 1});
        if (!needs_video && !input.has_audio) return std::unexpected(NoAudio{at + 1});
        bool const is_inset = is_pip && at == 1; // it may end when it likes
        if (input.duration.is_zero() && !is_inset) return std::unexpected(UnknownDuration{at + 1});
    }
    return {};
}

// Upright or wide as most of the time is, and as large as the largest of those films.
Size size_of(Inputs inputs) {
    auto const is_upright = [](AssembleInput const& input) { return input.height > input.width; };
    // Compares time, not the number of files: one wide film of 30 s against two upright ones of 20
    // s each gives 30 to 40, and the output is upright.
    Duration upright, wide;
    for (auto const& input : inputs)
        (is_upright(input) ? upright : wide) += input.length();
    // Films of the losing shape count as 0 pixels and so can't be the largest. At equal times the
    // wide ones win, and a square film counts as wide.
    auto const pixels = [&](AssembleInput const& input) {
        return is_upright(input) == (upright > wide) ? std::uint64_t{input.width} * input.height : 0;
    };
    // Needs at least one input, which build_command has ensured. Among equally large films the
    // first is taken.
    auto const& largest = std::ranges::max(inputs, {}, pixels);
    // The usual 4:2:0 pixel formats halve both sides for colour, so an odd side could not be
    // encoded.
    return {even(largest.width), even(largest.height)};
}

// What begins later than the other waits for it: a picture as its first one, a sound as silence. By what the filters
// get: a recording's first packets may show nothing.
std::string picture_chain(AssembleInput const& input, Size box, std::string_view fps) {
    // The order matters: an interlaced picture has to be deinterlaced before it is scaled, or the
    // lines of its two fields would be blended. The optional filters bring their own comma, and
    // the fitting closes the chain.
    auto const fitted = fit_chain({input.width, input.height}, box, fps);
    return fmt::format("{}{}{}{}", input.interlaced ? fmt::format("{},", deinterlacing) : "",
                       input.is_hdr ? fmt::format("{},", hdr_to_sdr) : "",
                       input.has_audio ? fmt::format("fps={}:start_time=0,", fps) : "", fitted);
}

// Without a picture to wait for, it begins at once.
std::string sound_chain(AssembleInput const& input) {
    // Every sound leaves in one sample format, rate and layout, so that pieces from different
    // files can be joined, and its clock starts at zero.
    return fmt::format(
        "{},aformat=sample_fmts=fltp:sample_rates=48000:channel_layouts=stereo,asetpts=PTS-STARTPTS",
        input.has_video ? filling_pauses : "aresample=async=1");
}

// Labels the pieces "[v0]", "[a0]", "[v1]" and so on. With a transition each picture and each sound lasts exactly as
// long as was reckoned with: else the two would drift apart, and a picture that is over before the fade takes the next
// film's with it.
void add_pieces(Graph& graph, InputList& list, Inputs inputs, bool same_lengths) {
    // One size and one rate for all pieces, since neither concat nor xfade joins pictures that
    // differ in them. The rate is the highest among the films, so none loses frames.
    auto const box = size_of(inputs);
    auto const fps = fps_text(std::ranges::max(inputs, {}, &AssembleInput::frame_rate).frame_rate);
    for (std::size_t at = 0; at < inputs.size(); ++at) {
        auto const& input = inputs[at];
        // Fills up without end and then cuts, which corrects a stream in both directions: a short
        // picture repeats its last frame, a short sound gets silence, and a long one is trimmed.
        // Without a transition this is empty.
        auto const fitted = [&](std::string_view filters) {
            return same_lengths ? fmt::format("{}={}", filters, seconds_text(input.length())) : std::string();
        };
        auto const file = list.file(input);
        // The capital V passes over cover art, which ffmpeg also treats as a video stream.
        if (graph.has_video)
            graph.add("[{}:V:0]{}{}[v{}]", file, picture_chain(input, box, fps),
                      fitted(",tpad=stop=-1:stop_mode=clone,trim=end"), at);
        if (!graph.has_audio) continue;
        // A fade gathers sound before it passes any on. Pictures that are read with it would fill the memory. But only
        // together do the two keep their distance in a broadcast.
        bool const is_read_alone = same_lengths && !input.is_loaded && !input.may_begin_late;
        // A film without sound gets silence, so that each piece has both streams. For the others
        // this picks the input to read from: two ordinary films with sound and a fade take inputs
        // 1 and 2 for the first film's picture and sound, 3 and 4 for the second's.
        auto const sound = !input.has_audio ? list.silence(same_lengths ? input.length() : input.duration)
                           : is_read_alone  ? list.file(input)
                                            : file;
        graph.add("[{}:a:0]{}{}[a{}]", sound, sound_chain(input), fitted(",apad,atrim=end"), at);
    }
}

// concat expects its inputs piece by piece, picture before sound. Two films with both give
// "[v0][a0][v1][a1]concat=n=2:v=1:a=1[v][a]"; the :d prints each bool as the 0 or 1 that the
// filter wants.
void add_concatenation(Graph& graph, Inputs inputs) {
    std::string pieces;
    for (std::size_t at = 0; at < inputs.size(); ++at) {
        if (graph.has_video) pieces += fmt::format("[v{}]", at);
        if (graph.has_audio) pieces += fmt::format("[a{}]", at);
        graph.duration += inputs[at].duration;
    }
    graph.add("{}concat=n={}:v={:d}:a={:d}{}{}", pieces, inputs.size(), graph.has_video, graph.has_audio,
              graph.has_video ? "[v]" : "", graph.has_audio ? "[a]" : "");
}

// A fade leaves pixels of a kind that few players know.
void add_cross_fades(Graph& graph, Inputs inputs, Duration transition) {
    // Each fade overlaps two films, so it shortens the whole by its own length. Films of 10, 8 and
    // 6 s with a fade of 1 s last 22 s, not 24.
    auto const length = seconds_text(transition);
    auto const last = inputs.size() - 1;
    graph.duration = inputs[0].length();
    std::string video = "[v0]", audio = fmt::format("[a{}]", last);
    for (std::size_t at = 1; at <= last; ++at) {
        // Where the fade begins, measured in what has been joined so far. In the example above the
        // first begins at 9 s and leaves 17 s, the second at 16 s and leaves 22 s.
        auto const offset = graph.duration - transition;
        auto const next = at == last ? "[v]" : fmt::format("[vx{}]", at);
        graph.add("{}[v{}]xfade=transition=fade:duration={}:offset={}{}{}", video, at, length,
                  seconds_text(offset), at == last ? ",format=pix_fmts=yuv420p" : "", next);
        video = next;
        graph.duration = offset + inputs[at].length();
    }
    // From the end: else the last film's sound would be gathered for each of the fades before it.
    for (auto at = last; graph.has_audio && at-- > 0;) {
        // With three films this writes "[a1][a2]" into "[ax1]", then "[a0][ax1]" into "[a]".
        // acrossfade takes no offset but overlaps the end of one sound with the beginning of the
        // next, so it agrees with the picture only because add_pieces gave both exact lengths.
        auto const next = at == 0 ? "[a]" : fmt::format("[ax{}]", at);
        graph.add("[a{}]{}acrossfade=d={}:c1=tri:c2=tri{}", at, audio, length, next);
        audio = next;
    }
}

// A film and the number of its input.
struct Read {
    // A reference, so a Read must not outlive the inputs that it was made from.
    AssembleInput const& film;
    std::size_t number;
};

// Fits the second film into a box with a margin of two percent and lays it over the first, whose
// size and frame rate the output takes.
void add_inset(Graph& graph, Read const& read_background, Read const& read_inset, PipSettings const& pip) {
    auto const& background = read_background.film;
    auto const& inset = read_inset.film;
    Size const size{even(background.width), even(background.height)};
    auto const share = [](std::uint64_t side, double part) {
        return static_cast<std::uint64_t>(std::round(static_cast<double>(side) * part));
    };
    auto const margin_x = share(size.width, 0.02), margin_y = share(size.height, 0.02);
    // Kept between 10 and 50, so the inset neither vanishes nor covers more than half the width.
    // On a picture 1920 wide, 25 percent allows 480. The height is limited too, so that an upright
    // inset stays within both margins.
    auto const percent = std::clamp<int>(pip.size_percent, 10, 50);
    auto const box = inset_box({inset.width, inset.height}, even(share(size.width, percent / 100.0)),
                               std::max<std::uint64_t>(size.height - 2 * margin_y, 2));

    // Never goes below zero: unsigned numbers would wrap and push the inset far outside the
    // picture.
    auto const room = [](std::uint64_t whole, std::uint64_t taken) { return whole - std::min(whole, taken); };
    // On 1920x1080 the margins are 38 and 22. A box of 480x270 then lies at x = 1920 - 518 = 1402
    // on the right and y = 1080 - 292 = 788 at the bottom; centred it lies at 720, 405.
    auto const right = room(size.width, box.width + margin_x);
    auto const bottom = room(size.height, box.height + margin_y);
    auto const [x, y] = [&]() -> std::pair<std::uint64_t, std::uint64_t> {
        switch (pip.position) {
        case PipPosition::TopLeft:
            return {margin_x, margin_y};
        case PipPosition::TopRight:
            return {right, margin_y};
        case PipPosition::BottomLeft:
            return {margin_x, bottom};
        case PipPosition::BottomRight:
            return {right, bottom};
        case PipPosition::Center:
            break;
        }
        return {room(size.width, box.width) / 2, room(size.height, box.height) / 2};
    }();
    auto const fps = fps_text(background.frame_rate);
    graph.add("[{}:V:0]{}[base]", read_background.number, picture_chain(background, size, fps));
    graph.add("[{}:V:0]{}[inset]", read_inset.number, picture_chain(inset, box, fps));
    // overlay takes the background first. With eof_action=pass the background goes on uncovered
    // when the inset ends before it.
    graph.add("[base][inset]overlay=x={}:y={}:eof_action=pass[v]", x, y);
}

void add_inset_sound(Graph& graph, InputList& list, Read const& background, Read const& inset,
                     PipAudio audio) {
    auto const length = background.film.duration;
    // Ends the inset's sound with the background, so that a longer inset can't draw out the
    // output.
    auto const cut = fmt::format(",atrim=duration={}", seconds_text(length));
    // Adds an input when the sound is missing, so it is called only in the mix, where both sides
    // are needed.
    auto const sound_of = [&](Read const& read) {
        return read.film.has_audio ? read.number : list.silence(length);
    };
    switch (audio) {
    case PipAudio::Main:
        // has_audio and the [a] chain have to agree: a promised [a] that no chain makes would
        // leave the output without its stream.
        graph.has_audio = background.film.has_audio;
        if (graph.has_audio) graph.add("[{}:a:0]{}[a]", background.number, sound_chain(background.film));
        break;
    case PipAudio::Inset:
        graph.has_audio = inset.film.has_audio;
        if (graph.has_audio) graph.add("[{}:a:0]{}{}[a]", inset.number, sound_chain(inset.film), cut);
        break;
    case PipAudio::Mix:
        graph.has_audio = background.film.has_audio || inset.film.has_audio;
        if (!graph.has_audio) break;
        graph.add("[{}:a:0]{}[main]", sound_of(background), sound_chain(background.film));
        graph.add("[{}:a:0]{}{}[inset]", sound_of(inset), sound_chain(inset.film),
                  inset.film.has_audio ? cut : "");
        // The background comes first and so decides the length. normalize=0 keeps both sounds at
        // their own volume, where amix would otherwise turn each down.
        graph.add("[main][inset]amix=inputs=2:duration=first:normalize=0[a]");
        break;
    }
}

} // namespace

std::string text_of(AssembleError const& error) {
    return match(
        error, [](TooFew) { return std::string("joining videos needs at least two files"); },
        [](TooMany const& e) {
            return fmt::format("{} files: at most {} may be assembled in one output", e.count, most_files);
        },
        [](NoVideo const& e) {
            return fmt::format("input {} has no video stream: a video output needs one from every input",
                               e.position);
        },
        [](NoAudio const& e) {
            return fmt::format("input {} has no audio stream: an audio output needs one from every input",
                               e.position);
        },
        [](UnknownDuration const& e) {
            return fmt::format("input {} has no known duration: the assembly cannot be timed", e.position);
        },
        [](UnusableName const& e) {
            return fmt::format(
                "the name of input {} cannot be passed to ffmpeg unchanged: no quote, '$', '|', "
                "'&', '`' or control character",
                e.position);
        },
        [](NotMediaOutput) {
            return std::string(
                "the output must be a video or audio file (mp4, mkv, mov, webm, mp3, m4a, wav…)");
        },
        [](PipNeedsTwo) {
            return std::string("picture-in-picture needs exactly two files: a background and an inset");
        },
        [](TransitionTooLong) {
            return std::string(
                "the transition is longer than the shortest picture: a cross-fade cannot exceed "
                "the video stream duration of any clip");
        });
}

// Copies what a probe knows. The name and picture_length stay empty and is_loaded is not set,
// since they don't come from the probe's data; a caller that needs them fills them in.
AssembleInput input_of(probe::MediaInfo const& film) {
    auto const shown = probe::display_size(film);
    AssembleInput input{.name = {},
                        .frame_rate = joining_rate(film),
                        .duration = film.duration,
                        .picture_length = {},
                        .video_delay = film.video_delay,
                        .width = shown.width,
                        .height = shown.height,
                        .has_video = shown.kinds.has_video,
                        .has_audio = shown.kinds.has_audio,
                        .interlaced = film.interlaced,
                        .is_hdr = film.is_hdr,
                        .may_begin_late = may_begin_late(film)};
    return input;
}

std::expected<AssembleResult, AssembleError> build_command(std::optional<PipSettings> const& pip,
                                                           Inputs inputs, std::filesystem::path const& output,
                                                           std::optional<Duration> transition) {
    // Tested before the general count, so that one file with picture-in-picture settings is told
    // that it needs exactly two.
    if (pip && inputs.size() != 2) return std::unexpected(PipNeedsTwo{});
    if (inputs.size() < 2) return std::unexpected(TooFew{});
    if (inputs.size() > most_files) return std::unexpected(TooMany{inputs.size()});
    auto const encoders = default_encoders(output);
    if (!encoders || (pip && !encoders->has_video)) return std::unexpected(NotMediaOutput{});
    // Everything below relies on this: sizes are not zero where a picture is needed, and only an
    // inset may have an unknown duration.
    TRY(check_files(inputs, pip.has_value(), encoders->has_video));

    InputList list;
    Graph graph{.has_video = encoders->has_video};
    if (pip) {
        // The background is numbered first. Where it is the loaded video it becomes 0 and the
        // inset 1, even if both are the same file, provided its name can be written.
        Read const background{inputs[0], list.file(inputs[0])}, inset{inputs[1], list.file(inputs[1])};
        add_inset(graph, background, inset, *pip);
        add_inset_sound(graph, list, background, inset, pip->audio);
        graph.duration = inputs[0].duration;
    } else {
        // One film with sound is enough; add_pieces gives the others silence.
        graph.has_audio = std::ranges::any_of(inputs, &AssembleInput::has_audio);
        // An output without a picture is joined plainly, even if a transition was asked for.
        if (!encoders->has_video || !transition || transition->is_zero()) {
            add_pieces(graph, list, inputs, false);
            add_concatenation(graph, inputs);
        } else {
            // A film exactly as long as the transition is still accepted.
            auto const too_short = [&](AssembleInput const& input) { return input.length() < *transition; };
            if (std::ranges::any_of(inputs, too_short)) return std::unexpected(TransitionTooLong{});
            add_pieces(graph, list, inputs, true);
            add_cross_fades(graph, inputs, *transition);
        }
    }
    auto const text = fmt::to_string(fmt::join(graph.parts, ";"));
    // The inputs come first, in the order in which they were numbered, since the graph refers to
    // them by position.
    return AssembleResult{list.text() + output_text(text, graph.has_video, graph.has_audio, *encoders),
                          graph.duration};
}

} // namespace aiselkwin_core::ffmpeg::assemble
