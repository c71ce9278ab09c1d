// What a frame of the chat costs while an answer streams into a long conversation: it must not depend on how much
// of the answer is there already.
//
//     cmake --build --preset release --target chat_panel_bench && build/release/chat_panel_bench

#include "app/ui/chat/chat_panel.h"
#include "app/ui/look/theme.h"
#include "core/base/json.h"
#include "core/providers/catalog.h"
#include "tests/support/http_server.h"
#include "tests/support/one_key.h"

#include <atomic>
#include <benchmark/benchmark.h>
#include <chrono>
#include <nlohmann/json.hpp>
#include <string>
#include <thread>

namespace {

using namespace AiSelkwin;
using Clock = std::chrono::steady_clock;

std::string words(std::size_t bytes) {
    std::string text;
    while (text.size() < bytes)
        text += text.size() % 300 < 12 ? "and then it ends.\n" : "something happens ";
    return text;
}

// Answers every question with `opening`; after the last one come further words for as long as one listens.
class Model {
public:
    std::string opening;
    std::atomic<bool> goes_on = false;
    aiselkwin_tests::HttpServer server;

    Model() {
        server.script("/chat/completions", [this](aiselkwin_tests::Exchange& exchange) {
            exchange.begin(200, {{"content-type", "text/event-stream"}});
            exchange.send(piece(opening));
            while (goes_on) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                exchange.send(piece("word "));
            }
            exchange.send("data: [DONE]\n\n");
        });
    }

private:
    static std::string piece(std::string const& text) {
        aiselkwin_core::Json const event = {{"choices", {{{"delta", {{"content", text}}}}}}};
        return "data: " + aiselkwin_core::json::to_text(event) + "\n\n";
    }
};

struct Conversation {
    Conversation() {
        choices.provider =
            session::ProviderChoice{.entry = aiselkwin_core::providers::catalog::entry_by_id("openai"),
                                    .model = "model-1",
                                    .local_server = {},
                                    .address = model.server.url("")};
    }
    void ask(std::string answer) {
        model.opening = std::move(answer);
        chat.submit_input("What happens in the film?");
    }
    void frame() {
        context.frame({.now = now += std::chrono::milliseconds(16), .size = {344, 640}}, [&](gui::Ui& ui) {
            ui::theme::install_tokens(ui.context(), false);
            panel.show(ui, chat, wishes);
        });
    }
    // Until that much of the last answer stands, or it is over.
    void listen(std::size_t length) {
        while (chat.answering() && chat.rows().back().text.size() < length)
            chat.take_in(wishes);
    }

    Model model;
    gui::Context context;
    session::Wishes wishes;
    session::Choices choices;
    session::ChatView chat{
        {}, {.turns = {.keys = aiselkwin_tests::one_key("key-1")}, .choices = [this] { return choices; }}};
    ui::chat::ChatPanel panel;
    gui::Instant now{};
};

// Frames that show something new, once that much of the last answer stands.
void streamed_answer(benchmark::State& run) {
    constexpr int messages = 200;
    Conversation conversation;
    for (int i = 0; i < messages / 2; i++) {
        conversation.ask(words(800));
        conversation.listen(std::string::npos);
    }
    conversation.model.goes_on = true;
    auto const length = static_cast<std::size_t>(run.range(0));
    conversation.ask(words(length));
    conversation.listen(length);
    conversation.frame();
    for (auto _ : run) {
        conversation.listen(conversation.chat.rows().back().text.size() + 1);
        auto const start = Clock::now();
        conversation.frame();
        run.SetIterationTime(std::chrono::duration<double>(Clock::now() - start).count());
    }
    conversation.model.goes_on = false;
    conversation.listen(std::string::npos);
}
BENCHMARK(streamed_answer)->Arg(500)->Arg(50'000)->UseManualTime()->Iterations(500);

} // namespace

BENCHMARK_MAIN();
