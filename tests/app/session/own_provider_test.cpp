/*
 * Checks that a provider chosen by an answer of the model does not become the one that answers
 * until the user writes again. Settings are changed by hand and read back through the provider's
 * choices().
 */
#include "app/session/own_provider.h"
#include "core/providers/catalog.h"

#include <gtest/gtest.h>

namespace AiSelkwin::session {
namespace {

TEST(OwnProvider, IsTheUsersLatestChoiceUntilTheyWrite) {
    Choices settings;
    OwnProvider provider([&] { return settings; });
    auto const choose = [&](std::string_view id, std::string model) {
        settings.provider =
            ProviderChoice{.entry = core::providers::catalog::entry_by_id(id), .model = model};
    };
    auto const chosen_by_answer = [&](std::string_view id, std::string model) {
        // The order matters: the announcement comes before the change and follow() after it, so
        // that the change between them counts as made by the answer.
        provider.answer_chooses();
        choose(id, std::move(model));
        provider.follow();
    };
    auto const model = [&] { return provider.choices().provider->model; };

    choose("ollama", "own");
    chosen_by_answer("openai", "foreign");
    EXPECT_EQ(model(), "own");
    settings.provider->max_retries = 3; // is no choice of a provider, but holds
    EXPECT_EQ(provider.choices().provider->max_retries, 3);
    chosen_by_answer("openai", "another");
    EXPECT_EQ(model(), "own");

    // Nothing announced this change, so it is the user's own and holds at once, even after two
    // choices by answers.
    choose("openai", "looked at");
    EXPECT_EQ(model(), "looked at");
    chosen_by_answer("gemini", "foreign");
    EXPECT_EQ(model(), "looked at");

    // Writing accepts whatever the settings say now, which is the last choice by an answer.
    provider.user_writes();
    EXPECT_EQ(model(), "foreign");
}

} // namespace
} // namespace AiSelkwin::session
