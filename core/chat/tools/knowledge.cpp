/*
 * Answers the model's questions about the installed ffmpeg in plain text. Both answers read the
 * call's arguments first and turn a failure into an error text, so that the turn can go on and the
 * model can call again. Help draws on the whole catalog, recipes on a copy from which doubtful
 * hardware encoders are gone.
 */
#include "core/chat/tools/knowledge.h"

#include "core/base/json.h"
#include "core/chat/tools/recipes.h"
#include "core/ffmpeg/allow/encoders.h"
#include "core/ffmpeg/help.h"
#include "core/ffmpeg/hw.h"
#include "core/providers/tool_calls.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::tools {

namespace {

constexpr char const* no_object = "error: the arguments are not a JSON object";

// An ffmpeg lists hardware encoders whether or not the machine can run them. Only those that were seen
// working are worth recommending.
ffmpeg::catalog::Catalog what_works(FfmpegToolContext const& context) {
    // A copy, because the context's catalog is shared and const.
    auto catalog = *context.catalog;
    // With nothing cached, no hardware encoder counts as working, and a recipe has to fall back on
    // a software variant.
    auto const working = ffmpeg::hw::cached_encoders(context.ffmpeg, catalog.encoders)
                             .value_or(ffmpeg::hw::HardwareEncoders());
    std::erase_if(catalog.encoders, [&](ffmpeg::catalog::Entry const& encoder) {
        auto const* const known = ffmpeg::allow::encoders::find(encoder.name);
        // An encoder that the allow list doesn't know stays in, as does a software one.
        return known && known->hardware && std::ranges::find(working, encoder.name) == working.end();
    });
    return catalog;
}

} // namespace

std::string help_answer(FfmpegToolContext const& context, providers::ToolCall const& call,
                        CancelToken const& token) {
    auto const arguments = providers::read_arguments(call.arguments);
    if (!arguments) return no_object;
    auto const topic = json::as_text(json::member(*arguments, "topic")).value_or("");
    auto const name = json::as_text(json::member(*arguments, "name"));
    auto answer = ffmpeg::catalog::help_answer(context.ffmpeg, *context.catalog, topic, name, token);
    return answer ? *std::move(answer) : "error: " + text_of(answer.error());
}

std::string recipe_answer(FfmpegToolContext const& context, providers::ToolCall const& call) {
    auto const arguments = providers::read_arguments(call.arguments);
    if (!arguments) return no_object;
    auto const id = json::as_text(json::member(*arguments, "id"));
    if (!id) return R"(error: expected the recipe's id, for example {"id": "audio.loudnorm"})";
    return render_recipe(*id, what_works(context));
}

} // namespace aiselkwin_core::chat::tools
