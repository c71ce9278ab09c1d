#include "core/base/timecode.h"
#include "core/ffmpeg/assemble/text.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>

namespace aiselkwin_core::jobs::fitting {

namespace reading = ffmpeg::reading;

void end_as_asked(Command& command, Film const& film) {
    auto const options = command.written();
    bool const is_cut_off = std::ranges::count(options, "-shortest", &ffmpeg::gate::WrittenOption::name) > 0;
    if (!command.part && !(is_cut_off && film.video_codec)) return;
    auto const read = film.duration.is_zero() ? command.part : std::optional(command.read_of(film.duration));
    auto const streams = reading::made_streams(options, read);
    if (streams.empty() || streams.front().from != "0" || !streams.front().end) return;
    if (!command.part && streams.front().kind != ffmpeg::flow::Kind::Picture) return;

    auto length = Duration::of_seconds(*streams.front().end).value_or(Duration::longest());
    // Else the output's "-t" is the part's own.
    if (!command.part)
        length = reading::stretch({.output_options = command.output_arguments()}).within(length);
    auto const asked = reading::last_time(options, "-t");
    command.remove({"-shortest"});
    if (asked && asked->size.milliseconds() == length.milliseconds()) return;
    command.remove({"-t", "-to"});
    command.options.push_back({"-t", media::timecode::format_hms_millis(length)});
}

void keep_rate(Command& command, Film const& film) {
    auto const usual = ffmpeg::joining_rate(film);
    if (!usual || !command.makes_film() || command.times_pictures()) return;
    std::string const rate(
        reading::last_value(command.written(), "-r").value_or(ffmpeg::assemble::fps_text(usual)));
    for (auto& [name, value] : command.options)
        if (reading::holds_complex_graph({name, value}) ||
            reading::holds_filters_of(ffmpeg::flow::Kind::Picture, {name, value}))
            value = ffmpeg::flow::with_rate(*value, rate);
}

} // namespace aiselkwin_core::jobs::fitting
