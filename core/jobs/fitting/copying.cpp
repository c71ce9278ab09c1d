#include "core/base/path_parts.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace reading = ffmpeg::reading;

bool copies_picture(Command const& command) {
    auto const arguments = command.output_arguments();
    return command.makes_film() && reading::copies_video(arguments) && reading::keeps_video(arguments);
}

// Such an option means other moments once ffmpeg reads the film from elsewhere.
bool reckons_with_film_time(ffmpeg::gate::WrittenOption const& option) {
    return option.name == "-copyts" || reading::holds_graph(option);
}

} // namespace

void begin_at_key_frame(Command& command, Film const&) {
    auto const options = command.written();
    auto const start = reading::last_time(options, "-ss");
    if (!copies_picture(command) || !start || start->negative) return;
    // From the film's beginning there is nothing to seek, yet ffmpeg would drop what comes before the second key frame.
    bool const moves = !start->size.is_zero();
    if (moves && (!command.inputs.empty() || std::ranges::any_of(options, reckons_with_film_time))) return;
    command.seek_in_film();
}

void hide_lead_in(Command& command, Film const&) {
    constexpr std::string_view hiding[] = {"mp4", "mov", "m4a"};
    constexpr std::string_view shifts[] = {"make_zero", "2", "make_non_negative", "1"};
    auto const copied = reading::copied_streams(command.written());
    if ((!copied.video && !copied.audio) ||
        std::ranges::count(hiding, path_parts::lower_extension(command.output)) == 0)
        return;
    std::erase_if(command.options, [&](Option const& option) {
        return option.name == "-avoid_negative_ts" &&
               std::ranges::count(shifts, option.value.value_or("")) > 0;
    });
}

} // namespace aiselkwin_core::jobs::fitting
