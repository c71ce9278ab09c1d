/*
 * Lays out one frame of the bar, paints it and collects what the user asked for as a list of
 * events. `show` builds a short-lived Bar, which measures the time texts, has `transport_geometry`
 * choose widths and rows, turns those into rectangles and runs its sections in Tab order. Each
 * section paints itself and appends to `events_`, which goes back to the caller at the end.
 * Whatever must outlast the frame, such as a drag or the volume from before muting, lives in
 * TransportState and is changed in place. `bar_height` asks the same geometry for the height
 * alone.
 */
#include "app/ui/player/transport.h"

#include "app/ui/look/drop_down.h"
#include "app/ui/look/theme.h"
#include "app/ui/player/transport/parts.h"
#include "core/base/numbers.h"
#include "core/i18n.h"
#include "core/player/sound_feed.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace AiSelkwin::ui::transport {

using aiselkwin_core::i18n::tr;
using gui::Rect;

namespace {

constexpr float row_height = 34, row_pitch = 40;
constexpr float button_pitch = 40;
// The fourth button ends at 3 * 40 + 34 = 154, so these 168 pixels already hold a gap of 14 after
// the buttons.
constexpr float buttons_width = 4 * button_pitch + 8;
constexpr float block_gap = 14; // between the buttons, the position, the menus and the volume
constexpr float time_gap = 10;  // beside the position slider
constexpr float menu_gap = 6, mute_gap = 6;
constexpr float usual_menu = 130, widest_menu = 240;
constexpr float least_volume = 60;
// Below the first of these the position leaves the buttons' row; the second is what a bar squeezed
// into one row tries to leave it; beyond the third, spare width goes to the menus.
constexpr float least_slider = 200, least_slider_with_menus = 80, roomy_slider = 400;

// Where the parts of the bar go.
struct Places {
    Rect bar;
    float top; // of the first row

    Rect row(int number) const {
        float const y = top + static_cast<float>(number) * row_pitch;
        return {bar.left, y, bar.right, y + row_height};
    }
};

// The gaps lie only between menus: two of 130 take 266, a single one just 130.
float menus_width(float each, float count) {
    return each * count + menu_gap * (count - 1);
}

// Clamps before narrowing, so a value outside 0 to 100 cannot wrap around in eight bits.
std::uint8_t percent(double value) {
    return aiselkwin_core::numbers::saturate<std::uint8_t>(std::clamp(std::round(value), 0.0, 100.0));
}

// Keeps references to its arguments, so it must not outlive the call that made it.
class Bar {
public:
    Bar(gui::Ui& ui, TransportState& state, TransportSnapshot const& snapshot, TransportTracks const& tracks)
        : ui_(ui), state_(state), snapshot_(snapshot), tracks_(tracks) {}

    std::vector<TransportEvent> show() {
        // During a drag the elapsed time is that of the drag's target. It is read before the
        // slider handles this frame's input, so it shows the target as the previous frame left it.
        auto const times =
            time_text(state_.drag ? state_.drag->target : snapshot_.position, snapshot_.duration);
        float const times_width = time_width(ui_.context(), times);
        // Two menu widths go in: the one that fits the longest entry of any menu, and the one that
        // fits the entry for no subtitles, which is granted earlier when space is short.
        auto const layout = transport_geometry(ui_.rect().width(), times_width, tracks_.audio_labels.size(),
                                               ui_.rect().height(), wanted_menu_width(),
                                               widgets::dropdown_width(ui_.context(), no_subtitles()));
        // Centres the rows in the given height; when they are taller than it, they start at its
        // top and not above it.
        Places const places{ui_.rect(),
                            ui_.rect().top + std::max(0.f, (ui_.rect().height() - layout.height) / 2)};
        // A position with its own row takes row 0 and pushes the buttons to row 1. Menus with
        // their own row then come in row 2, since the geometry sets `menus_own_row` only together
        // with `slider_own_row`.
        int const controls_row = layout.slider_own_row ? 1 : 0;
        Rect const controls = places.row(controls_row);
        // Counted from the right edge: the volume slider, the mute button with its gap, then the
        // gap that parts them from the menus.
        float const controls_end = controls.right - layout.volume_width - mute_gap - row_height - block_gap;
        Rect menus = layout.menus_own_row ? places.row(controls_row + 1) : controls;
        if (!layout.menus_own_row) menus.right = controls_end;
        // Menus are placed from the right, so their left edge, which also bounds a position in the
        // same row, follows from their total width.
        menus.left = menus.right - menus_width(layout.menu_width, has_audio_menu() ? 2 : 1);

        Rect position = places.row(0);
        if (!layout.slider_own_row) {
            position.left += buttons_width;
            position.right = menus.left - block_gap;
        }

        // Tab goes as the eye does: by rows, from left to right.
        if (layout.slider_own_row) show_position(position, times, times_width);
        show_buttons(controls);
        if (!layout.slider_own_row) show_position(position, times, times_width);
        if (!layout.menus_own_row) show_menus(menus, layout.menu_width);
        show_volume(controls, layout.volume_width);
        if (layout.menus_own_row) show_menus(menus, layout.menu_width);
        // The move leaves `events_` empty, so a Bar serves for one call of `show`.
        return std::move(events_);
    }

private:
    void command(TransportCommand wanted) { events_.emplace_back(std::move(wanted)); }

