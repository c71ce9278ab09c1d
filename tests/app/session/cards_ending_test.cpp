/*
 * Stops the cards in the middle of each kind of work and checks what is left: threads and child
 * programs, files in the film's folder, and the undo journal. Most tests start something slow and
 * hand over to one shared ending, which demands that work is under way and then that nothing
 * remains. The others let a run or an undo finish within the time given and read the journal back
 * from disk.
 */
#include "cards_bench.h"

#include "core/providers/catalog.h"
#include "tests/support/http_server.h"

#include <chrono>
#include <fstream>
#include <gmock/gmock.h>
#include <set>
#include <thread>

namespace AiSelkwin::session {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// What goes on in this process: child programs, and threads that work for somebody.
std::set<std::string> at_work() {
    std::set<std::string> names;
    // Linux keeps one folder here for each thread, with its name and the ids of the child
    // processes it started.
    for (auto const& thread : fs::directory_iterator("/proc/self/task")) {
        std::string name, child;
        std::getline(std::ifstream(thread.path() / "comm"), name);
        // The two names left out may stay alive without counting as work.
        if (name.starts_with("slk-") && name != "slk-net" && name != "slk-spawner") names.insert(name);
        for (std::ifstream children(thread.path() / "children"); children >> child;)
            names.insert("child " + child);
    }
    return names;
}

// However the program ends, nothing goes on and nothing half written stays.
class CardEnding : public CardsBench {
protected:
    CardEnding() { // what this machine's ffmpeg can do is found out once, and not stopped, however long it takes
        auto const id = cut(slow, "first.mp4");
        auto const is_known = [&] {
            auto const* const ready = card(id).in<card_phase::Ready>();
            return ready && !ready->encoders.under_way();
        };
        // One wait gives up after some minutes, so it is repeated until the encoders are known.
        while (!until(is_known)) {
        }
        cards.clear();
    }
    void end() {
        EXPECT_TRUE(cards.busy());
        auto const start = std::chrono::steady_clock::now();
        // Two seconds are granted for ending, and the check below leaves ample room for a busy
        // machine.
        cards.finish_by(start + std::chrono::seconds(2));
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
        std::set<std::string> left; // a thread that has answered takes a moment to go
        do
            left = at_work();
        while (!left.empty() && std::chrono::steady_clock::now() < start + std::chrono::seconds(20));
        EXPECT_THAT(left, IsEmpty());
        EXPECT_THAT(files(), ElementsAre("film.mp4"));
        EXPECT_TRUE(cards.all().empty());
    }
    // Enlarging to 3840 across with the slowest of settings keeps ffmpeg at work long enough to be
    // interrupted.
    static constexpr auto slow = "-c:v libx264 -preset veryslow -vf scale=3840:-2";
};

TEST_F(CardEnding, DuringACheck) {
    // Nothing waits for the card to settle, so its check is still running when the end comes.
    cut(slow, "out.mp4");
    end();
}

TEST_F(CardEnding, DuringAPreview) {
    auto const id = cut(slow, "out.mp4");
    // The check has to be over first, so that it is the preview that gets interrupted.
    settled(id);
    cards.preview(id);
    end();
}

TEST_F(CardEnding, DuringARunWithOthersWaiting) {
    auto const first = cut(slow, "one.mp4"), second = cut(slow, "two.mp4");
    settled(first), settled(second);
    cards.run(first);
    cards.run(second);
    // Progress above zero shows that the first run is really encoding while the second still waits
    // in the queue.
    EXPECT_TRUE(until([&] { return progress() > 0; }));
    EXPECT_GT(files().size(), 1U); // it writes
    end();
}

TEST_F(CardEnding, DuringABatch) {
    auto const id =
        propose(R"({"action":"ffmpeg","arguments":"-c:v libx264 -preset veryslow -vf scale=3840:-2",
                                "output":"{name}.mkv","batch":["film.mp4"]})");
    settled(id);
    cards.run(id);
    end();
}

// Nobody has looked at the result yet when the window closes.
TEST_F(CardEnding, WhatWasMadeInTheLastMomentCanStillBeUndone) {
    // Copying one second without encoding is over almost at once.
    auto const id = cut("-t 1 -c copy", "out.mp4");
    settled(id);
    cards.run(id);
    // Watches the folder instead of running frames, so the cards have not yet taken in the result
    // when they are told to finish.
    while (!fs::exists(folder.path() / "out.mp4"))
        std::this_thread::yield();
    cards.finish_by(std::chrono::steady_clock::now() + std::chrono::seconds(30));
    frame(); // as the conversation asks for it
    EXPECT_THAT(notes, ElementsAre("Created: " + (folder.path() / "out.mp4").string()));
    // A second journal on the same file reads what was really written to disk.
    auto const kept = core::jobs::journal::UndoJournal(data.path() / "undo.json").read();
    ASSERT_TRUE(kept);
    EXPECT_EQ(kept->size(), 1U);
}

TEST_F(CardEnding, WaitsForAnUndo) {
    run(cut("-t 1 -c copy", "short.mp4"));
    cards.undo().ask(player.film);
    ASSERT_TRUE(until([&] { return cards.undo().question(); }));
    cards.undo().confirm(player.film);
    // No frame runs after the confirmation, so finishing itself must wait until the undo has
    // removed short.mp4 and emptied the journal.
    cards.finish_by(std::chrono::steady_clock::now() + std::chrono::seconds(30));
    EXPECT_THAT(files(), ElementsAre("film.mp4"));
    auto const kept = core::jobs::journal::UndoJournal(data.path() / "undo.json").read();
    EXPECT_TRUE(kept && kept->empty());
}

TEST_F(CardEnding, DuringATranslation) {
    folder.file("film.srt", "1\n00:00:00,000 --> 00:00:01,000\nGood evening\n");
    aiselkwin_tests::HttpServer server;
    // The answer is begun but never completed, which holds the translation open until the client
    // goes away.
    server.script("/chat/completions", [](auto& exchange) {
        exchange.begin();
        exchange.wait_until_client_leaves();
    });
    choices = {.provider = ProviderChoice{.entry = core::providers::catalog::entry_by_id("openai"),
                                          .model = "some-model",
                                          .address = server.url("")},
               .speech = {}};
    auto const id = propose(R"({"action":"translate_subtitles","input":"film.srt","target_language":"fr"})");
    settled(id);
    cards.run(id);
    // The request has arrived, so the translation is under way when the end comes.
    server.wait_for_requests(1);
    // The shared ending expects the film alone in the folder, so the subtitle this test added has
    // to go first.
    fs::remove(folder.path() / "film.srt");
    end();
}

} // namespace
} // namespace AiSelkwin::session
