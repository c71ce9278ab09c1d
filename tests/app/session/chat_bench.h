/*
 * ChatBench owns what a ChatView needs around it: the state of the player, the provider choice,
 * the list of wishes and a server that plays the model. A test queues answers on the server, says
 * something and then calls one of the until functions, which run frames until a condition holds.
 * Each frame shows the player to the chat and moves the wishes of the chat into `wished`, where
 * they stay for the test to look at.
 */
#pragma once

// A conversation without a window: frames come when something wakes it, and the model is a scripted one.

#include "app/session/chat_view.h"
#include "core/i18n.h"
#include "tests/support/one_key.h"
#include "tests/support/provider_server.h"
#include "tests/support/temporary_folder.h"

#include <chrono>
#include <condition_variable>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace AiSelkwin::session::test {

using core::i18n::tr;
using core::i18n::tr_args;

// Wakes as the window is woken.
class Awake {
    std::mutex mutex_;
    std::condition_variable changed_;
    bool woken_ = false;
    // Declared last, because its callback uses the three members above: they are built before it
    // and destroyed after it.
    core::WakeSource source_{[this] {
        std::lock_guard const lock(mutex_);
        woken_ = true;
        changed_.notify_all();
    }};

public:
    [[nodiscard]] core::Wake wake() const { return source_.wake(); }
    template <class Frame, class Condition> void until(Frame frame, Condition reached) {
        // Taken once, so the four minutes cover the whole wait and not each round.
        auto const deadline = std::chrono::steady_clock::now() + std::chrono::minutes(4);
        while (true) {
            frame();
            if (reached()) return;
            std::unique_lock lock(mutex_);
            // A wake that arrives while the frame runs leaves woken_ set, and the wait returns at
            // once. Without the flag it would be lost and the thread might sleep until the
            // deadline.
            if (!changed_.wait_until(lock, deadline, [this] { return woken_; })) break;
            woken_ = false;
        }
        // FAIL() returns from this function only; the calling test goes on with its next line.
        FAIL() << "it did not happen within four minutes";
    }
};

struct ChatBench {
    explicit ChatBench(ChatServices services = {}) : chat(awake.wake(), completed(std::move(services))) {
        choose("openai");
    }

    void choose(std::string_view provider) {
        auto const active = server.provider(provider);
        choices.provider = ProviderChoice{
            .entry = active.entry, .model = "model-1", .local_server = {}, .address = active.base_url};
    }
    // Its file need not exist.
    [[nodiscard]] Film film(std::string const& name) const {
        core::player::OpenedVideo opened;
        opened.media.path = folder.path() / name;
        opened.media.duration = core::seconds(60);
        opened.media.video_codec = "h264";
        opened.folder = folder.path();
        opened.ffmpeg = {"ffmpeg", "ffprobe"};
        // The key follows from the name alone, so two calls with the same name mean the same
        // conversation.
        opened.storage_key = opened.media.path.native();
        return std::make_shared<core::player::OpenedVideo const>(std::move(opened));
    }

    void frame() {
        chat.follow(player);
        chat.take_in(wishes);
        for (auto& wish : wishes.take())
            wished.push_back(std::move(wish));
    }
    template <class Condition> void until(Condition reached) {
        awake.until([this] { frame(); }, reached);
    }
    void until_answered() {
        // Both are asked, since the chat can still be held for the answer when none is running any
        // more.
        until([this] { return !chat.answering() && chat.hold() != Hold::Answering; });
    }
    void say(std::string text) {
        // Lets the chat see a player state that the test has just set before the message is sent.
        frame();
        chat.composer.text = std::move(text);
        EXPECT_TRUE(chat.submit_input());
    }
    // What the list shows.
    [[nodiscard]] std::vector<std::string> texts() const {
        std::vector<std::string> texts;
        for (auto const& row : chat.rows())
            if (!row.text.empty()) texts.push_back(row.text);
        return texts;
    }
    template <class Kind> [[nodiscard]] std::vector<Kind> wishes_of() const {
        std::vector<Kind> found;
        for (auto const& wish : wished)
            if (auto const* const one = std::get_if<Kind>(&wish)) found.push_back(*one);
        return found;
    }

    aiselkwin_tests::TemporaryFolder folder;
    aiselkwin_tests::ProviderServer server;
    Awake awake;
    PlayerState player;
    Choices choices;
    Wishes wishes;
    std::vector<Wish> wished;
    // The last member, so it is destroyed first, while everything it was given still exists.
    ChatView chat;

private:
    ChatServices completed(ChatServices services) {
        // Read anew at each call, so a test may change `choices` at any time.
        services.choices = [this] { return choices; };
        if (!services.turns.keys) services.turns.keys = aiselkwin_tests::one_key("key-1");
        return services;
    }
};

} // namespace AiSelkwin::session::test
