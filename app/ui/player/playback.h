#pragma once

// One opened video as it plays: keeps the engine, its picture pipe and the picture on the screen together.
// The decoded size follows the size at which the picture is shown.

#include "app/gui/context.h"
#include "core/player/controller.h"
#include "core/player/opening_ahead.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>

namespace AiSelkwin::ui {

// Puts a decoded picture on a texture, which is made when there is none yet.
void show_frame(gui::Context& context, gui::Texture& texture, std::string name,
                std::shared_ptr<aiselkwin_core::player::VideoFrame const> const& frame);

class Playback {
public:
    using Duration = aiselkwin_core::Duration;
    struct Film {
        aiselkwin_core::player::PlayerMedia media;
        aiselkwin_core::player::VideoPipeRequest pictures;
        bool is_plain = false;                                           // OpenedVideo::is_plain
        std::optional<aiselkwin_core::player::FirstPictures> ahead = {}; // a decoder that runs already
    };
    Playback(Film film, std::optional<aiselkwin_core::player::SoundLink> sound,
             std::uint64_t generation_floor, aiselkwin_core::Wake wake);

    [[nodiscard]] aiselkwin_core::player::PlayerController const& controller() const { return controller_; }
    void play() { obey(controller_.play()); }
    void pause() { controller_.pause(); }
    void seek(Duration target) { obey(controller_.seek(target)); }
    void step_picture(int by) { obey(controller_.step(by)); } // PlayerController::step
    void choose_audio(std::uint32_t stream) { obey(controller_.choose_audio(stream)); }
    void burn_in(std::optional<std::uint32_t> subtitle_stream); // a stream of pictures
    void attach_sound(aiselkwin_core::player::SoundLink link) {
        obey(controller_.attach_sound(std::move(link)));
    }

    // Once a frame, whether it is shown or not. `place` is where its picture belongs.
    void step(gui::Context& context, std::optional<gui::Rect> place);
    // When it is drawn. True: another picture is on the screen.
    bool show_newest(gui::Context& context);

    [[nodiscard]] gui::Texture const& picture() const { return picture_; }
    [[nodiscard]] bool awaits_first_picture() const;
    // Why it cannot be played at all.
    struct NoPicture {};
    struct Unreadable {
        std::string detail;
    };
    using Failure = std::variant<NoPicture, Unreadable>;
    [[nodiscard]] std::optional<Failure> const& failure() const { return failure_; }
    // True once after a decoder that had nothing but an error: the file may be gone.
    [[nodiscard]] bool is_in_doubt() { return std::exchange(may_be_gone_, false); }

private:
    using PixelSize = aiselkwin_core::player::PixelSize;
    struct Resize {
        PixelSize to;
        gui::Instant since;
    };
    static std::optional<PixelSize> wanted_size(gui::Context const& context, std::optional<gui::Rect> place);
    void obey(aiselkwin_core::player::PictureOrder const& order);
    static bool differs(PixelSize from, PixelSize to); // enough to decode anew
    void use(PixelSize size);
    void begin(PixelSize size);
    void stand_by();
    void adapt_size(gui::Context& context, std::optional<gui::Rect> place);
    void ask_for_next_frame(gui::Context& context) const;
    void take_pictures();
    void take_end();

    aiselkwin_core::player::PlayerController controller_;
    aiselkwin_core::player::VideoPipeRequest request_; // of the pipe
    bool is_plain_;
    std::optional<aiselkwin_core::player::FirstPictures> ahead_; // until the size is known
    aiselkwin_core::Wake wake_;
    std::optional<aiselkwin_core::player::VideoPipe> pipe_;
    std::optional<aiselkwin_core::player::VideoPipe> spare_; // stands by for the next seek
    bool pipe_over_ = false;
    std::optional<aiselkwin_core::player::StartPictures> awaits_size_;
    std::optional<PixelSize> size_; // that is decoded
    std::optional<Resize> resize_;
    gui::Texture picture_;
    std::shared_ptr<aiselkwin_core::player::VideoFrame const> on_screen_; // is on that texture
    std::optional<Failure> failure_;
    bool may_be_gone_ = false;
};

} // namespace AiSelkwin::ui