    void show_buttons(Rect row) {
        Rect place = Rect::at(row.corner(), {row_height, row_height});
        // Each call paints a button and moves `place` on by one pitch, so the order of the calls
        // is the order on the screen. Play and Pause share the salt "toggle" and the first place,
        // and only one of them is painted in a frame.
        auto const clicked = [&](std::string_view salt, Icon icon, std::string_view label) {
            bool const was = transport_button(ui_, place, salt, icon, tr(label)).clicked;
            place = place.moved({button_pitch, 0});
            return was;
        };
        if (snapshot_.playing ? clicked("toggle", Icon::Pause, "Player.Pause")
                              : clicked("toggle", Icon::Play, "Player.Play"))
            command(Toggle{});
        if (clicked("stop", Icon::Stop, "Player.Stop")) command(Stop{});
        if (clicked("rewind", Icon::Rewind, "Player.Rewind")) command(Rewind{});
        if (clicked("forward", Icon::Forward, "Player.Forward")) command(Forward{});
    }

    // While the slider is held, `volume_drag` keeps the chosen value and takes precedence over the
    // snapshot, which may still carry the old one. The first frame without a hold empties it and
    // puts the final volume into `volume_to_store`; a key press or a bare click stores at once.
    void show_volume(Rect row, float width) {
        auto volume = state_.volume_drag.value_or(snapshot_.volume);
        Rect const place{row.right - width, row.top, row.right, row.bottom};
        Rect const mute = Rect::at({place.left - mute_gap - row_height, row.top}, {row_height, row_height});
        if (transport_button(ui_, mute, "mute", volume > 0 ? Icon::Speaker : Icon::SpeakerMuted,
                             tr(volume > 0 ? "Player.Mute" : "Player.Unmute"))
                .clicked) {
            // Done before the slider is painted, so that the slider shows the new volume in the
            // same frame.
            volume = state_.toggle_mute(volume);
            events_.emplace_back(SetVolume{volume});
        }

        auto const outcome = slider(ui_, place,
                                    {.name = std::string(tr("Player.Volume")),
                                     .value_text = fmt::format("{} %", volume),
                                     .range = {.value = double(volume), .maximum = 100, .step = 5}});
        // The pointer wins over the keys. An event is sent only if the rounded percentage changes:
        // pointing at 42.4 while 42 is shown sends nothing.
        if (auto const wanted = outcome.pointed ? outcome.pointed : outcome.typed) {
            auto const chosen = percent(*wanted);
            if (chosen != volume) events_.emplace_back(SetVolume{chosen});
            volume = chosen;
        }
        // It is worth keeping once the slider has been let go.
        if (outcome.response.held)
            state_.volume_drag = volume;
        else if (std::exchange(state_.volume_drag, {}) || outcome.pointed || outcome.typed)
            state_.volume_to_store = volume;
    }

    bool has_audio_menu() const { return tracks_.audio_labels.size() > 1; }

