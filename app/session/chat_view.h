#pragma once

// The conversation as state: what was said, the turn that runs, and the cards with their works. Views read it
// and call it; it answers with rows, cards and wishes, and never sees the window.
//
//   chat.follow(player_state);      // once a frame, then
//   chat.take_in(wishes);           // answers are taken in, the turn, the cards and the queue move on
//   for (auto const& row : chat.rows()) ...

#include "app/session/cards.h"
#include "app/session/companions.h"
#include "app/session/composer.h"
#include "app/session/history.h"
#include "app/session/own_provider.h"
#include "app/session/player_state.h"
#include "app/session/rows.h"
#include "app/session/search.h"
#include "app/session/streamed_answer.h"
#include "app/session/turn.h"
#include "app/session/wish.h"
#include "core/chat/parsed_action.h"
#include "core/chat/session.h"
#include "core/runtime.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace AiSelkwin::session {

// A question's bubble: what was written, and that pictures went with it.
std::string question_text(std::string_view written, std::size_t images);

struct ChatServices { // tests give their own
    TurnServices turns;
    AskChoices choices = [] { return Choices(); };
    std::optional<std::filesystem::path> history_folder; // none: conversations last until the program ends
};

// Why no message can be sent just now. What was written stays in the composer.
enum class Hold : std::uint8_t {
    Answering,
    MessageWaits,   // for the film that is being opened
    HistoryLoading, // the film's conversation is on its way
};

class ChatView {
public:
    using Path = std::filesystem::path;

    ChatView(core::Wake wake, ChatServices services);

    // What the user does. `composer` is theirs: the text field works on its text, and a picture may be removed.
    Composer composer;
    Search search;
    bool submit_input(); // what the composer holds; it is emptied only when that was sent
    bool submit_input(std::string_view text); // in the user's name, as "continue"; the composer stays
    void stop();
    bool clear_conversation(); // also what is stored of it; false, and nothing happens, while something works
    void ask_to_clear(RowId asked_by); // what the model wants cleared, the user is asked about
    void answer_clearing(bool clear);
    bool read_conversation_again(); // as after a restart; false, and nothing happens, while something works
    void capture_frame();           // the picture becomes one of the composer's
    void attach_pictures(std::vector<Path> files);
    Companions::Dropped include_dropped(Path const& film, Path const& file) {
        return companions_.include_dropped(film, file);
    }

    // What the application tells it.
    void follow(PlayerState player);
    // What became of a wish::RunCommand, at once or later. `name` is the command's, or "app_command". False when
    // the conversation that asked for it is no longer shown.
    bool report_action_outcome(RowId asked_by, std::string_view name,
                               core::chat::ActionOutcome const& outcome);
    // A film that a wish::RunCommand was to open: what follows in the answer is about it, and waits for this.
    void asked_film_opened(Film const& film);
    void asked_film_did_not_open(Path const& film);
    void film_moved(Path const& to); // the open one, by the user
    // Any film, or a folder with films: what is stored of their conversations goes with them.
    void follow_move(Path const& from, Path const& to) {
        history_.follow_move(from, to);
        cards_.follow_move(from, to);
    }
    void post_note_for_video(Path const& film, std::string note); // also when another film's is shown

    void take_in(Wishes& wishes);                                   // once a frame
    void finish_by(std::chrono::steady_clock::time_point deadline); // the end of the program: it is saved

    // What the views draw.
    [[nodiscard]] std::span<ChatRow const> rows() const { return rows_.all(); }
    [[nodiscard]] Cards& cards() { return cards_; }
    [[nodiscard]] Cards const& cards() const { return cards_; }
    [[nodiscard]] PlayerState const& player() const { return player_; }

