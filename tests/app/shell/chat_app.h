#pragma once

// The whole program with a film open and a model that answers as the test says.

#include "core/i18n.h"
#include "tests/support/app_bench.h"
#include "tests/support/media.h"
#include "tests/support/provider_server.h"

namespace AiSelkwin::shell {

namespace fs = std::filesystem;

struct ChatApp : test::AppBench {
    ChatApp() {
        fs::copy_file(aiselkwin_tests::small_film(), film);
        services.provider_address = server.provider("openai").base_url;
        settings.active_provider = "openai";
        settings.provider_models["openai"] = "model-1";
        wanted.video = film;
    }
    session::ChatView& open() {
        start();
        until_open(film);
        until([&] { return !app->chat().hold(); });
        return app->chat();
    }
    void ask(std::string text) {
        app->chat().composer.text = std::move(text);
        ASSERT_TRUE(app->chat().submit_input());
        until([&] { return !app->chat().hold(); });
    }
    void press(std::string_view key) { // once it can be seen
        until([&] {
            auto const* const control = context.last().named(core::i18n::tr(key));
            return control && control->enabled && control->rect.meets(control->clip);
        });
        click(core::i18n::tr(key));
    }
    // The newest card, once there are so many and it may run.
    core::jobs::CardId ready_card(std::size_t count = 1) {
        auto const& cards = app->chat().cards();
        until([&] {
            return cards.all().size() == count && cards.all().back().state() == session::CardState::Ready;
        });
        return cards.all().back().id;
    }
    void run_a_cut() { // to cut.mp4
        server.answer(
            {.calls = {{"call-1", "ffmpeg", R"({"output":"cut.mp4","arguments":"-t 1 -c copy"})"}}});
        server.answer({.text = {"Press Run."}});
        ask("Cut it");
        app->chat().cards().run(ready_card());
    }
    aiselkwin_tests::ProviderServer server;
    fs::path film = folder.path() / "clip.mp4";
};

} // namespace AiSelkwin::shell
