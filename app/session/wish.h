#pragma once

// What a view, or the conversation, cannot do itself: it leaves a wish, and the application serves all of them
// after the page is drawn. A new kind of wish is a struct here and a case there; one that nobody serves does
// not compile.

#include "app/session/transport_command.h"

#include <cstdint>
#include <filesystem>
#include <string>
#include <utility>
#include <variant>
#include <vector>

namespace AiSelkwin::session {

namespace wish {

struct PickVideo {}; // ask the user for one, and open it
struct OpenVideo {
    std::filesystem::path video;
    std::vector<TransportCommand> commands{}; // carried out once it is loaded
};
struct PickSubtitle {}; // for the video that is open
struct PickFfmpegFolder {};
struct KeepFfmpegFolder { // in the settings: ffmpeg was found there
    std::filesystem::path folder;
};
struct KeepVolume {
    std::uint8_t percent;
};
struct RenewSound {}; // the sound card is lost, or was never opened
struct LeavePreview {};
struct Notify { // for a moment on the screen
    std::string text;
};

} // namespace wish

using Wish = std::variant<wish::PickVideo, wish::OpenVideo, wish::PickSubtitle, wish::PickFfmpegFolder,
                          wish::KeepFfmpegFolder, wish::KeepVolume, wish::RenewSound, wish::LeavePreview,
                          wish::Notify>;

// Belongs to the window's thread, as everybody who wishes.
class Wishes {
public:
    void push(Wish wish) { wishes_.push_back(std::move(wish)); }
    [[nodiscard]] std::vector<Wish> take() { return std::exchange(wishes_, {}); }

private:
    std::vector<Wish> wishes_;
};

} // namespace AiSelkwin::session
