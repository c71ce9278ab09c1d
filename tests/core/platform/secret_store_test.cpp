#include "core/platform/secret_store.h"

#include "tests/support/keyring.h"

#include <gtest/gtest.h>

namespace {

using namespace aiselkwin_core;
using namespace aiselkwin_core::platform;
using Kind = SecretStoreError::Kind;

SecretName const name{.service = "AiSelkwin test", .account = "é somebody"};

TEST(SecretStore, StoresReplacesFindsAndRemoves) {
    ASSERT_TRUE(remove_secret(name, Prompt::Never)); // another test's
    EXPECT_EQ(find_secret(name, Prompt::Never).value(), std::nullopt);
    for (auto const* text : {"first", " second \n", ""}) {
        ASSERT_TRUE(store_secret(name, SecretText(text), Prompt::Never));
        EXPECT_EQ(find_secret(name, Prompt::Never).value(), SecretText(text));
    }
    EXPECT_EQ(find_secret({.service = name.service, .account = "somebody"}, Prompt::Never).value(),
              std::nullopt);
    EXPECT_TRUE(remove_secret(name, Prompt::Never));
    EXPECT_EQ(find_secret(name, Prompt::Never).value(), std::nullopt);
    EXPECT_TRUE(remove_secret(name, Prompt::Never));
}

TEST(SecretStore, ALockedKeyringIsReportedWithoutAsking) {
    ASSERT_TRUE(store_secret(name, SecretText("kept"), Prompt::Never));
    {
        aiselkwin_tests::LockedKeyring const locked;
        EXPECT_EQ(find_secret(name, Prompt::Never).error().kind, Kind::Locked);
        EXPECT_EQ(store_secret(name, SecretText("new"), Prompt::Never).error().detail,
                  "the keyring is locked");
        EXPECT_EQ(remove_secret(name, Prompt::Never).error().kind, Kind::Locked);
    }
    EXPECT_EQ(find_secret(name, Prompt::Never).value(), SecretText("kept"));
    EXPECT_TRUE(remove_secret(name, Prompt::Never));
}

TEST(SecretStore, MayAskForThePasswordWhenAPersonWantsIt) {
    ASSERT_TRUE(store_secret(name, SecretText("kept"), Prompt::Never));
    aiselkwin_tests::KeyringDialog dialog;
    dialog.answer_next("pw");
    EXPECT_EQ(find_secret(name, Prompt::Allowed).value(), SecretText("kept"));

    dialog.lock();
    dialog.answer_next("pw");
    EXPECT_TRUE(store_secret(name, SecretText("new"), Prompt::Allowed));
    EXPECT_EQ(find_secret(name, Prompt::Never).value(), SecretText("new"));

    dialog.lock();
    dialog.dismiss_next();
    EXPECT_FALSE(store_secret(name, SecretText("lost"), Prompt::Never));
    EXPECT_FALSE(dialog.was_shown());
    EXPECT_EQ(store_secret(name, SecretText("lost"), Prompt::Allowed).error().detail,
              "the keyring is locked");

    dialog.forget_keyring();
    EXPECT_EQ(store_secret(name, SecretText("lost"), Prompt::Never).error().detail, "there is no keyring");
}

TEST(SecretStore, AServiceThatDoesNotAnswerIsGivenUp) {
    auto const start = std::chrono::steady_clock::now();
    aiselkwin_tests::SilentKeyring const silent;
    EXPECT_EQ(find_secret(name, Prompt::Allowed).error().detail, "no answer in time");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));

    CancelFlag cancel;
    cancel.request_stop();
    EXPECT_THROW((void)find_secret(name, Prompt::Allowed, cancel.get_token()), Cancelled);
}

} // namespace
