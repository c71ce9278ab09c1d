#pragma once

// The player's card in the window: it opens a video, feeds its pictures and sound, carries out what the user
// asks for, and draws the picture with the bar under it. It belongs to the window's thread and never makes it
// wait.
//
//   PlayerView player(wake, wishes, ffmpeg, markers);
//   player.request_open({.video = path, .ffmpeg_folder = settings.ffmpeg_folder});
//   player.step(context);                      // once a frame, whatever page is shown: the film moves on
//   player.route_command(transport::Toggle{}); // a key of the window
//   player.show(ui);
//
// What it cannot do by itself, such as asking for a file, it leaves as a wish.

#include "app/gui/ui.h"
#include "app/session/ffmpeg.h"
#include "app/session/player_state.h"
#include "app/session/wish.h"
#include "app/ui/player/chips.h"
#include "app/ui/player/sound_card.h"
#include "app/ui/player/transport.h"
#include "core/jobs/preview.h"
#include "core/player/markers.h"
#include "core/player/opening_ahead.h"
#include "core/player/scrub_preview.h"
#include "core/player/tracks.h"
#include "core/runtime.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace AiSelkwin::ui {

class Comparison;
struct LoadedVideo;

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

// Where a film goes on, after a preview or under a new name, it keeps them.
struct ChosenTracks {
    std::size_t sound = 0;
    std::optional<aiselkwin_core::player::SubtitleTrack> subtitle;
};

struct OpenRequest {
    std::filesystem::path video;
    std::optional<std::filesystem::path> ffmpeg_folder{}; // the settings'
    std::vector<TransportCommand> commands_after_open{};  // carried out once it is loaded
    aiselkwin_core::player::markers::Markers markers{};   // in place of the stored ones, when there are any
    std::optional<ChosenTracks> tracks{};                 // else the first sound, and words beside the film
    bool tell_if_missing = true;                          // not for a video that nobody asked for in this run
    // It is only looked at, in place of the working film, and kept for as long as that lasts.
    std::shared_ptr<aiselkwin_core::jobs::preview::Preview const> preview{};
};

class PlayerView {
public:
    using Film = std::shared_ptr<aiselkwin_core::player::OpenedVideo const>; // null: none
    using MarkersStore = aiselkwin_core::player::markers::MarkersStore;
    using Preview = std::shared_ptr<aiselkwin_core::jobs::preview::Preview const>;

    PlayerView(aiselkwin_core::Wake wake, session::Wishes& wishes, session::Ffmpeg& ffmpeg,
               std::shared_ptr<MarkersStore> markers);
    ~PlayerView();
    PlayerView(PlayerView const&) = delete;
    PlayerView& operator=(PlayerView const&) = delete;

    // For the picture of a film with one soundtrack, above its bar.
    static gui::Size usual_picture_area(gui::Rect card);
    // Before the first frame: what is being opened already, and about where the card will be.
    void expect(std::shared_ptr<aiselkwin_core::player::OpeningAhead> ahead, gui::Rect area) {
        ahead_ = std::move(ahead);
        area_ = area;
    }
    void request_open(OpenRequest request); // what is open goes once the new file turns out to be there
    void unload_video(std::optional<std::string> notice = {});
    void film_moved(std::filesystem::path const& to); // it goes on from there, where it is
    [[nodiscard]] OpenStatus open_status() const;
    [[nodiscard]] LoadedVideo const* loaded() const; // app/ui/player/loaded_video.h
    // What the user works on: during a preview, the film that comes back after it.
    [[nodiscard]] Film working_film() const;
    [[nodiscard]] std::optional<std::filesystem::path> video() const;
    [[nodiscard]] std::optional<aiselkwin_core::Duration> position() const;
    [[nodiscard]] session::PlayerState state() const; // for the conversation
    [[nodiscard]] bool has_markers() const;
    // Since the program started.
    [[nodiscard]] std::uint64_t pictures_shown() const { return pictures_shown_; }

    void show_preview(Preview preview); // until it is over, or left
    void leave_preview();
    [[nodiscard]] bool previewing() const { return interrupted_.has_value(); }

    // A result beside the film that it was made of, until the user leaves it or another film is opened.
    void compare(session::wish::Compare wanted);

    // A key or a button of the bar: for what is on the screen.
    void route_command(TransportCommand command);
    // For the film. While a comparison covers it, it waits.
    void command_film(TransportCommand command);

    // True when the file's words are now on the screen. One that was made for a video which is still being
    // opened is kept for it.
    bool load_subtitle_file(std::filesystem::path const& file,
                            std::optional<std::filesystem::path> const& made_for = {});
    void forget_files(std::filesystem::path const& gone); // that the film showed, or that lay beside it
    void set_timeline_marks(std::filesystem::path const& video, std::vector<TimelineMark> marks);
    [[nodiscard]] std::vector<SuggestionChip> const& chips() const; // none without a video

