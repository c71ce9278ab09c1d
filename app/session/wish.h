#pragma once

// What a view, or the conversation, cannot do itself: it leaves a wish, and the application serves all of them
// after the page is drawn. A new kind of wish is a struct here and a case there; one that nobody serves does
// not compile.

#include "app/session/activity.h"
#include "app/session/player_state.h"
#include "app/session/rows.h"
#include "app/session/transport_command.h"
#include "core/chat/perception.h"
#include "core/chat/ui_command.h"
#include "core/jobs/preview.h"
#include "core/jobs/queue.h"

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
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
struct PickFolder {};   // to be shown in the file browser
struct PickFfmpegFolder {};
struct KeepFfmpegFolder { // in the settings: ffmpeg was found there
    std::filesystem::path folder;
};
struct KeepVolume {
    std::uint8_t percent;
};
struct RenewSound {}; // the sound card is lost, or was never opened
struct LeavePreview {};
struct ChooseProvider {}; // in the settings: the choice there explains a failure
struct ChooseListener {}; // there, too: who writes down what is said
struct Notify {           // for a moment on the screen
    std::string text;
};

// Of the model, for the player:
struct DrivePlayer {
    TransportCommand command;
};
struct SetVolume { // also in the settings
    std::uint8_t percent;
};
struct MarkSpans { // on the film's position bar: what the model has measured
    std::filesystem::path film;
    std::vector<core::chat::perception::MeasuredItem> spans;
};
// A command of the program. Whoever runs it tells what became of it with ChatView::report_action_outcome, in this
// frame or later, and hands `asked_by` back; where there is nothing to tell, nobody needs to. The four that play,
// pause, jump and stop have their outcome already. What a path leads to was checked.
struct RunCommand {
    core::chat::UiCommand command;
    RowId asked_by;
};

// Of the cards:
struct ShowPreview { // in place of the film; its folder goes with the last who holds it
    std::shared_ptr<core::jobs::preview::Preview const> preview;
};
struct ShowSubtitle { // over the film that it was made for
    std::filesystem::path file;
    Film film;
};
struct Compare { // a result with its source, side by side
    std::filesystem::path result;
    Film source;
    std::optional<core::Duration> offset; // where in the source it begins, if there is one such moment
};
struct OpenFile { // with the desktop's program for it
    std::filesystem::path file;
};
struct ShowInFolder {
    std::filesystem::path file;
};
struct PickOutputFolder { // for a card whose output may not go where it wanted to
    core::jobs::CardId card;
};
struct KeepPreset { // in the settings
    std::string name;
    std::string command;
};
struct RefreshFolder {}; // files came or went beside the film
struct FileMoved {       // or a folder, by the user
    std::filesystem::path from;
    std::optional<std::filesystem::path> to; // none: into the trash
};
struct Record { // in the activity log
    ActivityEvent event;
};
struct WorkEnded { // perhaps while the user was elsewhere
    std::string label;
    std::string target;
    std::chrono::steady_clock::duration took;
    bool failed;
};

} // namespace wish

using Wish = std::variant<wish::PickVideo, wish::OpenVideo, wish::PickSubtitle, wish::PickFolder,
                          wish::PickFfmpegFolder, wish::KeepFfmpegFolder, wish::KeepVolume, wish::RenewSound,
                          wish::LeavePreview, wish::ChooseProvider, wish::ChooseListener, wish::Notify,
                          wish::DrivePlayer, wish::SetVolume, wish::MarkSpans, wish::RunCommand,
                          wish::ShowPreview, wish::ShowSubtitle, wish::Compare, wish::OpenFile,
                          wish::ShowInFolder, wish::PickOutputFolder, wish::KeepPreset, wish::RefreshFolder,
                          wish::FileMoved, wish::Record, wish::WorkEnded>;

// Belongs to the window's thread, as everybody who wishes.
class Wishes {
public:
    void push(Wish wish) { wishes_.push_back(std::move(wish)); }
    [[nodiscard]] std::vector<Wish> take() { return std::exchange(wishes_, {}); }

private:
    std::vector<Wish> wishes_;
};

} // namespace AiSelkwin::session
