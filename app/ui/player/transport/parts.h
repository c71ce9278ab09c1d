#pragma once

// What the transport bar is made of: its round-cornered buttons, its sliders and its two times.

#include "app/ui/player/transport.h"

#include <span>
#include <string>
#include <string_view>

namespace AiSelkwin::ui::transport {

enum class Icon : std::uint8_t { Play, Pause, Stop, Rewind, Forward, Speaker, SpeakerMuted };

gui::Response transport_button(gui::Ui const& ui, gui::Rect rect, std::string_view salt, Icon icon,
                               std::string_view label);

struct TimeTexts {
    std::string elapsed, total; // of the same shape: "01:15" and "01:40"
};
TimeTexts time_text(Duration position, Duration duration);
std::string clock_text(Duration time, bool with_hours);
inline constexpr gui::TextStyle time_style = gui::strong(13);
float time_width(gui::Context& context, TimeTexts const& times); // one of them, however its digits change

struct SliderParams {
    std::string name;
    std::string value_text; // for those who do not see it
    gui::Range range;
    bool enabled = true;
};
struct SliderOutcome {
    gui::Response response;
    std::optional<double> pointed; // by the pointer, while it is held or at its release
    std::optional<double> typed;   // by the keyboard or a screen reader
};
SliderOutcome slider(gui::Ui const& ui, gui::Rect rect, SliderParams const& params);
// The part of its rectangle that stands for the range: the thumb overhangs at both ends.
struct Track {
    float left = 0, width = 0, middle = 0; // the height of its middle
    explicit Track(gui::Rect slider);
    [[nodiscard]] double fraction_at(float x) const;
    [[nodiscard]] float x_of(Duration time, Duration whole) const;
};

// The position, with the marks and markers on it and a look at the place under the pointer. What it gives are
// the places to go to.
std::vector<Duration> position_slider(gui::Ui const& ui, gui::Rect rect, TransportState& state,
                                      TransportSnapshot const& snapshot, TimeTexts const& times);
std::optional<Duration> snap_to_mark(std::span<TimelineMark const> marks, gui::Rect slider, Duration duration,
                                     gui::Point pointer);

} // namespace AiSelkwin::ui::transport
