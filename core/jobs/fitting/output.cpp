/*
 * Fits which streams the output takes and how its pictures and subtitles are written. The
 * functions weigh the options against the output's extension or format and what the film holds,
 * and change options in place, add some or take some out. One "-map" ends ffmpeg's own choice of
 * streams, so own_picture names the film's picture and fitting subtitles together for the two
 * functions that add a first map. takes_subtitles likewise answers for the conversion of subtitles
 * and for the handling of early ones.
 */
#include "core/base/extensions.h"
#include "core/base/path_parts.h"
#include "core/ffmpeg/allow/formats.h"
#include "core/ffmpeg/allow/options.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace gate = ffmpeg::gate;
namespace reading = ffmpeg::reading;

// By name, by a profile that has others, or by losing nothing.
bool chooses_pixels(gate::WrittenOption const& option) {
    auto const name = ffmpeg::allow::options::base_name(option.name);
    auto const value = option.value.value_or("");
    return name == "-pix_fmt" || (name == "-profile" && value.starts_with("high") && value != "high") ||
           ((name == "-qp" || name == "-crf") && value == "0");
}

bool chooses_subtitles(gate::WrittenOption const& option) {
    return option.name == "-map" || option.name == "-sn" || option.name.starts_with("-c:s") ||
           option.name == "-scodec";
}

// Also those of a file that is added. By itself ffmpeg takes some only into a Matroska film.
bool takes_subtitles(Command const& command) {
    bool maps = false, takes = false;
    for (auto const& [name, value] : command.options) {
        if (name == "-sn") return false;
        auto const map = name == "-map" && value ? reading::read_map(*value) : std::nullopt;
        maps |= name == "-map";
        // Maps count by what they take: "0" and "0:s" do, a graph's label such as "[v]" and a
        // removing "-0:s" don't.
        takes |= map && !map->label && !map->removes && (map->type.empty() || map->type == "s");
    }
    // Without maps ffmpeg chooses: a Matroska file gets subtitles, another one where a codec for
    // them is named.
    return maps ? takes
                : path_parts::lower_extension(command.output) == "mkv" ||
                      std::ranges::any_of(command.options, chooses_subtitles);
}

// The only further input, which holds nothing but sound.
bool adds_song(Command const& command) {
    auto const& inputs = command.inputs;
    return std::ranges::count(inputs, "-i") == 1 &&
           media::extensions::kind_of_extension(inputs.back()) == media::MediaKind::Audio;
}

// Those that give a picture the size with which it leaves the graph: a mosaic is scaled down and up again.
std::set<std::size_t> last_scales(ffmpeg::flow::Flow const& flow) {
    std::set<std::size_t> last;
    for (auto const& outlet : flow.outlets)
        for (auto const step : ffmpeg::flow::way_of(outlet.stream, flow.steps))
            if (flow.steps[step].filter.name == "scale") {
                // One scale for each outlet, the first that the way back from it meets; earlier
                // ones may keep odd sides.
                last.insert(step);
                break;
            }
    return last;
}

// Who names the film's picture for ffmpeg has to name its subtitles, too: those that a Matroska file can have as they are.
std::vector<gate::WrittenOption> own_picture(Command const& command, Film const& film) {
    constexpr std::string_view texts[] = {"subrip", "ass", "webvtt"};
    // The capital V passes over covers, and the "?" lets a film without a picture go through.
    std::vector<gate::WrittenOption> options{{"-map", "0:V:0?"}};
    if (path_parts::lower_extension(command.output) == "mkv" && !film.subtitle_tracks.empty() &&
        !command.uses({"subtitles", "ass"}) &&
        std::ranges::all_of(film.subtitle_tracks, [&](auto const& track) {
            // One text track of another kind, such as mov_text, is enough to leave the subtitles
            // unmapped, since "-c:s copy" would hold for it, too.
            return track.shows_pictures() || std::ranges::count(texts, track.codec.value_or("")) > 0;
        }))
        options.insert(options.end(), {{"-map", "0:s"}, {"-c:s", "copy"}});
    return options;
}

} // namespace

// A copied stream begins at a key frame before the cut, and what lies in between gets negative
// times that some formats can hide. Shifting the times to zero or above would show it, so the
// shifting values are erased; "disabled" and "auto" stay.
void hide_lead_in(Command& command, Film const&) {
    constexpr std::string_view shifts[] = {"make_zero", "2", "make_non_negative", "1"};
    auto const used = reading::used_streams(command.options);
    auto const format = ffmpeg::allow::formats::output_format(command.output.native());
    if ((used.video != reading::Use::Copied && used.audio != reading::Use::Copied) || !format ||
        !format->hides_lead_in)
        return;
    std::erase_if(command.options, [&](gate::WrittenOption const& option) {
        return option.name == "-avoid_negative_ts" &&
               std::ranges::count(shifts, option.value.value_or("")) > 0;
    });
}

