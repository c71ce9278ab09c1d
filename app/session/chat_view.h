#pragma once

// The conversation as state: what was said, the turn that runs, and the cards with their works. Views read it
// and call it; it answers with rows, cards and wishes, and never sees the window.
//
//   chat.follow(player_state);      // once a frame, then
//   chat.take_in(now, wishes);      // answers are taken in, the turn, the cards and the queue move on
//   for (auto const& row : chat.rows()) ...

#include "app/session/cards.h"
#include "app/session/player_state.h"
#include "app/session/rows.h"
#include "app/session/turn.h"
#include "app/session/wish.h"
#include "core/chat/session.h"
#include "core/runtime.h"

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace AiSelkwin::session {

struct ChatServices { // tests give their own
    TurnServices turns;
    std::optional<std::filesystem::path> history_folder; // none: conversations last until the program ends
};

class ChatView {
public:
    ChatView(core::Wake wake, ChatServices services);

    // What the user does. False: nothing was taken, and the composer keeps it all.
    bool submit_input(std::string_view text, std::vector<core::providers::ChatImage> const& images);
    void stop();

    // What the application tells it.
    void follow(PlayerState player) { player_ = std::move(player); }
    void use(std::optional<ProviderChoice> provider) { provider_ = std::move(provider); }
    void use(SpeechModelChoice speech) { speech_ = std::move(speech); }

    void take_in(Wishes& wishes); // once a frame

    // What the views draw.
    [[nodiscard]] std::span<ChatRow const> rows() const { return rows_.all(); }
    [[nodiscard]] Cards& cards() { return cards_; }
    [[nodiscard]] Cards const& cards() const { return cards_; }
    [[nodiscard]] bool answering() const { return running_.has_value(); }
    [[nodiscard]] bool stopping() const { return running_ && running_->stopping; }

private:
    struct RunningTurn {
        RowId answer_row;
        Film film;          // as it was sent
        std::string text{}; // streamed so far
        std::size_t shown_above = 0; // how much of it stands in earlier rows of this turn
        bool stopping = false;
    };

    bool start_turn(std::string_view text, std::vector<core::providers::ChatImage> const& images);
    void take_event(TurnEvent const& event);
    void take_text(std::string_view piece);
    void take_status(core::chat::perception::PerceptionStatus const& status);
    void finish_turn(TurnOutcome outcome);
    void show_failure(core::chat::session::SessionError const& error);
    void apply_actions(core::chat::parser::ParsedReply reply, Film const& film, RowId under);

    ChatServices services_;
    PlayerState player_;
    std::optional<ProviderChoice> provider_;
    SpeechModelChoice speech_;

    Rows rows_;
    std::shared_ptr<core::chat::session::ChatSession> session_ =
        std::make_shared<core::chat::session::ChatSession>();
    std::optional<RunningTurn> running_;
    Cards cards_;
    core::runtime::Tasks tasks_; // the last member: its end comes first
};

} // namespace AiSelkwin::session
