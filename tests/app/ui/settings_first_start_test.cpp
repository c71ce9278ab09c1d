// Someone starts the program for the first time with nothing but a film: three steps later a model answers.

#include "core/base/json.h"
#include "core/i18n.h"
#include "tests/support/app_bench.h"
#include "tests/support/http_server.h"
#include "tests/support/keyring.h"
#include "tests/support/provider_server.h"

#include <fstream>

namespace AiSelkwin::ui::settings {
namespace {

namespace core = aiselkwin_core;
using core::i18n::tr;
using core::i18n::tr_args;
using gui::Key;

// Walks through the onboarding in the running program, from choosing a provider to its key and on
// to the examples, and checks what is shown, asked of the server and stored. A test usually points
// services.provider_address at a local server, calls start(), presses its way on and waits with
// until() for what a server or the keyring has to answer. Program and fixture share one KeyStore,
// so stored_key() reads what the program wrote. stored() comes last: no test touches the program
// after it.
class FirstStart : public testing::Test {
protected:
    FirstStart() { bench.services.chat.turns.keys = store; }
    ~FirstStart() {
        // The keyring outlives the test, and a key left in it would keep the onboarding away from
        // the next one. Providers without a key are tried too, so the result is of no interest.
        for (auto const& entry : core::providers::catalog::entries())
            (void)store->delete_key(entry.id);
    }
    void start() {
        bench.start();
        bench.until([&] { return bench.shows(tr("Onboarding.Title")); });
    }
    void press(std::string_view button) {
        bench.click(button);
        bench.frame();
    }
    // As Tab and Enter do it, without a pointer.
    void press_by_keyboard(std::string_view button) {
        reach(button);
        bench.frame({gui::KeyPressed{Key::Enter}});
        bench.frame();
    }
    void reach(std::string_view control) {
        // Looks before it presses, so a control that already has the focus costs no Tab. The limit
        // of 60 turns a control that cannot be reached into a failure instead of an endless loop.
        for (int i = 0; i < 60; i++) {
            auto const* const focused = bench.context.focused_control();
            if (focused && focused->access.name == control) return;
            bench.frame({gui::KeyPressed{Key::Tab}});
            bench.frame();
        }
        FAIL() << control;
    }
    std::string stored_key(std::string_view provider) const {
        // A provider without a key gives an empty string. The text is copied because the view
        // points into a temporary SecretText.
        return std::string(store->get_key(provider).value().value_or(core::SecretText()).view());
    }
    // Declared before bench, so it is there when the constructor hands it over, and bench is
    // destroyed first.
    std::shared_ptr<core::secrets::KeyStore const> store = std::make_shared<core::secrets::KeyStore const>(
        std::make_unique<core::secrets::CredentialStoreBackend>());
    test::AppBench bench;
};

TEST_F(FirstStart, LeadsToAnAnswerByKeyboardAlone) {
    aiselkwin_tests::ProviderServer model;
    // The answer comes in two pieces, which the chat has to join to the "Good evening" waited for
    // below.
    model.answer({.text = {"Good", " evening"}});
    bench.services.provider_address = model.provider("anthropic").base_url;
    start();
    press_by_keyboard("Anthropic");
    press_by_keyboard(tr("Onboarding.Continue"));
    bench.frame({gui::Typed("sk-first")}); // the field has the keyboard
    bench.frame({gui::KeyPressed{Key::Enter}});
    bench.until([&] { return bench.shows(tr("Onboarding.ExamplesSection")); });
    bench.frame();
    // Stops the test on null, since the next line goes through the pointer.
    ASSERT_TRUE(bench.context.focused_control());
    EXPECT_EQ(bench.context.focused_control()->access.name, tr("Onboarding.Finish")) << "for a second Enter";
    // An example closes the onboarding and only fills the composer. The single request so far is
    // the one for the model list.
    press_by_keyboard(tr("Onboarding.ExampleAudio"));
    EXPECT_FALSE(bench.shows(tr("Onboarding.Title")));
    EXPECT_EQ(bench.app->chat().composer.text, tr("Onboarding.ExampleAudio"));
    EXPECT_EQ(model.requests().size(), 1U) << "for the models: nothing is said before Send";

    // The key is written in the background. Without this wait it could reach the keyring after the
    // destructor has emptied it.
    bench.until([&] { return stored_key("anthropic") == "sk-first"; });
    bench.frame({gui::KeyPressed{gui::Key::Enter}});
    bench.until([&] { return bench.shows("Good evening"); });
    // The first request is the one for the models, so the key was already in use before anything
    // was sent to the chat.
    EXPECT_EQ(model.requests().front().header("x-api-key"), "sk-first");
    auto const stored = bench.stored();
    EXPECT_EQ(stored.active_provider, "anthropic");
    EXPECT_TRUE(stored.onboarding_seen);
}

TEST_F(FirstStart, TestsTheKeyAndFindsAModel) {
    aiselkwin_tests::HttpServer server;
    bench.services.provider_address = server.url("/v1");
    start();
    press("Groq"); // has no usual model
    press(tr("Onboarding.Continue"));
    press(tr_args("Settings.KeyPage", {"console.groq.com"})); // who has no key yet
    EXPECT_TRUE(bench.asked<gui::OpenLink>());
    // Nothing has been typed and the server has no answer prepared: the missing key is noticed
    // without asking it.
    press(tr("Onboarding.Save"));
    EXPECT_TRUE(bench.shows(tr("Onboarding.TestMissingKey")));
    bench.frame({gui::Typed("sk-second")}); // the field has the keyboard
    server.answer("/v1/models", {.status = 401});
    press(tr("Onboarding.Test"));
    bench.until([&] { return bench.shows(tr("Onboarding.TestBadKey")); });
    press(tr("Onboarding.Save"));
    bench.until([&] { return bench.shows(tr("Onboarding.TestBadKey")); });
    EXPECT_TRUE(bench.shows(tr("Onboarding.KeySection"))) << "there is no model to go on with";

    // model-b comes first in the reply and model-a by name. With no usual model for this provider,
    // model-a is the one stored.
    server.answer("/v1/models", {.body = R"({"data": [{"id": "model-b"}, {"id": "model-a"}]})"});
    press(tr("Onboarding.Save"));
    bench.until([&] { return bench.shows(tr("Onboarding.ExamplesSection")); });
    press(tr("Onboarding.Finish"));
    auto const stored = bench.stored();
    EXPECT_EQ(stored.active_provider, "groq");
    EXPECT_EQ(stored.provider_models.at("groq"), "model-a");
}

TEST_F(FirstStart, PrefersTheUsualModelToTheFirstOfTheList) {
    aiselkwin_tests::HttpServer server;
    bench.services.provider_address = server.url("/v1");
    // babbage is first both in the reply and by name, so gpt-4o can only win by being preferred.
    server.answer("/v1/models", {.body = R"({"data": [{"id": "babbage"}, {"id": "gpt-4o"}]})"});
    start();
    press("OpenAI");
    press(tr("Onboarding.Continue"));
    // The hint stands in the empty field, so a click on it gives the field the keyboard before
    // anything is typed.
    bench.click(tr("Onboarding.KeyHint"));
    bench.frame({gui::Typed("sk")});
    press(tr("Onboarding.Test"));
    bench.until([&] { return bench.shows(tr_args("Onboarding.TestOk", {"2"})); });
    press(tr("Onboarding.Save"));
    EXPECT_EQ(bench.stored().provider_models.at("openai"), "gpt-4o");
}

TEST_F(FirstStart, SkipsNoStepForADoubleClick) {
    aiselkwin_tests::HttpServer server;
    bench.services.provider_address = server.url("/v1");
    server.answer("/v1/models", {.body = R"({"data": [{"id": "gpt-4o"}]})"});
    start();
    press("OpenAI");
    auto const double_click = [&](std::string_view button) {
        // The place is taken from the last frame painted, so the button must be on show by then.
        // Both clicks go to that same point, whatever the first one puts there.
        bench.double_click(bench.context.last().named(tr(button))->rect.centre());
        bench.frame();
    };
    double_click("Onboarding.Continue");
    EXPECT_TRUE(bench.shows(tr("Onboarding.KeySection")));
    EXPECT_FALSE(bench.shows(tr("Onboarding.TestMissingKey"))) << "nobody has pressed Save";
    bench.click(tr("Onboarding.KeyHint"));
    bench.frame({gui::Typed("sk")});
    press(tr("Onboarding.Test"));
    bench.until([&] { return bench.shows(tr_args("Onboarding.TestOk", {"1"})); });
    double_click("Onboarding.Save");
    // The second click must neither choose an example, which would fill the composer, nor close
    // the page.
    EXPECT_TRUE(bench.shows(tr("Onboarding.ExamplesSection")));
    EXPECT_EQ(bench.app->chat().composer.text, "");
    bench.until([&] { return stored_key("openai") == "sk"; });
}

TEST_F(FirstStart, PassesOverAUsualModelThatIsGoneAndThoseThatCannotTalk) {
    aiselkwin_tests::HttpServer server;
    bench.services.provider_address = server.url("/v1");
    start();
    press("OpenAI");
    press(tr("Onboarding.Continue"));
    bench.click(tr("Onboarding.KeyHint"));
    bench.frame({gui::Typed("sk")});
    server.answer("/v1/models", {.status = 403}); // it may talk all the same
    press(tr("Onboarding.Save"));
    bench.until([&] { return bench.shows(tr("Onboarding.TestBadKey")); });

    // The count in the message is 4, the whole reply, but only gpt-9 is fit to be chosen.
    // Text-Embedding-1 is passed over in spite of its capitals, though it would come first in byte
    // order.
    server.answer("/v1/models", {.body = R"({"data": [{"id": "dall-e-3"}, {"id": "gpt-4o-audio"},
        {"id": "gpt-9"}, {"id": "Text-Embedding-1"}]})"});
    press(tr("Onboarding.Test"));
    bench.until([&] { return bench.shows(tr_args("Onboarding.TestOk", {"4"})); });
    press(tr("Onboarding.Save"));
    EXPECT_TRUE(bench.shows(tr_args("Onboarding.Model", {"OpenAI", "gpt-9"})));
    EXPECT_EQ(bench.stored().provider_models.at("openai"), "gpt-9");
}

TEST_F(FirstStart, ReachesAServerOfOnesOwnWithItsKey) {
    aiselkwin_tests::HttpServer server;
    bench.services.provider_address = server.url("/v1");
    server.answer("/v1/models", {.body = R"({"data": []})"});
    start();
    press(tr("Onboarding.CustomProvider"));
    press(tr("Onboarding.Continue"));
    EXPECT_TRUE(bench.shows(tr_args("Onboarding.ServerAddress", {"http://localhost:8000/v1"})));
    // Unlike Groq above, a server of one's own is asked even without a key. Its empty list keeps
    // the user on this step.
    press(tr("Onboarding.Save"));
    bench.until([&] { return bench.shows(tr("Onboarding.NoModels")); });
    bench.click(tr("Onboarding.KeyHint"));
    bench.frame({gui::Typed("sk-own")});
    server.answer("/v1/models", {.body = R"({"data": [{"id": "own-model"}]})"});
    press(tr("Onboarding.Save"));
    bench.until([&] { return bench.shows(tr("Onboarding.ExamplesSection")); });
    // The last request is the one that counts, as the earlier one was made before the key was
    // typed.
    EXPECT_EQ(server.requests().back().header("authorization"), "Bearer sk-own");
    bench.until([&] { return stored_key("openai_compatible") == "sk-own"; });
}

TEST_F(FirstStart, IsNotForThoseWhoHaveAKeyOrNeedNoneOrHaveSeenIt) {
    // The reasons are plain char pointers, hence the string_view below: == between two pointers
    // would compare addresses.
    for (auto const reason : {"key", "local", "seen", "script"}) {
        SCOPED_TRACE(reason);
        test::AppBench other;
        other.services.chat.turns.keys = store;
        // Deleted again at the end of the round, or the later reasons would be tested with a key
        // present and prove nothing.
        if (reason == std::string_view("key")) (void)store->set_key("mistral", core::SecretText("sk"));
        if (reason == std::string_view("local")) other.settings.active_provider = "ollama";
        if (reason == std::string_view("seen")) other.settings.onboarding_seen = true;
        if (reason == std::string_view("script")) other.wanted.exit_after_first_frame = true;
        other.start(true);
        other.until([&] { return other.shows(tr("Settings.UnusableAtStart")); }); // comes once it is settled
        EXPECT_FALSE(other.shows(tr("Onboarding.Title")));
        (void)store->delete_key("mistral");
    }
}

TEST_F(FirstStart, NeverMakesTheKeyringAsk) {
    aiselkwin_tests::KeyringDialog dialog;
    dialog.answer_next("pw");
    ASSERT_TRUE(store->set_key("openai", core::SecretText("sk"), core::secrets::Prompt::Allowed));
    dialog.lock();
    // Should a dialog come up after all, it is dismissed and the test goes on to the check of
    // was_shown().
    dialog.dismiss_next();
    // Waits for the title, so a key that lies in a locked keyring does not keep the onboarding
    // away.
    start();
    EXPECT_FALSE(dialog.was_shown());
    press(tr("Onboarding.Skip"));
    EXPECT_FALSE(bench.shows(tr("Onboarding.Title")));
    EXPECT_TRUE(bench.stored().onboarding_seen);
}

} // namespace
} // namespace AiSelkwin::ui::settings
