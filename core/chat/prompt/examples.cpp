/*
 * Makes one JSON example for an action, filled with the loaded video's name, the playback position
 * and real neighbouring files where they exist. example_of starts from the action key and merges
 * in the fields that example_fields chooses by the action's name. The helpers above them look for
 * a fitting file in the context and fall back to a made-up name when there is none. context.video
 * is read without a check, so a video must be loaded before any of this is called.
 */
#include "core/chat/prompt/examples.h"

#include "core/base/extensions.h"
#include "core/base/json.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/allow/formats.h"
#include "core/ffmpeg/run/arguments.h"

#include <algorithm>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::prompt {

using media::timecode::format_hms_millis;

namespace {

// A cut that copies begins with the video's own "-i". Not every name can stand in a command: the program then
// writes the input itself, which only costs some accuracy.
std::string copy_cut(std::string const& position, std::string const& name) {
    auto const arguments = fmt::format("-ss {} -i \"{}\" -t 60 -c copy", position, name);
    auto const read = ffmpeg::run::split_arguments(arguments);
    // The command should split into eight words: -ss, the position, -i, the name, -t, 60, -c and
    // copy, which puts the name at index 3. A name that the splitter breaks up or alters fails the
    // count or the comparison, and the form without -i is used.
    if (read && read->size() == 8 && (*read)[3] == name) return arguments;
    return fmt::format("-ss {} -t 60 -c copy", position);
}

// Takes the first match in the order of the context, so the same context gives the same example.
template <class Wanted>
std::string first_companion(PromptContext const& context, std::string otherwise, Wanted const& wanted) {
    auto const found = std::ranges::find_if(context.companions, wanted);
    return found == context.companions.end() ? std::move(otherwise) : *found;
}

// The folder's list holds the loaded video too, hence the comparison of names: joining a video to
// itself would be a poor example.
std::string another_video(PromptContext const& context, std::string const& loaded, std::string otherwise) {
    auto const found = std::ranges::find_if(context.videos, [&](media::FolderVideo const& video) {
        return video.name != loaded && std::ranges::count(ffmpeg::allow::formats::input_extensions(),
                                                          path_parts::lower_extension(video.name)) > 0;
    });
    return found == context.videos.end() ? std::move(otherwise) : found->name;
}

// Only the file's name is lowered, so the extensions must be given in lower case: Film.SRT then
// matches ".srt".
auto ends_in(std::vector<std::string_view> extensions) {
    return [extensions = std::move(extensions)](std::string const& name) {
        auto const lower = text::to_lower(name);
        return std::ranges::any_of(extensions,
                                   [&](std::string_view extension) { return lower.ends_with(extension); });
    };
}

OrderedJson example_fields(std::string_view action, PromptContext const& context) {
    auto const name = path_parts::display(path_parts::file_name(context.video->path).value_or(""));
    auto const stem = path_parts::stem(name).value_or(name);
    // The source's extension is kept only if the program can write that format; otherwise the
    // examples name an mp4. A clip.mkv thus gives clip_cut.mkv, or clip_cut.mp4 if mkv were not an
    // output format.
    auto const extension =
        ffmpeg::allow::formats::output_format(name) ? path_parts::extension(name).value_or("mp4") : "mp4";
    auto const output = [&](std::string_view suffix) {
        return fmt::format("{}_{}.{}", stem, suffix, extension);
    };

    if (action == "ffmpeg")
        return {{"arguments", copy_cut(format_hms_millis(context.position), name)},
                {"input", name},
                {"output", output("cut")},
                {"description", "Cut one minute from the current position"}};
    if (action == "edit_segments")
        return {{"mode", "remove"},
                {"segments", OrderedJson::array({{{"end", "00:00:07.900"}, {"start", "00:00:05.200"}}})},
                {"output", output("edited")},
                {"description", "Remove the silence measured at 5.2 s"}};
    // With no other usable video in the folder, clip.mp4 is shown joined to an invented
    // clip_part2.mp4.
    if (action == "assemble")
        return {{"mode", "concat"},
                {"inputs", {name, another_video(context, name, output("part2"))}},
                {"output", output("joined")},
                {"description", "Join two videos one after another"}};
    // The position is absolute, not a distance: at 1 min 30 s the example seeks to 2 min 30 s.
    if (action == "vlc_navigate")
        return {{"command", "seek"}, {"position", format_hms_millis(context.position + seconds(60))}};
    if (action == "transcribe") return {{"language", "auto"}};
    if (action == "subtitle_edit")
        return {{"operation", "shift"},
                {"input", first_companion(context, stem + ".srt", ends_in({".srt", ".ass", ".vtt"}))},
                {"offset_ms", -2000},
                {"description", "Show the subtitles 2 seconds earlier"}};
    if (action == "translate_subtitles")
        return {{"input", first_companion(context, stem + ".srt", ends_in({".srt", ".ass", ".vtt", ".ssa"}))},
                {"target_language", "fr"},
                {"description", "Translate the subtitles"}};
    // At most two names are shown: three pending files give the first two, a single one gives just
    // itself. The empty case has been turned away in example_of.
    if (action == "include_companions") {
        std::size_t const count = std::min<std::size_t>(context.pending.size(), 2);
        return {{"files", std::vector(context.pending.begin(),
                                      context.pending.begin() + static_cast<std::ptrdiff_t>(count))}};
    }
    if (action == "app_command") return {{"command", "set_theme"}, {"value", "dark"}};
    // An action without a branch here still gets an example, holding its action key alone.
    return OrderedJson::object();
}

} // namespace

std::optional<std::string> example_of(std::string_view action, PromptContext const& context) {
    // Without this the example would show an empty list of files, a form the model should not
    // copy.
    if (action == "include_companions" && context.pending.empty()) return std::nullopt;
    OrderedJson example{{"action", action}};
    example.update(example_fields(action, context));
    return json::to_text(example);
}

} // namespace aiselkwin_core::chat::prompt
