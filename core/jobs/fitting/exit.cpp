#include "core/base/timecode.h"
#include "core/ffmpeg/assemble/text.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>

namespace aiselkwin_core::jobs::fitting {

namespace reading = ffmpeg::reading;

namespace {

using ffmpeg::flow::Length;

bool lies_on_film(ffmpeg::flow::Step const& step) {
    return step.filter.name == "overlay" && step.gets.size() == 2 && step.gets.front().from == "0";
}

// ffmpeg goes on with the last picture until all that lies on it has ended.
bool goes_on_behind_film(Command const& command, std::span<Length const> lengths) {
    return std::ranges::any_of(command.options, [&](auto const& option) {
        return reading::holds_graph(option) &&
               std::ranges::any_of(ffmpeg::flow::follow(*option.value, lengths).steps, [](auto const& step) {
                   return lies_on_film(step) && (!step.gets[1].end || step.gets[1].end > step.gets[0].end);
               });
    });
}

} // namespace

void let_film_go_on(Command& command, Film const& film) {
    auto const lengths = command.lengths(film);
    for (auto& option : command.options) {
        if (!reading::holds_graph(option)) continue;
        for (auto const& step : ffmpeg::flow::follow(*option.value, lengths).steps) {
            bool const has_still = std::ranges::count(step.gets, Length(0), &ffmpeg::flow::Stream::end) > 0;
            for (auto const& parameter : step.filter.params)
                if (parameter.key == "shortest" && parameter.value == "1" &&
                    (has_still || (lengths.front() && lies_on_film(step))))
                    (*option.value)[parameter.end - 1] = '0';
        }
    }
}

void end_as_asked(Command& command, Film const& film) {
    auto const& options = command.options;
    auto const lengths = command.lengths(film);
    bool const is_cut_off = std::ranges::count(options, "-shortest", &ffmpeg::gate::WrittenOption::name) > 0;
    if (!command.read.length && !((is_cut_off || goes_on_behind_film(command, lengths)) && film.video_codec))
        return;
    auto const streams = reading::made_streams(options, lengths);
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