    [[nodiscard]] bool answering() const { return running_.has_value(); }
    [[nodiscard]] bool stopping() const { return running_ && running_->stopping; }
    [[nodiscard]] bool thinking() const; // the model has not said a word yet
    [[nodiscard]] std::optional<Hold> hold() const;
    [[nodiscard]] bool can_send() const;     // there is something to send, and nothing holds it
    [[nodiscard]] bool can_capture() const { // a sound has no picture
        return player_.film && !player_.changing && player_.film->media.video_codec && player_.ffmpeg &&
               !capture_;
    }
    [[nodiscard]] bool asks_to_clear() const { return clearing_asked_by_.has_value(); }
    // The note of a cut answer that can still be continued: the button stands under it.
    [[nodiscard]] std::optional<RowId> offers_continue() const;

private:
    struct Question { // on its way to the model
        std::string text;
        std::vector<core::providers::ChatImage> images{};
        PlayerState player; // the film that it is about
        Composer typed{};   // comes back to the user when nobody answers
        std::optional<RetryRequest> retry{};
        bool of_capture = false;
    };
    struct RunningTurn {
        StreamedAnswer answer;
        Question question; // without what was sent
        bool stopping = false;
    };
    struct WaitingMessage { // for the film that is being opened
        Composer typed;
        std::vector<RowId> rows;
        std::optional<Path> film;
    };
    struct Unanswered { // a question that belongs to the conversation of its film
        Composer typed;
        std::optional<Path> film; // none: it was about no film, and fits any
    };
    // What an answer's next action is about: the film that the question was sent with, until the answer opens another.
    struct OpenFilm {
        Film film;
        bool only_to_play = false; // the model may not learn of it yet
    };
    struct ComingFilm { // they wait for it
        Path film;
    };
    struct NoFilm { // they are refused
        std::string why;
    };
    struct FinishedAnswer { // whose actions are carried out, one after the other
        core::chat::parser::ParsedReply reply;
        Film asked_about;
        std::variant<OpenFilm, ComingFilm, NoFilm> subject;
        RowId under; // the next outcome, or card
        bool of_capture;
        std::size_t next = 0;
        std::optional<core::Duration> position{}; // where its own commands have led the player
        std::size_t captures = 0;
        std::size_t refused = 0; // since they are about a film that is not open
        bool waiting = false;    // for the folder, or for the next card
        bool left_preview = false;
    };
    struct Capture {
        Film film;
        bool for_model;
        std::optional<core::providers::ChatImage> picture{}; // waits until the model can be asked
    };

    // Turns: chat_view/turns.cpp
    bool submit(Composer message);
    [[nodiscard]] std::optional<ProviderChoice> provider_or_reason(); // the reason is shown
    void start_turn(Question question);
    void take_event(TurnEvent const& event);
    void finish_turn(std::optional<TurnOutcome> outcome); // none: it was stopped, or its worker died
    void show_error_of_choice(std::string text);
    void show_failure(core::chat::session::SessionError const& error);
    void give_back(Unanswered question);
    void offer_unanswered();
    [[nodiscard]] bool is_of_open_film(Unanswered const& question) const;
    [[nodiscard]] PlayerState state_for(Film const& film) const;
    void keep_conversation();
    void keep_open_question();
    void finish_retry(TurnAnswer answer, RetryRequest const& retry);
    void start_waiting_message();
    void start_retry();

    // What an answer does at once: chat_view/actions.cpp
    void carry_out_actions(Wishes& wishes);
    [[nodiscard]] std::optional<std::string> reason_to_refuse(core::chat::ParsedAction const& action) const;
    void refuse(core::chat::ParsedAction const& action, std::string reason);
    void carry_out(core::chat::parser::AcceptedAction action, Wishes& wishes);
    void run_command(core::chat::AppCommand action, std::vector<Path> const& paths, Wishes& wishes);
    void refresh_directory();
    void tell_outcome(std::string_view name, core::chat::ActionOutcome const& outcome);
    void take_frames();
    void end_actions(Wishes& wishes);

    // Frames for the model and the composer: chat_view/pictures.cpp
    void start_capture(bool for_model, core::Duration position);
    void take_capture(std::optional<ComposerImage> picture);
    void send_capture();

    CardFrame card_frame(Wishes& wishes);

    // The conversation of each film
    [[nodiscard]] bool idle() const;
    [[nodiscard]] bool conversation_busy() const;
    void follow_film();
    void replace_with_history(StoredMessages const& messages, bool keep_failures);
    void start_afresh();
    void show_write_reports();
    void mark_spans(Wishes& wishes);
    void show_once(RowKind kind, std::string text); // unless it is the last thing that was said

    ChatServices services_;
    OwnProvider provider_;
    PlayerState player_;

    Rows rows_;
    History history_;
    Companions companions_;
    std::shared_ptr<core::chat::session::ChatSession> session_ =
        std::make_shared<core::chat::session::ChatSession>();
    std::optional<RunningTurn> running_;
    std::optional<WaitingMessage> waiting_;
    std::vector<Unanswered> unanswered_; // each comes back once the composer is free
    std::optional<FinishedAnswer> finished_;
    std::optional<Capture> capture_;
    std::vector<core::chat::perception::MeasuredSpans> measured_; // the newest of each kind
    Film marked_film_;                                            // whose position bar shows them
    bool leaves_preview_ = false;
    std::optional<RowId> clearing_asked_by_;
    Cards cards_;
    bool was_busy_ = false;
    core::Wake wake_;
    core::runtime::Tasks tasks_; // the last member: its end comes first
};

} // namespace AiSelkwin::session
