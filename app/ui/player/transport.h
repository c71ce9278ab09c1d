#pragma once

// The bar under the picture: buttons, the position between its two times, tracks and volume. It draws what it
// is given and tells what the user wants; it never touches the player.

#include "app/gui/ui.h"
#include "app/session/transport_command.h"

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace AiSelkwin::ui {

using session::TransportCommand;

struct TimelineMark { // a moment, or a span with an end
    aiselkwin_core::Duration start;
    std::optional<aiselkwin_core::Duration> end{};
};

namespace transport {

using namespace session::transport;

struct TransportSnapshot {
    Duration position;
    Duration duration; // zero: unknown
    std::optional<Duration> in_marker{}, out_marker{};
    bool playing = false;
    std::uint8_t volume = 80;
};

struct TransportTracks {
    std::vector<std::string> audio_labels{};
    std::size_t current_audio = 0;
    std::vector<std::string> subtitle_labels{};
    std::optional<std::size_t> selected_subtitle{};
};

// From a press on the position until its release.
struct PositionDrag {
    gui::Point pressed_at;
    std::optional<Duration> snapped; // to a mark, until the pointer leaves the place of the press
    Duration target;
    gui::Instant resting_since;
    std::optional<Duration> sent;
};

// Small pictures of the whole video, evenly spread over it, row by row.
struct PreviewSheet {
    gui::Texture pictures;
    std::uint64_t count = 0;
    std::uint64_t columns = 0;
    [[nodiscard]] gui::Rect part_at(double fraction) const; // of the sheet
};

struct TransportState {                         // what lasts between frames
    std::vector<TimelineMark> timeline_marks{}; // by their starts
    std::optional<PreviewSheet> sheet{};
    std::optional<PositionDrag> drag{};
    std::optional<std::uint8_t> volume_drag{};
    std::optional<std::uint8_t> volume_before_mute{};
    std::optional<std::uint8_t> volume_to_store{}; // the user has settled on it

    // Silence, or what was heard before it.
    std::uint8_t toggle_mute(std::uint8_t volume);
};

struct SetVolume {
    std::uint8_t percent = 0;
};
using TransportEvent = std::variant<TransportCommand, SetVolume>;

// In as many rows as the width asks for, or squeezed into one where there is no height for more. The menus
// become as wide as their texts where the position has room to spare, and as their usual one, `least_menu`,
// where it has any.
struct TransportLayout {
    float volume_width = 90;
    float height = 34;
    float menu_width = 130;
    bool slider_own_row = false;
    bool menus_own_row = false;
};
TransportLayout transport_geometry(float width, float time_width, std::size_t audio_tracks,
                                   float room = std::numeric_limits<float>::infinity(), float wanted_menu = 0,
                                   float least_menu = 0);
float bar_height(gui::Context& context, float width, TransportSnapshot const& snapshot,
                 TransportTracks const& tracks);

std::vector<TransportEvent> show(gui::Ui& ui, TransportState& state, TransportSnapshot const& snapshot,
                                 TransportTracks const& tracks);

} // namespace transport
} // namespace AiSelkwin::ui
