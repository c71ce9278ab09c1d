#pragma once

// The cards of the conversation: each is one work that the model proposed, from its check to its result. They
// move on by themselves, but none writes a file before the user has clicked Run.
//
//   cards.propose(action, [](auto id) { ... }); // there is a card, and its check begins
//   cards.take_in(frame);                       // once a frame
//   cards.run(*id);                             // the user's click: now, or when its turn comes

#include "app/session/card.h"
#include "app/session/cards/check.h"
#include "app/session/player_state.h"
#include "app/session/rows.h"
#include "app/session/turn.h"
#include "app/session/undo.h"
#include "app/session/wish.h"
#include "core/chat/parser.h"
#include "core/jobs/queue.h"
#include "core/jobs/retry.h"
#include "core/runtime.h"
#include "core/secrets.h"
#include "core/whisper/cloud.h"

#include <cstddef>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace AiSelkwin::session {

// An action that passed the parser, and the row that its card hangs under.
struct ProposedAction {
    core::chat::parser::AcceptedAction action;
    RowId under;
    Film film;                                             // it was proposed for; null: none was open
    std::optional<core::jobs::retry::Attempts> attempts{}; // of the command that this one corrects
};

// A failed command on its way back to the model.
struct RetryRequest {
    CardId card;
    std::string text;
    core::jobs::retry::Attempts attempts;
};

// What the conversation lends the cards for one frame.
struct CardFrame {
    PlayerState const& player;
    Wishes& wishes;
    using Note = std::function<void(std::filesystem::path const& video, std::string)>;
    std::function<void(RowKind, std::string)> show; // a row at the end
    Note post_note;                                 // in that film's conversation
    Note keep_note;                                 // the same, but a card shows it already
};

// The film that was open, and what the user has moved: the film itself, or a folder around it.
struct FilmMove {
    Film film;
    std::filesystem::path from;
    std::filesystem::path to;
};

struct CardServices { // tests give their own
    AskChoices choices = [] { return Choices(); };
    card_check::Means means{};
    std::shared_ptr<core::secrets::KeyStore const> keys{};
    std::optional<core::jobs::journal::UndoJournal> journal = core::jobs::journal::open_journal();
    core::jobs::TrashOperation trash = core::jobs::move_to_trash;
};

class Cards {
public:
    Cards(core::Wake wake, CardServices services);

    // Its files are looked at first; `then` comes with a later frame. The error says why there is no card.
    using Then = std::function<void(std::expected<CardId, std::string> const&)>;
    void propose(ProposedAction proposed, Then then);
    void hang_lower(RowId from, RowId to); // the answer has got a further row
    void take_in(CardFrame const& frame);  // once a frame: checks, works and the queue move on
    void report(CardFrame const& frame);   // only what they have to tell: at the end of the program
    void follow_move(std::filesystem::path const& from, std::filesystem::path const& to); // of any file
    void film_moved(std::filesystem::path from, std::filesystem::path to); // the open one, by the user

    // What the user does. Nothing happens where a card offers no such thing.
    void run(CardId id); // asks first where a file or the room is at stake
    void confirm(CardId id);
    void cancel(CardId id);
    void cancel_job(core::jobs::JobId id);         // one line of a batch, or the card's work
    void agree_to_replace(CardId id, bool agreed); // a batch's files
    void agree_to_count(CardId id);
    void preview(CardId id);
    void fetch_model(CardId id); // again
    void reencode(CardId id);
    void save_in(CardId id, std::filesystem::path const& folder); // its output, before it runs
    void look_at_result(CardId id); // its view is on the screen: is the file still there?

    [[nodiscard]] std::span<ActionCard const> all() const { return cards_; } // in the order of their making
    [[nodiscard]] ActionCard const* find(CardId id) const;
    [[nodiscard]] core::jobs::JobQueue const& queue() const { return queue_; }
    [[nodiscard]] Undo& undo() { return undo_; }
    [[nodiscard]] Undo const& undo() const { return undo_; }