    // The audio menu starts at the left edge of `row` and the subtitles end at its right edge.
    // Without an audio menu the row is just one menu wide, so the subtitles fill it.
    void show_menus(Rect row, float width) {
        if (has_audio_menu()) {
            Rect const place = Rect::at(row.corner(), {width, row_height});
            if (auto const picked =
                    menu(place, "Player.AudioTrack", tracks_.current_audio, tracks_.audio_labels))
                command(AudioTrack{*picked});
        }
        show_subtitles(Rect::at({row.right - width, row.top}, {width, row_height}));
    }

    // Both menus get the same width, so the wider of the two decides.
    float wanted_menu_width() const {
        float const subtitles = widgets::dropdown_width(ui_.context(), subtitle_entries());
        if (!has_audio_menu()) return subtitles;
        return std::max(subtitles, widgets::dropdown_width(ui_.context(), tracks_.audio_labels));
    }

    static std::vector<std::string> no_subtitles() { return {std::string(tr("Player.SubtitlesNone"))}; }
    // The order matters to `show_subtitles`, which reads the index: first no subtitles, then the
    // tracks, last the entry that loads a file.
    std::vector<std::string> subtitle_entries() const {
        std::vector<std::string> entries = no_subtitles();
        entries.insert(entries.end(), tracks_.subtitle_labels.begin(), tracks_.subtitle_labels.end());
        entries.emplace_back(tr("Player.SubtitleLoad"));
        return entries;
    }

    void show_subtitles(Rect place) {
        auto const entries = subtitle_entries();
        auto const& selected = tracks_.selected_subtitle;
        // Track indices are shifted by one because entry 0 stands for none. With two tracks the
        // entries are 0 to 3: picking 2 selects track 1, picking 0 sends an empty Subtitle, and
        // picking 3 asks to load.
        auto const picked = menu(place, "Player.Subtitles", selected ? *selected + 1 : 0, entries);
        if (!picked) return;
        if (*picked + 1 == entries.size())
            command(LoadSubtitle{});
        else
            command(Subtitle{*picked > 0 ? std::optional(*picked - 1) : std::nullopt});
    }

    // Gives an index only if it differs from the selected one, so choosing the current entry again
    // sends no command.
    std::optional<std::size_t> menu(Rect place, std::string_view label, std::size_t selected,
                                    std::vector<std::string> const& entries) {
        gui::Ui area = ui_.child(place, label);
        auto const picked = widgets::dropdown_list(area, tr(label), selected, entries, place.width());
        return picked == selected ? std::nullopt : picked;
    }

    void show_position(Rect row, TimeTexts const& times, float width) {
        auto const& palette = theme::palette_for(ui_.context());
        // Centres the text in a slot of fixed width, so that changing digits do not move the
        // slider beside it.
        auto const write = [&](std::string const& text, float left, gui::Colour ink) {
            auto const line = ui_.layout(text, time_style);
            ui_.painter().text({left + (width - line.width()) / 2, row.centre().y - line.height() / 2}, line,
                               ink);
        };
        write(times.elapsed, row.left, palette.ink_1);
        write(times.total, row.right - width, palette.ink_3);
        float const left = row.left + width + time_gap;
        // In a row too narrow for both times and their gaps, the slider shrinks to zero width
        // instead of getting its right edge left of its left one.
        Rect const place{left, row.top, std::max(left, row.right - width - time_gap), row.bottom};
        for (Duration const target : position_slider(ui_, place, state_, snapshot_, times))
            command(Seek{target});
    }

    gui::Ui& ui_;
    TransportState& state_;
    TransportSnapshot const& snapshot_;
    TransportTracks const& tracks_;
    std::vector<TransportEvent> events_;
};

} // namespace

// Muting at 65 remembers 65 and returns 0; the next call returns 65 and forgets it. At 0 with
// nothing remembered, the default volume comes back. Either way the result is also left in
// `volume_to_store`.
std::uint8_t TransportState::toggle_mute(std::uint8_t volume) {
    auto const before = std::exchange(volume_before_mute, {});
    if (volume > 0) volume_before_mute = volume;
    volume = volume > 0 ? 0 : before.value_or(aiselkwin_core::player::default_volume);
    volume_to_store = volume;
    return volume;
}

