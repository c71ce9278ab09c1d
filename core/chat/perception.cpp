/*
 * Gathers what the perception tools need for a turn and sends each call to its tool by name.
 * context_for_turn condenses the probed media into a context that later calls share. For a call,
 * status_notice yields what to show and run_perception_tool does the work, handing the turn's
 * budget to analyze and look_at but not to read_transcript. Both parse the raw arguments
 * themselves, so neither relies on the other having run.
 */
#include "core/chat/perception.h"

#include "core/base/json.h"
#include "core/chat/perception/tools.h"
#include "core/chat/tools/catalog.h"
#include "core/providers/tool_calls.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::perception {

PerceptionContext context_for_turn(ffmpeg::probe::MediaInfo const& media,
                                   std::optional<std::filesystem::path> ffmpeg,
                                   std::shared_ptr<ffmpeg::catalog::Catalog const> catalog,
                                   bool accepts_images) {
    auto const& subtitles = media.subtitle_tracks;
    // Picture tracks are skipped but still counted: with a picture track first and a text track
    // second, own_text is 1.
    auto const text = std::ranges::find_if_not(subtitles, &ffmpeg::probe::MediaTrack::shows_pictures);
    return {.video = media.path,
            .ffmpeg = std::move(ffmpeg),
            .duration = media.duration,
            .catalog = std::move(catalog),
            .has_video = media.video_codec.has_value(),
            .width = ffmpeg::probe::display_size(media).width,
            .square = media.sample_aspect == 1,
            .sounds = ffmpeg::probe::readable_sounds(media),
            .accepts_images = accepts_images,
            .own_text = text == subtitles.end() ? std::nullopt
                                                : std::optional<std::size_t>(text - subtitles.begin())};
}

PerceptionStatus status_notice(providers::ToolCall const& call) {
    // Broken arguments count as an empty object here, since a notice is due anyway;
    // run_perception_tool is what reports them.
    auto const arguments = providers::read_arguments(call.arguments).value_or(Json::object());
    if (call.name == tools::analyze) {
        auto const kind = analysis_kind(arguments);
        return Analyzing{kind ? ffmpeg::detect::spec_of(*kind).name : "unknown"};
    }
    if (call.name == tools::look_at) {
        auto const* const times = json::member(arguments, "times");
        bool const chosen = times && times->is_array() && !times->empty();
        // Without chosen times the count decides, so a call with neither announces 9 images; a
        // longer list of times is capped at most_times.
        return Looking{chosen ? std::min(times->size(), most_times) : request_count(arguments)};
    }
    return ReadingTranscript{};
}

PerceptionAnswer run_perception_tool(PerceptionContext const& context, providers::ToolCall const& call,
                                     PerceptionBudget& budget, CancelToken const& token) {
    auto const arguments = providers::read_arguments(call.arguments);
    if (!arguments) return {.text = "error: the arguments are not a JSON object"};
    if (context.out_of_sight) return {.text = "error: " + *context.out_of_sight};
    // Any other name falls through to read_transcript, as it does in status_notice, so a new tool
    // needs a branch in both.
    auto answer = call.name == tools::analyze   ? analyze(context, *arguments, budget, token)
                  : call.name == tools::look_at ? look_at(context, *arguments, budget, token)
                                                : read_transcript(context, *arguments);
    return answer ? *std::move(answer) : PerceptionAnswer{.text = std::move(answer.error())};
}

} // namespace aiselkwin_core::chat::perception
