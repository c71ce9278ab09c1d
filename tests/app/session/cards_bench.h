/*
 * Feeds proposals through the model's own reply format into the cards and collects the rows, notes
 * and wishes that come out. Answers arrive through callbacks and worker threads, so the helpers
 * wait by running frames until a condition holds. Between frames the test sleeps until the wake
 * source sets a flag under the mutex. Tests derive from the fixture and may change its player,
 * choices and free room as they go.
 */
#pragma once

// Cards as the application drives them, without a window: a film in a folder of its own, frames that come
// when something wakes them, and what the conversation and the application would hear.

#include "app/session/cards.h"
#include "core/base/channel.h"
#include "core/chat/parser.h"
#include "core/player/opened_video.h"
#include "tests/support/media.h"
#include "tests/support/one_key.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace AiSelkwin::session {

namespace fs = std::filesystem;

class CardsBench : public testing::Test {
protected:
    explicit CardsBench(fs::path const& film_to_copy = aiselkwin_tests::small_film()) {
        fs::copy_file(film_to_copy, folder.path() / "film.mp4");
        player.film = open("film.mp4");
    }

    Film open(std::string const& name) const {
        // The receiving end is kept, though unused, so that the channel stays whole while the film
        // is opened.
        auto const [sender, ignored] = core::channel<core::player::opening::IsThere>();
        auto const answer = core::player::opening::open({.video = folder.path() / name}, sender);
        // Throws if the answer is anything but a film, so a test cannot go on without one.
        return std::get<Film>(answer);
    }

    // An action as the model writes it.
    std::expected<CardId, std::string> propose_any(std::string const& action) {
        auto reply = core::chat::parser::parse_reply("```json\n" + action + "\n```", player.film->path());
        if (reply.actions.size() != 1) throw std::runtime_error("not an action: " + action);
        // The outer optional tells whether an answer has come at all; the inner value is either
        // the card's id or the reason for the refusal.
        std::optional<std::expected<CardId, std::string>> answer;
        cards.propose({.action = std::move(reply.actions.front()), .under = {}, .film = player.film},
                      [&](auto const& card) { answer = card; });
        until([&] { return answer.has_value(); });
        return *answer;
    }
    // For actions that must be accepted: a refusal throws here.
    CardId propose(std::string const& action) { return propose_any(action).value(); }
    CardId cut(std::string const& arguments, std::string const& output) {
        return propose(R"({"action":"ffmpeg","arguments":")" + arguments + R"(","output":")" + output +
                       "\"}");
    }

    void frame() {
        // Notes that are posted and notes that are kept land in the same list, in the order they
        // come.
        auto const note = [&](fs::path const&, std::string text) { notes.push_back(std::move(text)); };
        cards.take_in({.player = player,
                       .wishes = wishes,
                       .show = [&](RowKind, std::string text) { rows.push_back(std::move(text)); },
                       .post_note = note,
                       .keep_note = note});
        // Wishes pile up over the frames, so a test can look for one that came several frames
        // earlier.
        std::ranges::move(wishes.take(), std::back_inserter(wished));
    }

    // Frames come as in the window: when somebody wakes it.
    bool until(std::function<bool()> const& reached) {
        // One deadline for the whole wait; waking does not extend it.
        auto const deadline = std::chrono::steady_clock::now() + std::chrono::minutes(4);
        // A frame runs before the first check, and the lock is gone before the next frame starts.
        // A wake during a frame needs the same mutex and would block if it were still held.
        for (frame(); !reached(); frame()) {
            std::unique_lock lock(mutex);
            // The flag is read and cleared in one step. A wake that came during the frame has left
            // it set, so the wait returns at once and no wake is lost.
            if (!woken.wait_until(lock, deadline, [&] { return std::exchange(awake, false); })) return false;
        }
        return true;
    }
    // What the card has come to, once it waits for the user or has ended.
    std::string settled(CardId id) {
        until([&] { return !card(id).works() && card(id).state() != CardState::Queued; });
        return text_of(card(id));
    }
    std::string run(CardId id) {
        // A card that settles on anything else is not run, and its text is returned as it is.
        if (settled(id) == "Ready") cards.run(id);
        return settled(id);
    }

    double progress() const { // of the work that runs
        // Zero also stands for a first job that is not running or has no known fraction yet.
        if (cards.queue().jobs().empty()) return 0;
        auto const state = cards.queue().state(cards.queue().jobs().front().id);
        auto const* const running = std::get_if<core::jobs::job_state::Running>(&state);
        return running ? core::jobs::fraction_of(running->progress).value_or(0) : 0;
    }

    // The card must exist: the result of the search is not checked.
    ActionCard const& card(CardId id) const { return *cards.find(id); }
    // Gives the oldest wish of this kind, or null. The pointer goes into the list and may dangle
    // after the next frame adds to it.
    template <class W> W const* wish() const {
        for (auto const& one : wished)
            if (auto const* const found = std::get_if<W>(&one)) return found;
        return nullptr;
    }
    std::vector<std::string> files() const { // in the film's folder, hidden ones too
        std::vector<std::string> names;
        for (auto const& entry : fs::directory_iterator(folder.path()))
            names.push_back(entry.path().filename());
        // A directory is listed in no fixed order, and tests compare the names in sequence.
        std::ranges::sort(names);
        return names;
    }

    aiselkwin_tests::TemporaryFolder folder;
    // Apart from the film's folder, so that the undo journal never shows up among its files.
    aiselkwin_tests::TemporaryFolder data;
    PlayerState player;
    Choices choices{.provider = ProviderChoice{.entry = core::providers::catalog::entry_by_id("openai"),
                                               .max_retries = 3},
                    .speech = {}};
    // Bytes; a check that nobody waits for may still ask when the test is over.
    std::shared_ptr<std::atomic<std::uint64_t>> free_room =
        std::make_shared<std::atomic<std::uint64_t>>(1'000'000'000);
    Wishes wishes;
    std::vector<Wish> wished;
    std::vector<std::string> rows, notes;

private:
    std::mutex mutex;
    std::condition_variable woken;
    bool awake = false;
    // Declared after the mutex, the condition and the flag it uses, and before the cards that wake
    // through it.
    core::WakeSource source{[this] {
        std::lock_guard const lock(mutex);
        awake = true;
        woken.notify_all();
    }};

protected:
    core::WakeSource& wake() { return source; }
    // Declared last and so destroyed first, while all that its callbacks reach is still alive. The
    // choices are read anew at each call, so a test may replace them after construction.
    Cards cards{source.wake(),
                {.choices = [this] { return choices; },
                 .means = {.free_room = [room = free_room](fs::path const&) { return room->load(); }},
                 .keys = aiselkwin_tests::one_key("key-1"),
                 .journal = core::jobs::journal::UndoJournal(data.path() / "undo.json"),
                 .trash = core::jobs::move_to_trash}};
};

} // namespace AiSelkwin::session
