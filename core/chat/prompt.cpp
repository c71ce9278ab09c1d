/*
 * Builds the system prompt: fixed instructions, with the facts of the moment set between them.
 * build_system_prompt decides the order of the sections, and the writers append to the one string
 * it passes along, ending what they write with a line break so that the next can begin on a fresh
 * line. Some sections speak of what stands "above" or "below", so their order is part of their
 * meaning. Without a loaded video the prompt ends early, and the later sections rely on there
 * being one. Texts taken from files are kept to one line, and long lists are cut, before they go
 * in.
 */
#include "core/chat/prompt.h"

#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/chat/prompt/actions.h"
#include "core/chat/prompt/one_line.h"
#include "core/chat/prompt/surface.h"
#include "core/chat/tools/recipes.h"
#include "core/files.h"

#include <fmt/ranges.h>

namespace aiselkwin_core::chat::prompt {

using media::timecode::format_hms_millis;

namespace {

// Opens the prompt whether or not a video is loaded.
constexpr char const* role =
    "You are the assistant of AI Selkwin, a desktop video editor driven entirely by this chat. You are an "
    "expert in ffmpeg, video and audio. You act on the user's video by writing actions, which the program "
    "checks and runs.\n"
    "Always answer in the language of the user's last message.\n"
    "Write your reply's prose in plain text: the chat displays it as is, so no Markdown formatting (no bold, "
    "italics, headings or tables); simple lists with \"-\" are fine. This concerns your prose only: the "
    "action blocks and tool calls keep the exact form described below.\n";

// Whether ffmpeg's filter finds a graphics card shows only while it runs: better a time that is too long.
constexpr char const* speed =
    "- How long a work takes stands on its card. Only of a transcription say it yourself, in one sentence: "
    "in a minute Whisper tiny hears 10 minutes of sound, base 5, small 2, medium 0.7, large 0.2.\n";

// Goes last, and only when a video is loaded: it speaks of "the metadata above", which write_video
// puts in. It is appended as it is, so {input_file} has single braces; passed through fmt::format,
// they would be taken for fields to fill in.
constexpr char const* safety_rules =
    "\nSAFETY RULES\n"
    "- Never delete a file, never overwrite one: there is no delete action, and an existing output is only "
    "replaced after the user confirms it on the action card. Never write rm, del or -y.\n"
    "- The output is always a NEW file name, different from every input.\n"
    "- Work in the video's folder only: \"output\" is a plain file name in that folder; never another "
    "folder, never \"..\".\n"
    "- A subtitle_edit's \"output\" is a subtitle file: its name ends in .srt, .vtt, .ass or .ssa, never "
    "starts with a dot, and, for a convert, ends in the \"target_format\"'s extension. Omit it to let the "
    "program derive it.\n"
    "- The \"input\" field is added to the command as -i by the program: never write -i for the loaded video "
    "in \"arguments\", with two exceptions. A copy cut: -ss <time> -i \"<the video's name>\" first, nothing "
    "else before, and -t (never -to) for the length. Passages of it that are joined (play it twice, its last "
    "ten seconds first): -i \"<the video's name>\" once for each passage, the first from [0:v][0:a], the "
    "second from [1:v][1:a]…; one input that is read twice fills the memory. Else write -i only for an "
    "additional input (an included companion file, another video of the folder, or -f lavfi -i for a "
    "generator).\n"
    "- \"arguments\" holds ffmpeg options only, never the input or the output file; put every file name in "
    "double quotes, never single quotes.\n"
    "- Never write placeholders such as {input_file} or {output_file}: use the real file names.\n"
    "- Answer questions on tracks, duration and codecs from the metadata above. If a request is unclear, ask "
    "before acting. When an action fails, read the error and propose another way.\n";

std::string file_name(std::filesystem::path const& path) {
    // A path that ends without a file name gives an empty text instead of failing. Some systems
    // allow a line break in a file name, and it would otherwise start a line of its own in the
    // prompt.
    return one_line(path_parts::display(path_parts::file_name(path).value_or("")));
}

// Of a track: whoever made the film may have written a book into it, and every question would carry that.
std::string title_text(std::string_view written) {
    // A title of exactly 100 characters stays as it is; with 101 the last is dropped and "…"
    // added. The sizes compared are those before one_line, because only they tell whether
    // something was cut.
    constexpr std::size_t longest = 100; // characters
    auto const kept = text::first_characters(written, longest);
    return one_line(kept) + (kept.size() < written.size() ? "…" : "");
}

// A folder of thousands of files must not fill the model's context.
template <class Items, class LineOf>
void write_bounded(std::string& prompt, Items const& items, LineOf const& line_of, std::string_view what) {
    // Whichever limit is met first ends the list. Of 100 lines with 50 bytes each, 40 are written,
    // then "and 60 more". With 100 bytes each, the 26th would bring the sum to 2600, so 25 are
    // written, then "and 75 more".
    constexpr std::size_t most_lines = 40, most_bytes = 2500;
    std::size_t bytes = 0;
    for (std::size_t i = 0; i < items.size(); i++) {
        std::string const line = line_of(i);
        bytes += line.size();
        // The line is counted before it is written, so the one that would go over the limit is
        // left out and belongs to the number still to come. The first is written however long it
        // is, so a list is never just a count. A list of exactly 40 short lines ends without the
        // closing note.
        if (i > 0 && (i == most_lines || bytes > most_bytes)) {
            prompt += fmt::format("    … and {} more{}\n", items.size() - i, what);
            return;
        }
        prompt += line;
    }
}

// The number is the position in the player's list, from 0, and not the # of the metadata, which
// counts all the streams of the file. The list must therefore arrive whole and in the player's
// order: leaving out an entry would make the model select the wrong track.
void write_track_list(std::string& prompt, std::vector<std::string> const& tracks, std::string_view label) {
    write_bounded(
        prompt, tracks,
        [&](std::size_t i) {
            return fmt::format("    {} track_index={}: {}\n", label, i, title_text(tracks[i]));
        },
        fmt::format(" {} tracks", label));
}

// The quotes show where a name begins and ends, since it may hold spaces and the model has to
// repeat it exactly.
void write_name_list(std::string& prompt, std::vector<std::string> const& names) {
    write_bounded(
        prompt, names, [&](std::size_t i) { return fmt::format("    \"{}\"\n", one_line(names[i])); }, "");
}

void write_markers(std::string& prompt, PromptContext const& context) {
    // Either marker may be missing. With one set, the line says that the other is not, so the
    // model doesn't take it for a range; with none, nothing is written.
    auto const &start = context.marker_start, &end = context.marker_end;
    if (start && end)
        prompt += fmt::format("- Markers: start {}, end {} (\"between the markers\" means this range; never "
                              "ask for those times)\n",
                              format_hms_millis(*start), format_hms_millis(*end));
    else if (start)
        prompt += fmt::format("- Markers: start {} (the end is not set yet)\n", format_hms_millis(*start));
    else if (end)
        prompt += fmt::format("- Markers: end {} (the start is not set yet)\n", format_hms_millis(*end));
}

void write_videos(std::string& prompt, std::vector<media::FolderVideo> const& videos) {
    if (videos.empty()) return; // the disk has not answered
    prompt += "- Videos of the folder, with the time when each was taken or, if it doesn't say, last changed "
              "(for assemble, a batch, open_video or -i, by exactly these names):\n";
    write_bounded(
        prompt, videos,
        [&](std::size_t i) {
            // Taken apart by position, so the order of FolderVideo's fields matters here.
            auto const& [name, taken, changed] = videos[i];
            // The time of recording goes before that of the last change, and the word in front
            // tells the model which one it got. With neither, the name stands alone.
            auto const time = taken     ? " taken " + files::format_file_date(*taken)
                              : changed ? " changed " + files::format_file_date(*changed)
                                        : "";
            return fmt::format("    \"{}\"{}\n", one_line(name), time);
        },
        ", which can be named too");
}

void write_folder(std::string& prompt, PromptContext const& context) {
    // Until the listing is done the lists may be empty only because nothing is known yet. Leaving
    // here keeps the model from concluding that the folder holds no other files.
    if (!context.folder_listed) {
        prompt += "- The other files of the video's folder are still being listed: use refresh_directory if "
                  "the user names one.\n";
        return;
    }
    // Included and pending files stay apart because the model may use the first as inputs right
    // away, but has to ask the user about the second. An empty list gets no heading.
    if (!context.companions.empty()) {
        prompt += "- Companion files, included (usable as additional ffmpeg inputs: -i \"name\"):\n";
        write_name_list(prompt, context.companions);
    }
    if (!context.pending.empty()) {
        prompt += "- Pending files of the folder, NOT included yet (include them with include_companions, "
                  "only those the user agrees to):\n";
        write_name_list(prompt, context.pending);
    }
    write_videos(prompt, context.videos);
    prompt += "- A file the user names that is in none of these lists: refresh the folder with "
              "refresh_directory first.\n";
}

// Writes all that depends on the loaded video, from the position in it to the files around it. The
// texts tell the model that these values are already known, so that it neither asks the user nor
// probes the file again.
void write_video(std::string& prompt, PromptContext const& context, VideoFacts const& video) {
    prompt += fmt::format("- Loaded video: \"{}\"\n- Its folder: \"{}\"\n", file_name(video.path),
                          one_line(path_parts::display(video.path.parent_path())));
    prompt += fmt::format("- Playback position: {} (always accurate, even paused: \"here\", \"now\" and "
                          "\"this frame\" mean this position; never ask for it)\n",
                          format_hms_millis(context.position));
    write_markers(prompt, context);
    prompt +=
        "- Metadata, already probed (never run ffprobe; the # is the stream index for -map 0:<index>):\n";
    // The lines below are views into this string, so it needs a name and must live until the loop
    // is over.
    std::string const facts = video_facts_text(video);
    for (std::string_view const line : text::lines(facts))
        prompt += fmt::format("    {}\n", line);
    // These come from the player, not from the probe, so they are a second list beside the tracks
    // in the metadata, for the two select actions only. The heading appears when there is at least
    // one track of either kind.
    if (!context.audio_tracks.empty() || !context.subtitle_tracks.empty()) {
        prompt += "- Player tracks (the track_index of select_audio_track / select_subtitle_track):\n";
        write_track_list(prompt, context.audio_tracks, "audio");
        write_track_list(prompt, context.subtitle_tracks, "subtitle");
    }
    write_folder(prompt, context);
}

// Facts about the computer, which are written even when no video is loaded. What is not known is
// said outright instead of being left out, so the model doesn't fill the gap with a guess.
void write_machine(std::string& prompt, PromptContext const& context) {
    if (context.speech_model)
        prompt +=
            fmt::format("- Whisper model: \"{}\", downloaded and ready (transcribe actions run at once).\n",
                        one_line(*context.speech_model));
    else
        prompt += "- Whisper model: not downloaded yet; the card of a transcribe action sees to that.\n";
    if (context.display_gpu)
        prompt += fmt::format(
            "- Display GPU (draws the window; the hardware encoders below are probed apart): {}\n",
            one_line(*context.display_gpu));
    else
        prompt += "- GPU: not probed\n";
    // Three states, in this order: no value means not probed yet, an empty list means probed and
    // none works, otherwise the names follow. The first test also guards the others, which read
    // the list.
    if (!context.hardware_encoders)
        prompt += "- Hardware encoders: not probed yet; re-encode with the software encoders (libx264, "
                  "libx265…) unless the user asks for a hardware one.\n";
    else if (context.hardware_encoders->empty())
        prompt += "- Hardware encoders: none works on this machine (probed); re-encode with the software "
                  "encoders (libx264, libx265…).\n";
    else
        prompt += fmt::format(
            "- Hardware encoders: {}. Prefer them when re-encoding video (5 to 10 times faster); use libx264 "
            "/ libx265 only when the user asks for the best quality or the smallest file.\n",
            fmt::join(*context.hardware_encoders, ", "));
}

void write_perception_tools(std::string& prompt, PromptContext const& context) {
    // Without this the heading would stand there with no tool under it. Below it, each tool is
    // described only when it is offered, so the model isn't led to call one it doesn't have.
    if (!context.analyze_offered && !context.look_at_offered && !context.read_transcript_offered) return;
    prompt += "\nPERCEPTION TOOLS\n"
              "When this turn offers them as tools, these read the video for you: read-only, answered within "
              "this turn, never actions (no card, nothing runs on the user's file). Measure before you act: "
              "never guess a timestamp, a loudness or a crop.\n";
    if (context.analyze_offered)
        prompt += "- analyze: ffmpeg's detectors on the loaded video. kind silences before removing blanks; "
                  "scenes before cutting on a shot; freeze to tell slides apart; black or freeze to find an "
                  "intro, credits or ads; loudness before normalising; crop before removing black bars "
                  "(reuse its crop= value as it is). Give start/end to measure one part. On a long file it "
                  "may take up to 2 minutes: say so before calling it. At most 4 measurements an answer.\n";
    if (context.look_at_offered)
        prompt += "- look_at: frames at the instants you choose (times), or a contact sheet of a range, "
                  "without moving the player; prefer it to capture_frame.\n";
    if (context.read_transcript_offered)
        prompt += "- read_transcript: the video's subtitle file with each cue's timestamps, within start/end "
                  "or filtered by query. Call it before answering about what is said, or searching or "
                  "cutting around a sentence.\n";
    prompt += "Tool results are not kept after this turn: write the timestamps and values you rely on in "
              "your answer.\n";
}

// The list of jobs is the same in both cases; what changes is whether the model is sent to the
// recipe tool or told to write the command itself. Both texts point to the ffmpeg surface "below",
// so this has to come before write_surface.
void write_recipes(std::string& prompt, PromptContext const& context) {
    // The tool counts as usable only when tools are offered and the catalog holds at least one
    // encoder or filter; an empty catalog says nothing about what the installed ffmpeg can do.
    bool const readable =
        context.tools_offered && (!context.catalog->encoders.empty() || !context.catalog->filters.empty());
    prompt +=
        "\nRECIPES\nTested, parameterised commands for the jobs below, each one already known to work. ";
    prompt +=
        readable
            ? "When a tool named recipe is offered in this turn, call the recipe tool first with the id of "
              "the job: it gives the parameters, their defaults, and the command the installed ffmpeg runs. "
              "Otherwise write the ffmpeg action yourself following the ffmpeg surface below; a missing tool "
              "is never a reason to refuse.\n"
            : "No recipe tool is offered in this turn: for one of these jobs, write the ffmpeg action "
              "yourself following the ffmpeg surface below; a missing tool is never a reason to refuse.\n";
    // Must follow the text above, which refers to these jobs, and gives the id that the recipe
    // tool is called with.
    for (tools::Recipe const& recipe : tools::recipes())
        prompt += fmt::format("- {} — {}\n", recipe.id, recipe.title);
}

void write_tracks(std::string& facts, std::vector<ffmpeg::probe::MediaTrack> const& tracks,
                  std::string_view kind) {
    // No heading for a kind that the file doesn't have.
    if (tracks.empty()) return;
    facts += fmt::format("{} tracks ({}):\n", kind, tracks.size());
    // The index is the stream's number in the file, the one that -map 0:<index> takes, so it can
    // start above 0 and have gaps. Language and title are free text from the file and go through
    // title_text; a missing language is shown as "unknown".
    for (auto const& track : tracks)
        facts +=
            fmt::format("  #{}: {} - {} {}\n", track.index, title_text(track.language.value_or("unknown")),
                        track.codec.value_or(""), title_text(track.title.value_or("")));
}

} // namespace

// Gives the metadata as plain lines without indentation; write_video adds its own. Name and
// duration are always there, while the other lines appear only when the probe found something for
// them.
std::string video_facts_text(VideoFacts const& facts) {
    std::string text =
        fmt::format("File: {}\nDuration: {}\n", file_name(facts.path), format_hms_millis(facts.duration));
    if (facts.video_codec) {
        text += fmt::format("Video: {} {} {}fps", *facts.video_codec,
                            ffmpeg::probe::shown_resolution(facts).value_or(""),
                            facts.frame_rate ? numbers::fixed(*facts.frame_rate, 1) : "");
        // The two notes belong to the Video line, so its line break is added only after them. A
        // file without a video codec gets neither the line nor the notes.
        if (facts.rotation != 0) text += " (stored turned: copy its picture into .mp4 or .mov only)";
        if (facts.is_hdr)
            text += " (HDR: pale beside other films and on older screens; the recipe video.hdr_to_sdr mends "
                    "that)";
        text += '\n';
    }
    // A MB here is 1 << 20, or 1048576 bytes. The size becomes a double before the division so
    // that the decimal survives: 1572864 bytes give 1.5, not 1.
    if (facts.size)
        text += fmt::format("Size: {} MB\n", numbers::fixed(static_cast<double>(*facts.size) / (1 << 20), 1));
    write_tracks(text, facts.audio_tracks, "Audio");
    write_tracks(text, facts.subtitle_tracks, "Subtitle");
    return text;
}

// With a video loaded, context.catalog must be set: the recipes and the surface read through it
// without a test.
std::string build_system_prompt(PromptContext const& context) {
    std::string prompt = role;
    // Room for a usual prompt, so that the many small additions don't keep moving the text. It is
    // no limit: a longer one still grows.
    prompt.reserve(16384);
    prompt += fmt::format("\nCURRENT CONTEXT\n- Operating system: {}\n- Today: {}\n", context.os_name,
                          context.today);
    if (context.video)
        write_video(prompt, context, *context.video);
    else
        prompt += "- No video is loaded. Nothing can be cut, converted, played or transcribed until the user "
                  "opens a video from the file browser: ask them to open one first.\n";
    write_machine(prompt, context);
    // Left out without a video, when there is nothing to transcribe.
    if (context.video) prompt += speed;
    write_actions(prompt, context);
    // The sections below are about working on a loaded video, so without one the prompt ends with
    // the actions.
    if (!context.video) return prompt;
    write_perception_tools(prompt, context);
    write_recipes(prompt, context);
    write_surface(prompt, *context.catalog);
    return prompt + safety_rules;
}

} // namespace aiselkwin_core::chat::prompt
