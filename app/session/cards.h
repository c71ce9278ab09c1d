#pragma once

// The cards of the conversation: each is one work that the model proposed, from its check to its result. They
// move on by themselves, but none writes a file before the user has clicked Run.

#include "app/session/card.h"
#include "app/session/player_state.h"
#include "app/session/rows.h"
#include "app/session/wish.h"
#include "core/chat/parser.h"
#include "core/ffmpeg/catalog/slot.h"
#include "core/jobs/queue.h"
#include "core/jobs/retry.h"
#include "core/runtime.h"

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace AiSelkwin::session {

// An action that passed the parser, and the row that its card hangs under.
struct ProposedAction {
    core::chat::parser::AcceptedAction action;
    RowId under;
    Film film;                                        // it was proposed for; null: none was open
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
    std::uint8_t most_retries; // of the provider in use
    std::function<void(RowKind, std::string)> show;                       // a row at the end
    std::function<void(std::filesystem::path const& video, std::string)> // a note in that film's conversation
        post_note;
};

class Cards {
public:
    Cards(core::Wake wake, std::shared_ptr<core::ffmpeg::catalog::CatalogSlot> catalogs)
        : wake_(std::move(wake)), catalogs_(std::move(catalogs)) {}

    CardId propose(ProposedAction proposed);
    void take_in(CardFrame const& frame); // once a frame: checks, works and the queue move on

    [[nodiscard]] std::span<ActionCard const> all() const { return cards_; } // in the order of their making
    [[nodiscard]] ActionCard const* find(CardId id) const;
    [[nodiscard]] std::span<core::jobs::Job const> jobs() const { return queue_.jobs(); }

    [[nodiscard]] bool busy() const; // something works: the conversation cannot be cleared
    // A card of this film still waits for its check or for the user: the conversation stays with the film.
    [[nodiscard]] bool awaits_user(Film const& film) const;
    std::optional<RetryRequest> take_retry(); // the oldest one
    [[nodiscard]] std::string created_files_text() const; // for the next turn: what works have created
    void clear();

private:
    core::Wake wake_;
    std::shared_ptr<core::ffmpeg::catalog::CatalogSlot> catalogs_;
    std::vector<ActionCard> cards_;
    core::jobs::JobQueue queue_;
    std::vector<RetryRequest> retries_;
};

} // namespace AiSelkwin::session
