#include "core/base/timecode.h"
#include "core/ffmpeg/assemble/text.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>

namespace aiselkwin_core::jobs::fitting {

namespace reading = ffmpeg::reading;

void end_as_asked(Command& command, Film const& film) {
    auto const& options = command.options;
    bool const is_cut_off = std::ranges::count(options, "-shortest", &ffmpeg::gate::WrittenOption::name) > 0;
    // ffmpeg goes on with the last picture until the longer one ends.
    bool const lies_on_another = command.uses({"overlay"}) && command.adds_any({media::MediaKind::Video});
    if (!command.read.length && !((is_cut_off || lies_on_another) && film.video_codec)) return;
    auto const length_of_film = film.duration.is_zero() ? std::nullopt : std::optional(film.duration);
    auto const streams = reading::made_streams(options, command.read.within(length_of_film));
    // A "-t" beside a part that is joined with another film is the part's own.
    if (command.read.length && !streams.empty() && streams.front().from.empty())
        return command.remove({"-t", "-to"});
    if (streams.empty() || streams.front().from != "0" || !streams.front().end) return;
    if (!command.read.length && streams.front().kind != ffmpeg::flow::Kind::Picture) return;

    auto length = Duration::of_seconds(*streams.front().end).value_or(Duration::longest());
    // Else the output's "-t" is the part's own.
    if (!command.read.length) length = reading::stretch(options).within(length);
    auto const asked = reading::last_time(options, "-t");
    command.remove({"-shortest"});
    if (asked && asked->size.milliseconds() == length.milliseconds()) return;
    command.remove({"-t", "-to"});
    command.options.push_back({"-t", media::timecode::format_hms_millis(length)});
}

void keep_rate(Command& command, Film const& film) {
    using ffmpeg::flow::Kind;
    auto const usual = ffmpeg::joining_rate(film);
    std::string const chosen(reading::last_value(command.options, "-r").value_or(""));
    if ((!usual && chosen.empty()) || !command.makes_film() || command.times_pictures()) return;
    bool is_filtered = false;
    for (auto& option : command.options) {
        bool const is_own = reading::holds_filters_of(Kind::Picture, option);
        if (!is_own && !reading::holds_complex_graph(option)) continue;
        option.value = ffmpeg::flow::with_rate(*option.value, ffmpeg::assemble::fps_text(usual), chosen);
        is_filtered |= is_own;
    }
    bool const encodes = reading::used_streams(command.options).video == reading::Use::Encoded;
    if (!chosen.empty() && !is_filtered && encodes) command.options.push_back({"-vf", "fps=" + chosen});
}

} // namespace aiselkwin_core::jobs::fitting