void leave_cover_out(Command& command, Film const& film) {
    if (!film.has_cover || !film.video_codec) return; // a song's own cover may be what is wanted
    bool const is_cut = !command.stretch().start.is_zero();
    for (std::size_t at = 0; at < command.options.size(); ++at) {
        auto& [name, value] = command.options[at];
        auto const map = name == "-map" && value ? reading::read_map(*value) : std::nullopt;
        if (!map || map->label || map->removes || map->input != 0 || map->index) continue;
        if (map->type == "v") (*value)[value->find('v')] = 'V';
        bool const is_left_out = std::ranges::count(command.options, "-0:v", &gate::WrittenOption::value) > 0;
        // Of a cut film "-map 0" becomes "-map 0 -map -0:v -map 0:V": the video streams are taken
        // away and those that are no cover come back. A "-0:v" that stands already means the
        // choice has been made.
        if (!map->type.empty() || !is_cut || is_left_out) continue;
        auto const behind = command.options.begin() + static_cast<std::ptrdiff_t>(at) + 1;
        // The insertion ends the references name and value, so the loop counts places. The new
        // maps are passed over when it gets to them: one removes, the other has a type.
        command.options.insert(behind, {{"-map", "-0:v"}, {"-map", "0:V"}});
    }
}

// ffmpeg fails on a map that finds nothing, so for a silent film "0:a" becomes "0:a?". Maps of an
// added file stay strict.
void expect_no_sound(Command& command, Film const& film) {
    if (!film.video_codec || !film.audio_tracks.empty()) return;
    for (auto& [name, value] : command.options) {
        auto const map = name == "-map" && value ? reading::read_map(*value) : std::nullopt;
        if (map && map->input == 0 && map->type == "a" && !map->removes && !map->optional) *value += '?';
    }
}

// An m4a or ogg file could get the film's picture or cover by ffmpeg's own choice. A song's cover
// that is copied into an m4a file stays.
void leave_picture_out(Command& command, Film const& film) {
    constexpr std::string_view taking[] = {"m4a", "ogg"};
    bool const chooses = std::ranges::any_of(
        command.options, [](auto const& option) { return option.name == "-map" || option.name == "-vn"; });
    auto const made = path_parts::lower_extension(command.output);
    bool const keeps_cover = !film.video_codec && made == "m4a" &&
                             reading::used_streams(command.options).video == reading::Use::Copied;
    if ((film.video_codec || film.has_cover) && !chooses && !keeps_cover &&
        std::ranges::count(taking, made) > 0)
        command.options.push_back({"-vn", std::nullopt});
}

void take_added_song(Command& command, Film const& film) {
    auto const& options = command.options;
    bool const chooses = std::ranges::any_of(options, [](auto const& option) {
        return option.name == "-map" || option.name == "-an" || reading::holds_complex_graph(option);
    });
    // Without sound in the film ffmpeg takes the song by itself; with it, ffmpeg might choose the
    // film's.
    if (chooses || film.audio_tracks.empty() || !command.makes_film() || !adds_song(command)) return;
    auto taken = own_picture(command, film);
    taken.push_back({"-map", "1:a:0"});
    command.options.insert(command.options.begin(), taken.begin(), taken.end());
}

// Without a map ffmpeg shows the largest picture among the inputs, so beside a graph that only
// mixes sound an added video could take the film's place. The film's picture is therefore named at
// the front.
void show_film_itself(Command& command, Film const& film) {
    auto const has = [&](auto const& is_wanted) { return std::ranges::any_of(command.options, is_wanted); };
    auto const used = reading::used_streams(command.options);
    bool const only_mixes = has(reading::holds_complex_graph) && used.video != reading::Use::None &&
                            used.audio == reading::Use::None;
    if (!film.video_codec || !only_mixes || !command.makes_film() ||
        !command.adds_any({media::MediaKind::Video}) ||
        has([](auto const& option) { return option.name == "-map"; }))
        return;
    auto const own = own_picture(command, film);
    command.options.insert(command.options.begin(), own.begin(), own.end());
}

void make_playable(Command& command, Film const& film) {
    if (command.video_encoder() != "libx264") return;
    constexpr std::string_view plain[] = {"yuv420p", "yuvj420p", "nv12"};
    bool const is_plain = !film.pixel_format || std::ranges::count(plain, *film.pixel_format) > 0;
    // An unknown pixel format counts as plain, but xfade and tonemap may hand on another one, so
    // behind them it is named anyway.
    if ((is_plain && !command.uses({"xfade", "tonemap"})) || command.uses({"format"}) ||
        std::ranges::any_of(command.options, chooses_pixels))
        return;
    command.options.push_back({"-pix_fmt", "yuv420p"});
}

