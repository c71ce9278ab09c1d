#pragma once

// The conversation of each film: what was said about it is kept on the disk, and comes back with the film. The
// window follows the film that is open; reading and writing are done by threads.
//
// What is said now is merged with what the film's file holds, so nothing is written before that was read.

#include "app/session/player_state.h"
#include "core/base/wake.h"
#include "core/chat/history_store/store.h"
#include "core/runtime.h"

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace AiSelkwin::session {

using core::chat::history_store::StoredMessage;
using StoredMessages = std::vector<StoredMessage>;

// What is written for a film: what its file held, and what was said since. Messages that both have stand once.
StoredMessages merged(StoredMessages const& stored, StoredMessages const& said);

class History {
public:
    using Path = std::filesystem::path;

    // Without a folder every conversation lasts until another takes its place.
    History(core::Wake const& wake, std::optional<Path> folder);

    // Once a frame, with the film that is open. Gives the messages that take the place of the conversation;
    // while that one is busy it stays.
    std::optional<StoredMessages> follow(Film const& film, bool busy);
    // The open film's conversation is on its way: what is said now would belong to another.
    [[nodiscard]] bool history_pending() const;
    [[nodiscard]] Film const& shown() const { return shown_; } // null: of no film

    // The model opens this film: the conversation goes on with it.
    void carry_to(Path film);
    void carrying_failed(Path const& film); // it did not open
    void film_moved(Path to);               // the open one: its conversation goes with it
    // Any film, or a folder with films: what is stored goes with them.
    void follow_move(Path const& from, Path const& to);

    void add(StoredMessages const& said); // to the shown conversation
    // False when another film's conversation is shown: the note was added to the film's own.
    bool post_note_for_video(Path const& film, std::string note);
    bool add_for(Path const& film, StoredMessage message); // the same for any message
    void clear();                                          // the user starts afresh, also on the disk
    void read_again();                                     // the shown conversation, from what is stored

    // What the user has to know of the writing.
    [[nodiscard]] std::vector<core::chat::history_store::WriteReport> drain_write_reports();
    [[nodiscard]] Path const& folder() const { return folder_; }
    void finish_by(std::chrono::steady_clock::time_point deadline); // the end of the program

private:
    struct Loaded {
        Film film;
        StoredMessages messages;
    };

    std::optional<StoredMessages> show(Film const& film, StoredMessages messages);
    [[nodiscard]] std::optional<StoredMessages> read(Film const& film);
    void read_stored();
    void keep(StoredMessage message);
    void save_history();

    Path folder_;
    std::optional<core::chat::history_store::HistoryStore> store_;
    Film followed_;       // the film that is open
    Film shown_;          // whose conversation is shown
    StoredMessages kept_; // the shown conversation
    // What else the shown film's file holds; none while that is not known.
    std::optional<StoredMessages> stored_ = StoredMessages();

    std::optional<Path> carried_to_;
    bool carrying_failed_ = false;

    std::optional<Loaded> loaded_;
    core::runtime::Tasks tasks_; // the last member: its end comes first
};

} // namespace AiSelkwin::session
