#pragma once

// The player's card in the window: it opens a video, feeds its pictures and sound, carries out what the user
// asks for, and draws the picture with the bar under it. It belongs to the window's thread and never makes it
// wait.
//
//   PlayerView player(wake, markers_folder);
//   player.request_open({.video = path, .ffmpeg_folder = settings.ffmpeg_folder});
//   player.route_command(transport::Toggle{});       // a key of the window
//   player.show(ui);                                 // once a frame
//   if (std::exchange(player.requests.open_requested, false)) open_the_file_dialog();

#include "app/gui/ui.h"
#include "app/ui/chips.h"
#include "app/ui/ffmpeg_setup.h"
#include "app/ui/transport_command.h"
#include "core/base/channel.h"
#include "core/player/sound_feed.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace AiSelkwin::ui {

struct LoadedVideo;
struct TimelineMark;

namespace open_status {
struct Empty {};
struct Opening {};
struct Loaded {};
struct Failed {
    std::string notice;
};
} // namespace open_status
using OpenStatus =
    std::variant<open_status::Empty, open_status::Opening, open_status::Loaded, open_status::Failed>;

struct OpenRequest {
    std::filesystem::path video;
    std::optional<std::filesystem::path> ffmpeg_folder{}; // the settings'
    std::vector<TransportCommand> commands_after_open{};  // carried out once it is loaded
};

// What the player cannot do by itself. Whoever serves one clears it.
struct PlayerRequests {
    bool open_requested = false;          // ask for a video
    bool subtitle_pick_requested = false; // ask for a subtitle file, and give it to load_subtitle_file
    bool sound_wanted = true;             // open the sound card, and give its answer to await_sound
    bool just_opened = false;             // a video has been loaded
    bool leave_preview_requested = false;
    std::optional<std::uint8_t> volume_to_store;
    std::optional<std::string> marker_notice; // for a moment on the screen
};

class PlayerView {
public:
    // Without a folder the markers that the user sets last until the program ends.
    PlayerView(aiselkwin_core::Wake wake, std::optional<std::filesystem::path> markers_folder);
    ~PlayerView();
    PlayerView(PlayerView const&) = delete;
    PlayerView& operator=(PlayerView const&) = delete;

    void request_open(OpenRequest request); // closes what is open
    void unload_video(std::optional<std::string> notice = {});
    [[nodiscard]] OpenStatus open_status() const;
    [[nodiscard]] LoadedVideo const* loaded() const; // app/ui/player_video.h

    // Carried out in the next frame, in order.
    void route_command(TransportCommand command);

    // True when the file's words are now on the screen. One that was made for a video which is still being
    // opened is kept for it.
    bool load_subtitle_file(std::filesystem::path const& file,
                            std::optional<std::filesystem::path> const& made_for = {});
    void set_timeline_marks(std::filesystem::path const& video, std::vector<TimelineMark> marks);
    [[nodiscard]] std::vector<SuggestionChip> const& chips() const; // none without a video

    using SoundAnswer = aiselkwin_core::Receiver<std::optional<aiselkwin_core::player::SoundLink>>;
    void await_sound(SoundAnswer answer);
    void set_volume(std::uint8_t percent);
    void toggle_mute();

    // The whole card without its frame. Takes in what the workers have answered, too.
    void show(gui::Ui& ui);

    PlayerRequests requests;
    FfmpegSetup ffmpeg_setup;
    bool previewing = false; // a result plays in place of the working video; the shell's to say
    std::optional<std::filesystem::path> previous_video; // what was open before the last request

private:
    struct Parts;
    std::unique_ptr<Parts> parts_;
};

} // namespace AiSelkwin::ui