void keep_sides_even(Command& command, Film const&) {
    constexpr std::string_view names[] = {"w", "h", "width", "height"};
    if (!command.refuses_odd_sides()) return;
    auto const is_share = [](std::string_view side) { // "iw/2"
        // "iw/2" has an operator and nothing else but the letters i, w and h and numbers; "iw"
        // alone and "trunc(iw/2)*2" are left as written.
        return side.contains('i') && side.find_first_of("/*") != side.npos &&
               side.find_first_not_of("iwh0123456789./*") == side.npos;
    };
    for (auto& option : command.options) {
        if (!reading::holds_graph(option)) continue;
        auto const flow = ffmpeg::flow::follow(*option.value);
        auto const last = last_scales(flow);
        for (auto step = flow.steps.size(); step-- > 0;) { // so that the places before stay right
            auto const& filter = flow.steps[step].filter;
            for (auto at = filter.name == "scale" ? filter.params.size() : 0; at-- > 0;) {
                auto const& [value, key, start, end] = filter.params[at];
                bool const is_side = key ? std::ranges::count(names, *key) > 0 : at < 2;
                if (!is_side || (value != "-1" && !(last.contains(step) && is_share(value)))) continue;
                // With iw = 1918, "iw/2" gives 959, while "round(iw/2/2)*2" gives 2 * round(479.5)
                // = 960. "-2" keeps the proportions as "-1" does, but with an even side.
                auto const even = value == "-1" ? "-2" : fmt::format("round({}/2)*2", value);
                option.value->replace(start, end - start, key ? fmt::format("{}={}", *key, even) : even);
            }
        }
    }
}

// ffmpeg would read the 9 of "setdar=16:9" as the filter's second parameter. The colon just before
// it becomes a slash, which leaves the length as it was, so the places further on hold while going
// forwards.
void write_ratios(Command& command, Film const&) {
    for (auto& option : command.options)
        if (reading::holds_graph(option))
            for (auto const& filter : ffmpeg::graph::parse_filtergraph(*option.value))
                if ((filter.name == "setsar" || filter.name == "setdar") && filter.params.size() == 2 &&
                    !filter.params[1].key)
                    (*option.value)[filter.params[1].start - 1] = '/';
}

void convert_subtitles(Command& command, Film const& film) {
    constexpr std::string_view naming[] = {"-c", "-codec", "-c:s", "-codec:s", "-scodec"},
                               of_mp4[] = {"mp4", "m4v", "mov"};
    auto const made = path_parts::lower_extension(command.output);
    bool const for_mp4 = std::ranges::count(of_mp4, made) > 0;
    std::optional<std::string> codec;
    for (auto const& [name, value] : command.options)
        if (std::ranges::count(naming, name) > 0) codec = value;
    if (codec.value_or("copy") != "copy" || !(for_mp4 || (codec && made == "mkv")) ||
        !takes_subtitles(command))
        return;
    auto const& tracks = film.subtitle_tracks;
    // Without a named codec no track fits, so an mp4 file gets one written; with "copy", mov_text
    // fits mp4 files and anything else fits Matroska.
    auto const fits = [&](auto const& track) { return codec && (track.codec == "mov_text") == for_mp4; };
    bool const differ =
        !std::ranges::all_of(tracks, fits) || (for_mp4 && command.adds_any({media::MediaKind::Subtitle}));
    // Subtitles that are pictures can't become text, so a single such track stops the conversion.
    if (differ && std::ranges::none_of(tracks, &ffmpeg::probe::MediaTrack::shows_pictures))
        command.options.push_back({"-c:s", for_mp4 ? "mov_text" : "srt"});
}

void leave_data_out(Command& command, Film const& film) {
    constexpr std::string_view taking[] = {"mov", "ts"};
    auto const takes_all = [](gate::WrittenOption const& option) {
        auto const map =
            option.name == "-map" && option.value ? reading::read_map(*option.value) : std::nullopt;
        return map && !map->label && !map->removes && map->type.empty() && !map->index;
    };
    if (film.has_data && std::ranges::any_of(command.options, takes_all) &&
        std::ranges::count(taking, path_parts::lower_extension(command.output)) == 0 &&
        std::ranges::count(command.options, "-dn", &gate::WrittenOption::name) == 0)
        command.options.push_back({"-dn", std::nullopt});
}

void leave_early_subtitles_out(Command& command, Film const& film) {
    bool const is_matroska = path_parts::lower_extension(film.path) == "mkv" &&
                             path_parts::lower_extension(command.output) == "mkv";
    // Set anew at each call. It applies where a copied picture is cut behind the film's start: a
    // Matroska film's own subtitles written to Matroska again don't raise it, added ones do.
    command.drops_early_subtitles =
        !command.read.start.is_zero() && command.copies_picture() && takes_subtitles(command) &&
        ((!film.subtitle_tracks.empty() && !is_matroska) || command.adds_any({media::MediaKind::Subtitle}));
}

// Burnt-in text would appear twice if the film's track came along, too.
void burn_in_once(Command& command, Film const& film) {
    if (command.uses({"subtitles", "ass"}) && !film.subtitle_tracks.empty() &&
        std::ranges::none_of(command.options, chooses_subtitles))
        command.options.push_back({"-sn", std::nullopt});
}

} // namespace aiselkwin_core::jobs::fitting
