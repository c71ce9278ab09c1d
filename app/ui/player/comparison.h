#pragma once

// A film and what was made of it, one over the other, parted by a line that the user drags. Both halves show
// the same moment, always: their pictures are put together in pairs, and only whole pairs reach the screen. It
// is silent. The decoders work on threads of their own and never make the window wait.

#include "app/gui/ui.h"
#include "app/ui/player/transport.h"
#include "core/player/controller.h"
#include "core/player/video_pipe.h"

#include <array>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <memory>
#include <optional>

namespace AiSelkwin::ui {

class Comparison {
public:
    using Duration = aiselkwin_core::Duration;
    struct Half {
        aiselkwin_core::player::VideoPipeRequest pictures;
        gui::Size shown_size; // upright and with square points; empty: unknown
    };
    struct Films {
        Half before;
        Half after;
        Duration length;                 // of the result
        std::optional<Duration> offset;  // the film's time at which the result begins
        std::optional<Duration> left_at; // where the player stands meanwhile
        // Of both, whatever their own are: two decoders run at once, and their pictures have to meet.
        aiselkwin_core::player::FrameRate rate{25, 1};
        bool is_uneven = false; // one of them
    };
    Comparison(Films films, aiselkwin_core::Wake wake);

    void obey(TransportCommand const& command);
    [[nodiscard]] transport::TransportSnapshot snapshot() const;       // for the bar under it
    [[nodiscard]] bool shows(std::filesystem::path const& file) const; // or a film in that folder
    void step(gui::Context& context); // once a frame, whether it is shown or not
    bool show(gui::Ui& ui);           // false once the user leaves it

private:
    using Picture = std::shared_ptr<aiselkwin_core::player::VideoFrame const>;
    struct Side {
        Half film;
        std::optional<aiselkwin_core::player::VideoPipe> pipe{}; // none: it has ended
        Picture next{};                                          // waits for its partner
        Picture last{};                                          // stands when no other comes
        Picture shown{};
        gui::Texture texture{};
        [[nodiscard]] bool failed() const { return !pipe && !last && !shown; }
    };
    struct Pair {
        Duration at; // by the result's clock
        std::uint64_t generation;
        std::array<Picture, 2> pictures;
    };

    void follow(aiselkwin_core::player::PictureOrder const& order);
    std::optional<aiselkwin_core::player::VideoPipe> start(Half const& film, Duration from) const;
    void take_pairs();
    void take_next(Side& side) const;
    [[nodiscard]] bool is_over(Duration next) const;
    void upload(gui::Context& context);

    void show_half(gui::Ui const& ui, Side const& side, gui::Rect part) const;
    void show_line(gui::Ui const& ui);
    void show_labels(gui::Ui const& ui) const;
    void show_way_back(gui::Ui& ui);

    std::optional<Duration> offset_, left_at_;
    aiselkwin_core::Wake wake_;
    aiselkwin_core::player::PlayerController controller_; // its pictures are only the times of pairs
    std::array<Side, 2> sides_;                           // before and after
    std::deque<Pair> pairs_;                              // as many as the controller may show again
    Duration pairs_start_;
    std::uint64_t generation_ = 0;
    std::uint64_t count_ = 0; // of this generation's pairs
    bool over_ = false;

    float split_ = 0.5f; // where the line stands, as a part of the width
    bool new_ = true;    // not shown yet
    bool leave_ = false;
};

} // namespace AiSelkwin::ui