    void await_sound(PlayerSound::Answer answer) { sound_.await(std::move(answer)); }
    void set_volume(std::uint8_t percent) { sound_.set_volume(percent); }
    void toggle_mute();

    // Takes in what the workers have answered, and moves what plays.
    void step(gui::Context& context);
    // The whole card without its frame. Who leaves a comparison by keyboard goes on writing in the composer.
    void show(gui::Ui& ui, gui::Id composer = {});

private:
    using Path = std::filesystem::path;
    using Markers = aiselkwin_core::player::markers::Markers;
    struct SubtitleFile { // chosen before its video was there
        Path video, file;
    };

    // A request on its way: the film that is open stays until the new file is known to be there.
    struct Opening {
        OpenRequest request;
        bool is_there = false;
    };
    struct Interrupted { // by a preview, until it is loaded again
        Film film;
        aiselkwin_core::Duration position;
        Markers markers;
        std::optional<ChosenTracks> tracks;
        std::vector<SuggestionChip> chips;
        Preview preview;
    };
    struct Found {
        aiselkwin_core::player::opening::Answer answer;
        Markers markers{};
        std::optional<aiselkwin_core::player::FirstPictures> pictures{};
    };

    void close_video();
    void make_room();
    void finish_opening(std::optional<Found> found);
    void load(OpenRequest request, Film film, Found& found);
    void say_unreadable(std::string_view detail);
    void follow_preview();
    [[nodiscard]] bool brings_back(OpenRequest const& request) const;
    [[nodiscard]] std::optional<ChosenTracks> chosen_tracks() const; // of the working film
    std::optional<std::size_t> first_subtitle(OpenRequest const& request);
    void wish(session::Wish wish) { wishes_->push(std::move(wish)); }
    void take_in_answers(gui::Context& context);
    void run_commands();
    void run(TransportCommand const& command);
    void keep_volume();
    void set_marker(std::optional<aiselkwin_core::Duration> Markers::*which);
    void markers_changed();
    void play_on(gui::Context& context);
    void look_for_file();
    void take_sheet(gui::Context& context);
    void show_panel(gui::Ui& ui);
    [[nodiscard]] bool ffmpeg_is_late(gui::Context& context) const;
    void show_picture(gui::Ui& ui);
    void show_empty(gui::Ui& ui, std::string_view text, gui::Colour colour);
    void show_preview_bar(gui::Ui& ui);
    void refuse_comparison(std::string_view reason);
    void open_comparison(session::wish::Compare const& request,
                         aiselkwin_core::ffmpeg::probe::MediaInfo const& result);
    void close_comparison();
    void show_comparison(gui::Ui& ui, gui::Id composer);
    [[nodiscard]] transport::TransportSnapshot snapshot() const;
    [[nodiscard]] transport::TransportTracks tracks() const;
    struct Places {
        gui::Rect panel, bar;
    };
    static Places places(gui::Context& context, gui::Rect area, transport::TransportSnapshot const& snapshot,
                         transport::TransportTracks const& tracks);
    void show_bar(gui::Ui& ui, transport::TransportSnapshot const& snapshot,
                  transport::TransportTracks const& tracks);

    aiselkwin_core::Wake wake_;
    session::Wishes* wishes_;
    session::Ffmpeg* ffmpeg_;
    std::shared_ptr<MarkersStore> markers_;

    aiselkwin_core::runtime::Tasks tasks_;
    std::shared_ptr<aiselkwin_core::player::OpeningAhead> ahead_;
    std::optional<Opening> opening_;
    std::optional<OpenRequest> waiting_; // for ffmpeg, which is nowhere yet
    std::optional<Interrupted> interrupted_;
    std::vector<SubtitleFile> remembered_subtitles_;
    std::optional<std::string> notice_; // why there is no video to see
    std::unique_ptr<LoadedVideo> loaded_;
    std::optional<session::wish::Compare> to_compare_; // while the result is looked at
    std::unique_ptr<Comparison> comparison_;           // covers the player, which waits under it

    gui::Rect area_{}; // where it was shown last
    std::vector<TransportCommand> commands_;
    PlayerSound sound_;
    transport::TransportState bar_;
    std::optional<aiselkwin_core::player::scrub_preview::PlancheWorker> sheets_; // since the first video
    bool sheet_wanted_ = false;            // once the first picture is there, which needs the machine more
    std::uint64_t highest_generation_ = 0; // of the players so far
    std::uint64_t pictures_shown_ = 0;
    bool is_away_ = false; // the user, in another window
};

} // namespace AiSelkwin::ui
