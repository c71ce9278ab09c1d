/*
 * Holds one table with a row for each action the model may propose: its name, the text the model
 * reads, its parameters and its class. The table is built on the first call of all() and does not
 * change afterwards; find() searches the same rows. Building it reads app_commands, whose command
 * names become the choices of app_command and whose themes and languages are spelled out in that
 * row's text. A command added there therefore appears here without an edit, while the wording
 * about providers, models, folders and settings tabs is written by hand.
 */
#include "core/chat/actions.h"

#include "core/chat/app_commands.h"

#include <algorithm>
#include <fmt/format.h>

namespace aiselkwin_core::chat::actions {

namespace {

using enum ActionClass;
using enum schema::Need;
using enum schema::Plain;
using schema::Objects;
using schema::OneOf;

// Collects the names in table order, from open_settings to undo_last, as the permitted values of
// app_command's `command`. The views point to the string literals behind the app_commands rows, so
// they stay valid after this vector is gone.
std::vector<std::string_view> names_of_app_commands() {
    std::vector<std::string_view> names;
    for (auto const& command : app_commands::all())
        names.push_back(command.name);
    return names;
}

// Spells out a command's choices for use in a sentence: set_theme has auto, light and dark, so the
// parameter text starts with "set_theme: auto, light or dark." The command must exist and have at
// least one choice, because find() gives null for an unknown name and listed() starts from the
// first element. Whoever renames set_theme or set_language in app_commands must rename it in
// make_table() too.
std::string values_of(std::string_view command) {
    return app_commands::listed(app_commands::find(command)->choices);
}

// A parameter's Need holds for the whole action, whatever the other fields say. A field that a
// single mode uses is therefore Optional, and its text names the mode: `position` in assemble
// belongs to pip, and Required would demand it of concat as well. Limits such as 1 to 50 spans or
// 10 to 50 percent are words in the descriptions; the rows carry them in no other form, so editing
// one changes what the model is told and nothing else in this table.
std::vector<ActionSpec> make_table() {
    // Position counts: the header ties the row order to ParsedAction's alternatives, so an added
    // or moved row shifts the ones after it, and both lists must change together. Names must be
    // unique, since find() stops at the first match. The last element of a row is its class: six
    // rows are WritesFiles, four ActsAtOnce, and app_command alone is DrivesProgram. An action
    // without parameters still gives an empty list, as refresh_directory does. The shortening
    // described for assemble works out so: three files with a transition of 1000 ms lose (3 - 1) *
    // 1000 = 2000 ms.
    return {
        {"ffmpeg",
         "Run ffmpeg on the loaded video to produce a new file in its folder (cut, convert, extract audio, "
         "screenshot…).",
         {{"arguments", Text, Required,
           "ffmpeg options, without `-i` for the loaded video (it is added from `input`); `-i` only for an "
           "additional input."},
          {"input", Text, Optional, "The loaded video, and nothing else; may be left out."},
          {"output", Text, Required,
           "The output file name, in the video's folder; never the input. In a batch, hold `{name}`, the "
           "entry's name without its extension."},
          {"batch", Texts, Optional,
           "Run the same command on each file of the video's folder listed here, or on the files a simple "
           "pattern names (`*.mp4`); `input` is then left out."},
          {"description", Text, Optional, "A short description of the operation, shown to the user."}},
         WritesFiles},
        {"edit_segments",
         "Keep or remove a list of time spans of the loaded video in one new file, re-encoded, frame "
         "accurate; the program writes the ffmpeg command.",
         {{"mode", OneOf{{"keep", "remove"}}, Required,
           "keep: the output is the spans, in time order; remove: the output is the video without them."},
          {"segments",
           Objects{{{"start", Text, Required, "Where the span starts: HH:MM:SS(.mmm), MM:SS or seconds."},
                    {"end", Text, Required, "Where the span ends, after its start, in the same forms."}}},
           Required,
           "The spans, 1 to 50, start and end as HH:MM:SS.mmm, MM:SS or seconds, measured beforehand "
           "(analyze, read_transcript), never guessed; overlapping ones are joined."},
          {"output", Text, Required,
           "The output file name, in the video's folder; never the input. Its extension chooses the "
           "container."},
          {"description", Text, Optional, "A short description of the operation, shown to the user."}},
         WritesFiles},
        {"assemble",
         "Join several files one after another (concat, optionally cross-faded) or overlay one video inside "
         "another (pip), re-encoded into one new file; the program writes the ffmpeg command.",
         {{"mode", OneOf{{"concat", "pip"}}, Required,
           "concat: the files one after another, in the list's order; pip: the second file overlaid inside "
           "the first (background first, inset second)."},
          {"inputs", Texts, Required,
           "The file names, in the video's folder: 2 to 10 for concat; exactly 2 for pip, the background "
           "then the inset."},
          {"output", Text, Required,
           "The output file name, in the video's folder; never an input. Its extension chooses the "
           "container."},
          {"position", OneOf{{"top-left", "top-right", "bottom-left", "bottom-right", "center"}}, Optional,
           "For pip: where the inset sits on the background, bottom-right by default."},
          {"size_percent", Integer, Optional,
           "For pip: the inset's width as a percentage of the background's width, 10 to 50 (25 by default)."},
          {"audio", OneOf{{"main", "inset", "mix"}}, Optional,
           "For pip: main (the background's audio, by default), inset (the inset's, cut at the background's "
           "length) or mix (both)."},
          {"transition_ms", Integer, Optional,
           "For concat: a cross-fade of that length between consecutive files, in milliseconds, 1 to 10000 "
           "(0 or absent: a plain cut); the output is shorter by (files - 1) times the transition."},
          {"description", Text, Optional, "A short description of the operation, shown to the user."}},
         WritesFiles},
        {"vlc_navigate",
         "Control the player: play, pause, stop, seek, jump forward or back, set the volume, choose the "
         "audio or subtitle track.",
         {{"command",
           OneOf{{"play", "pause", "stop", "seek", "forward", "rewind", "volume", "select_audio_track",
                  "select_subtitle_track"}},
           Required, "The player command."},
          {"position", Text, Optional, "For `seek`: the time code, HH:MM:SS or MM:SS."},
          {"offset_seconds", Number, Optional, "For `forward` and `rewind`: the jump in seconds."},
          {"volume_percent", Integer, Optional, "For `volume`: the volume, 0 to 100."},
          {"track_index", Integer, Optional,
           "For `select_audio_track` and `select_subtitle_track`: the track's rank in the player's list, "
           "from 0 (not a stream id); -1 hides the subtitles."}},
         ActsAtOnce},
        {"transcribe",
         "Transcribe the loaded media's audio into an .srt subtitle file with Whisper, offline.",
         {{"language", Text, Optional, "The spoken language's code (fr, en, es…), or `auto` (the default)."}},
         WritesFiles},
        {"subtitle_edit",
         "Edit a subtitle file: shift its timing, change its frame rate, convert its format, merge two "
         "files, re-encode it.",
         {{"operation", OneOf{{"shift", "change_fps", "convert", "merge", "reencode"}}, Required,
           "The edit to make."},
          {"input", Text, Required, "The subtitle file, in the video's folder."},
          {"output", Text, Optional, "The output file; derived from the input when absent."},
          {"second_input", Text, Optional, "For `merge`: the second subtitle file."},
          {"offset_ms", Integer, Optional, "For `shift`: milliseconds, positive delays, negative advances."},
          {"source_fps", Number, Optional, "For `change_fps`: the subtitles' current frame rate."},
          {"target_fps", Number, Optional, "For `change_fps`: the frame rate to retime them to."},
          {"target_format", Text, Optional, "For `convert`: srt, ass or vtt."},
          {"source_encoding", Text, Optional,
           "For `reencode`: the encoding of the file read (windows-1252, iso-8859-1…), detected when absent; "
           "the output is always UTF-8."},
          {"description", Text, Optional, "A short description of the operation, shown to the user."}},
         WritesFiles},
        {"translate_subtitles",
         "Translate a subtitle file into another language with the chat's AI provider; one new subtitle file "
         "is written.",
         {{"input", Text, Required, "The subtitle file of the folder."},
          {"target_language", Text, Required, "The target language code (fr, en, pt-BR)."},
          {"source_language", Text, Optional, "The subtitles' language code, optional."},
          {"output", Text, Optional, "The output file; derived from the input when absent."},
          {"description", Text, Optional, "A short description, shown to the user."}},
         WritesFiles},
        {"include_companions",
         "Add pending companion files of the loaded video (subtitles, audio…) to the context.",
         {{"files", Texts, Required, "The names of the pending companion files to add to the context."}},
         ActsAtOnce},
        {"refresh_directory", "Refresh the file browser's listing of the video's folder.", {}, ActsAtOnce},
        {"capture_frame", "Capture the current frame and look at it (vision).", {}, ActsAtOnce},
        {"app_command",
         "Drive the program itself: theme, language, AI provider and model, the folder or video shown, the "
         "settings page, a new conversation, the player's shortcuts. Never reads nor sets an API key.",
         {{"command", OneOf{names_of_app_commands()}, Required,
           "The program's command (listed with the action)."},
          {"value", Text, Optional,
           fmt::format(
               "set_theme: {}. set_language: {}. set_provider: a provider id. set_model: a model id. "
               "open_folder, open_video: an existing folder or video, absolute or relative to the video's "
               "folder. open_settings: general, provider (an AI key or model), transcription (Whisper and "
               "the transcription settings) or about; general when absent. None for the other commands. "
               "Never an API key: the user types keys in the settings.",
               values_of("set_theme"), values_of("set_language"))}},
         DrivesProgram}};
}

} // namespace

std::span<ActionSpec const> all() {
    // Initialised once, on the first call, even when several threads arrive together. Being local,
    // it also puts off reading app_commands until that call.
    static std::vector<ActionSpec> const table = make_table();
    // The span borrows the vector, which lives until the program's static objects are destroyed.
    // Callers own nothing.
    return table;
}

// Compares the whole name, letter case included: "assemble" finds its row, "Assemble" and an empty
// name find none. app_commands::find is looser and ignores ASCII case.
ActionSpec const* find(std::string_view name) {
    // A span is a borrowed range, so the iterator stays valid although the span that all() returns
    // here is a temporary.
    auto const found = std::ranges::find(all(), name, &ActionSpec::name);
    // The second all() views the same static vector, which makes its end comparable with the
    // iterator found. Null means an unknown name, so callers test for it before they read the row.
    return found == all().end() ? nullptr : &*found;
}

} // namespace aiselkwin_core::chat::actions