    [[nodiscard]] bool busy() const; // something works: the conversation cannot be cleared
    // A card of this film still waits for its check or for the user: the conversation stays with the film.
    [[nodiscard]] bool awaits_user(Film const& film) const;
    std::optional<RetryRequest> take_retry(); // the oldest one
    void forget_retries() { retries_.clear(); }
    [[nodiscard]] std::string created_files_text() const; // for the next turn: what works have created
    void clear();
    void finish_by(Instant deadline); // the end of the program: every work is stopped and awaited

private:
    template <class T> using OrReason = std::expected<T, std::string>; // a text for people

    // From the proposal to a card that may run, in cards/checking.cpp.
    ActionCard& add(ActionCard card);
    void start_check(ActionCard& card);
    void start_check(ActionCard& card, card_kind::FfmpegCommand const& command);
    void start_check(ActionCard& card, card_kind::Transcription const& speech);
    void start_check(ActionCard& card, card_kind::Translation const& translation);
    void take_check(ActionCard& card, card_check::CommandAnswer answer);
    void take_assembly(ActionCard& card, card_check::AssemblyAnswer answer);
    void start_download(ActionCard& card);
    void follow_consent();
    void make_ready(ActionCard& card, bool encoders_unknown = false);
    Errand watch_room(CardId id, CheckedCommand const& checked);
    void refuse(ActionCard& card, card_phase::Refused refused);

    // From the click on Run to the end of the work, in cards/running.cpp.
    void approve(ActionCard& card, bool may_replace);
    void approve_lines(ActionCard& card);
    [[nodiscard]] OrReason<core::jobs::RunningWork> start_work(ActionCard& card, bool may_replace);
    [[nodiscard]] OrReason<core::jobs::RunningWork> work_of(ActionCard const& card, bool may_replace) const;
    [[nodiscard]] core::jobs::RunningWork start_line(ActionCard const& card, std::size_t line);
    void follow_jobs();
    void end(core::jobs::Ended const& ended);
    void follow_output(std::filesystem::path const& output, bool is_there);
    void cancel_line(BatchLineState& line);
    void retry(ActionCard const& card, core::jobs::retry::RunFailure const& failure);

    // A film that is moved takes its cards along, in cards/moving.cpp.
    [[nodiscard]] bool is_moving(Film const& film) const;
    void follow_moved_film();

    // What follows a result, in cards/finishing.cpp.
    void look_after(ActionCard& card);
    void add_reencode(ActionCard const& source, std::filesystem::path const& output);
    void leave_preview(CardId id);

    // For the conversation and the application, with the next frame.
    void tell(RowKind kind, std::string text);
    void note(std::filesystem::path const& video, std::string text);
    void wish(Wish wish);
    void record(ActivityEvent event) { wish(wish::Record{std::move(event)}); }

    ActionCard* at(CardId id);
    void follow_film(Film const& film);
    void take_undo_news(CardFrame const& frame);

    core::Wake wake_;
    CardServices services_;
    Film film_;                         // that the user works on
    std::uint32_t audio_stream_ = 0;    // of its sound, as they hear it
    std::optional<FilmMove> film_move_; // until the film is open again
    bool film_changes_ = false;
    std::vector<std::function<void()>> clicked_; // meanwhile: they wait for the film that comes
    struct Consent {
        core::providers::ProviderEntry const* service = nullptr; // that may hear the films; null: none
        std::uint64_t keys = 0;                                  // KeyStore::changes()
        friend bool operator==(Consent const&, Consent const&) = default;
    };
    Consent consent_; // that the cards were checked with
    // Both outlive the cards, whose errands they run.
    core::runtime::Tasks looking_; // these leave nothing behind, whenever they end
    core::runtime::Tasks making_;  // previews and models: awaited at the end
    Undo undo_;
    std::vector<Errand> drafts_;
    std::vector<ActionCard> cards_;
    core::jobs::JobQueue queue_;
    std::optional<CardId> previewed_; // whose preview the player was given last
    std::vector<RetryRequest> retries_;
    std::vector<std::function<void(CardFrame const&)>> told_;
};

} // namespace AiSelkwin::session