// Tries one row first, then two or three, and falls back to a squeezed single row if those are
// higher than `room`. Whether one row will do is judged with menus of the usual width, so the
// wanted widths never change the number of rows.
TransportLayout transport_geometry(float width, float time_width, std::size_t audio_tracks, float room,
                                   float wanted_menu, float least_menu) {
    float const menus = audio_tracks > 1 ? 2 : 1; // subtitles can always be loaded
    auto const left_by = [&](float beside) {
        return width - buttons_width - beside - block_gap - 2 * time_gap;
    };
    TransportLayout layout;
    // The volume gives way first, pixel by pixel, down to 60. At a width of 600 with times of 40,
    // 268 pixels are left where 280 are needed, so it becomes 78.
    layout.volume_width = std::clamp(90 - std::max(0.f, 2 * time_width + least_slider - left_by(usual_menu)),
                                     least_volume, 90.f);
    float const free = left_by(mute_gap + layout.volume_width + row_height) - 2 * time_width;
    float const for_menus = free - block_gap - menu_gap * (menus - 1);
    // Also keeps the upper bound of the later clamps from falling below `usual_menu`, as the
    // default of 0 would.
    wanted_menu = std::clamp(wanted_menu, usual_menu, widest_menu);
    if (float const slider = for_menus - usual_menu * menus; slider >= least_slider) {
        // Menus grow towards `least_menu` as long as the slider keeps 200, and further only with
        // what it has beyond 400. At a width of 1000, with times of 40 and one menu, the slider
        // would have 444; a menu that wants 200 becomes 174 and the slider keeps 400.
        float const for_usual_text = std::min(least_menu - usual_menu, (slider - least_slider) / menus);
        layout.menu_width = std::clamp(usual_menu + std::max((slider - roomy_slider) / menus, for_usual_text),
                                       usual_menu, wanted_menu);
        return layout;
    }

    // The position goes above the rest, over the whole width. Menus that are too many beside the buttons go below.
    TransportLayout rows{.height = row_height + row_pitch, .slider_own_row = true};
    // The reverse of `menus_width`: a total of 266 for two menus gives 130 each.
    auto const each = [&](float all) { return (all - menu_gap * (menus - 1)) / menus; };
    float const beside_buttons = width - buttons_width - block_gap - row_height - mute_gap;
    if (menus_width(usual_menu, menus) + least_volume <= beside_buttons) {
        // Here the menus come before the volume, which keeps at least 60. With 378 pixels and two
        // menus that want 156 or more, each gets 156 and the volume the last 60.
        rows.menu_width = std::clamp(each(beside_buttons - least_volume), usual_menu, wanted_menu);
        rows.volume_width = std::min(rows.volume_width, beside_buttons - menus_width(rows.menu_width, menus));
    } else {
        rows.height += row_pitch;
        rows.menus_own_row = true;
        // With no menus in this row, the gap set aside for them goes to the volume.
        rows.volume_width = std::clamp(beside_buttons + block_gap, least_volume, rows.volume_width);
        rows.menu_width = std::min(each(width), wanted_menu);
    }
    if (rows.height <= room) return rows;
    // At a width of 600 with times of 40 and one menu, 186 pixels remain: the menu gets 106 and
    // the slider 80. Menus stop shrinking at 56, after which the slider loses width too.
    layout.menu_width = std::clamp((for_menus - least_slider_with_menus) / menus, 56.f, usual_menu);
    return layout;
}

// Leaves `room` unlimited, so the result is the height the bar would like at this width. The menu
// widths can stay at their defaults because they do not affect the height.
float bar_height(gui::Context& context, float width, TransportSnapshot const& snapshot,
                 TransportTracks const& tracks) {
    auto const times = time_text(snapshot.position, snapshot.duration);
    return transport_geometry(width, time_width(context, times), tracks.audio_labels.size()).height;
}

std::vector<TransportEvent> show(gui::Ui& ui, TransportState& state, TransportSnapshot const& snapshot,
                                 TransportTracks const& tracks) {
    return Bar(ui, state, snapshot, tracks).show();
}

} // namespace AiSelkwin::ui::transport
