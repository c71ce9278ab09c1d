/*
 * Turns tool descriptions into the JSON definitions that a turn sends to the model, and decides
 * which tools that perceive the video the turn may use. One table describes the tools that change
 * nothing, and two selections by name are drawn from it through the same helper. Actions come from
 * their own list but pass through the same template, so both kinds have one form. The rule in
 * offers serves twice: for the list sent to the model, and in the tool loop, when a call has to be
 * answered.
 */
#include "core/chat/tools/catalog.h"

#include "core/base/json.h"
#include "core/chat/actions.h"
#include "core/chat/perception.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::tools {

namespace {

struct ToolSpec {
    std::string_view name;
    std::string_view description;
    std::vector<schema::ParamSpec> parameters;
};

// Built on the first call and shared from then on. The limits and defaults in the descriptions are
// words for the model: a parameter marked Number gets no bounds here, so a changed limit has to be
// changed where the tool runs as well.
std::vector<ToolSpec> const& read_only_tools() {
    using enum schema::Need;
    using enum schema::Plain;
    using schema::OneOf;
    static std::vector<ToolSpec> const table = {
        {ffmpeg_help,
         "Read the help of the installed ffmpeg before writing a command.",
         {{"topic", OneOf{{"filter", "encoder", "decoder", "muxer", "demuxer", "search"}}, Required,
           "What to read: a filter, encoder, decoder, muxer or demuxer by name, or a search of the filters "
           "and encoders by keyword."},
          {"name", Text, Required,
           "The exact name (e.g. loudnorm, libx264), or the keyword for topic search."}}},
        {recipe,
         "Read a tested recipe before writing an ffmpeg command: its parameters, their defaults, and the "
         "command the installed ffmpeg runs.",
         {{"id", Text, Required,
           "The recipe's id, exactly as the prompt's list gives it (audio.loudnorm, subs.burn…)."}}},
        {analyze,
         "Measure the loaded video with ffmpeg's detectors and get timestamps or values back. Read-only, "
         "answered during this turn.",
         {{"kind", OneOf{{"silences", "scenes", "black", "freeze", "loudness", "crop"}}, Required,
           "What to measure: silences, scenes (cuts), black (black spans), freeze (frozen picture), loudness "
           "(LUFS, range, true peak), crop (black bars)."},
          {"start", Text, Optional, "Where to start, HH:MM:SS(.mmm); the beginning by default."},
          {"end", Text, Optional, "Where to stop, HH:MM:SS(.mmm); the end by default."},
          {"threshold", Number, Optional,
           "silences: noise floor in dB (-35, -90..-10); scenes: score 1..100 (10); black: pixel threshold "
           "0.01..1 (0.10); freeze: noise in dB (-60, -90..-20)."},
          {"min_duration", Number, Optional,
           "Shortest span kept, in seconds: silences 0.5, black 0.5, freeze 2."}}},
        {look_at,
         "Look at frames of the loaded video at chosen instants, or at a contact sheet of a range, without "
         "moving the player.",
         {{"times", Texts, Optional,
           "Up to 6 instants, HH:MM:SS(.mmm), one image each. Without times, a contact sheet of start..end "
           "is made instead."},
          {"start", Text, Optional, "Contact sheet: where the range starts; the beginning by default."},
          {"end", Text, Optional, "Contact sheet: where the range ends; the end by default."},
          {"count", Integer, Optional, "Contact sheet: how many tiles, 4..16 (9)."}}},
        {read_transcript,
         "Read what is said in the video from its subtitle file, with each cue's timestamps.",
         {{"file", Text, Optional,
           "A .srt, .vtt, .ass or .ssa file of the video's folder; by default the subtitle file named after "
           "the video."},
          {"start", Text, Optional, "Only the cues from this time, HH:MM:SS(.mmm)."},
          {"end", Text, Optional, "Only the cues until this time, HH:MM:SS(.mmm)."},
          {"query", Text, Optional,
           "Only the cues containing these words (case ignored, at most 64 characters)."}}}};
    return table;
}

// Takes any type with a name, a description and parameters, which is how ToolSpec and
// actions::ActionSpec share it.
template <class Spec> Json definition(Spec const& spec) {
    return schema::tool_definition(spec.name, spec.description, spec.parameters);
}

template <class Wanted> std::vector<Json> definitions(Wanted const& wanted) {
    std::vector<Json> list;
    for (ToolSpec const& tool : read_only_tools())
        if (wanted(tool.name)) list.push_back(definition(tool));
    return list;
}

} // namespace

std::vector<Json> action_tools() {
    std::vector<Json> list;
    // The template argument is spelled out because transform takes a function here, from which
    // Spec could not be deduced.
    std::ranges::transform(actions::all(), std::back_inserter(list), definition<actions::ActionSpec>);
    return list;
}

// These two need no loaded video. As offers refuses both names, they don't turn up a second time
// when the loop adds read_only_tool_specs to this list.
std::vector<Json> knowledge_tools() {
    return definitions([](std::string_view tool) { return tool == ffmpeg_help || tool == recipe; });
}

std::vector<Json> read_only_tool_specs(perception::PerceptionContext const& context) {
    return definitions([&](std::string_view tool) { return offers(context, tool); });
}

// With ffmpeg and a video, but a model that takes no images, analyze and read_transcript remain
// and look_at drops out. An action's name gives false, and the loop then goes on to treat the call
// as an action.
bool offers(perception::PerceptionContext const& context, std::string_view tool) {
    // Stands before the test for ffmpeg because a transcript is offered without it.
    if (tool == read_transcript) return true;
    if (!context.ffmpeg) return false;
    return tool == analyze || (tool == look_at && context.has_video && context.accepts_images);
}

} // namespace aiselkwin_core::chat::tools
