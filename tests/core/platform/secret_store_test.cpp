#include "core/platform/secret_store.h"

#include "tests/support/keyring.h"

#include <gtest/gtest.h>

namespace {

using namespace aiselkwin_core;
using namespace aiselkwin_core::platform;
using Kind = SecretStoreError::Kind;

SecretName const name{.service = "AiSelkwin test", .account = "é somebody"};

TEST(SecretStore, StoresReplacesFindsAndRemoves) {
    EXPECT_EQ(find_secret(name).value(), std::nullopt);
    for (auto const* text : {"first", " second \n", ""}) {
        ASSERT_TRUE(store_secret(name, SecretText(text)));
        EXPECT_EQ(find_secret(name).value(), SecretText(text));
    }
    EXPECT_EQ(find_secret({.service = name.service, .account = "somebody"}).value(), std::nullopt);
    EXPECT_TRUE(remove_secret(name));
    EXPECT_EQ(find_secret(name).value(), std::nullopt);
    EXPECT_TRUE(remove_secret(name));
}

TEST(SecretStore, ALockedKeyringIsReportedWithoutAsking) {
    ASSERT_TRUE(store_secret(name, SecretText("kept")));
    {
        aiselkwin_tests::LockedKeyring const locked;
        EXPECT_EQ(find_secret(name).error().kind, Kind::Unavailable);
        EXPECT_EQ(store_secret(name, SecretText("new")).error().detail, "the keyring is locked");
        EXPECT_EQ(remove_secret(name).error().kind, Kind::Unavailable);
    }
    EXPECT_EQ(find_secret(name).value(), SecretText("kept"));
    EXPECT_TRUE(remove_secret(name));
}

TEST(SecretStore, AServiceThatDoesNotAnswerIsGivenUp) {
    auto const start = std::chrono::steady_clock::now();
    aiselkwin_tests::SilentKeyring const silent;
    EXPECT_EQ(find_secret(name).error().detail, "no answer in time");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

} // namespace
