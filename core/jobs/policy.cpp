/*
 * Sorts a proposed command into one of three answers. No video means a refusal, a batch goes to
 * the batch planner, and the rest must read the loaded video and pass the gate before it becomes
 * runnable.
 */
#include "core/jobs/policy.h"

#include "core/base/text.h"
#include "core/safety.h"

#include <algorithm>
#include <string_view>
#include <system_error>

namespace aiselkwin_core::chat::policy {

namespace {

namespace gate = ffmpeg::gate;

bool means_loaded_video(std::string_view input, std::filesystem::path const& video) {
    constexpr std::string_view placeholders[] = {"", "{current_file}", "{input_file}", "{input}"};
    input = text::trim(input);
    if (std::ranges::find(placeholders, input) != std::end(placeholders)) return true;
    // The yes comes from the error: a path that resolves is some other file, and one refused for
    // another reason is not the video either.
    auto const found = safety::resolve_in_folder(video, input, safety::Folders::OfTheVideo);
    return !found && found.error() == safety::PathRefusal::LoadedVideo;
}

} // namespace

FfmpegCheck check_ffmpeg_action(jobs::ProposedCommand const& command,
                                std::optional<std::filesystem::path> const& video,
                                ffmpeg::catalog::Catalog const& catalogue) {
    auto const& action = command.action;
    if (!video) return Refused{"no video is loaded: there is nothing to give ffmpeg"};
    // Batches branch off before the input check below, so `action.input` is not compared with the
    // video for them.
    if (!action.batch.empty()) {
        auto plan = jobs::batch::plan_batch(command, *video, catalogue);
        return plan ? FfmpegCheck(*std::move(plan)) : Refused{std::move(plan).error()};
    }
    if (action.input && !means_loaded_video(*action.input, *video))
        return Refused{
            "the input must be the loaded video; a companion file goes as -i inside \"arguments\", and to "
            "work on another video open it first: open_video"};

    auto checked = jobs::pass_gate(command, *video, catalogue);
    if (!checked) return std::move(checked).error();
    std::error_code error;
    // Numbered outputs have a pattern for a path, so only a single one is looked up. It must
    // happen before `checked` is moved from.
    bool const replaces =
        checked->output_kind == gate::OutputKind::Single && std::filesystem::exists(checked->output, error);
    return Runnable{*std::move(checked), replaces};
}

} // namespace aiselkwin_core::chat::policy
