/*
 * Stores API keys in the system keyring through KeyStore and then looks for them everywhere else:
 * in the log, in error texts and in the files under the home folder. A distinctive key makes such
 * a search conclusive. The remaining checks concern names and keys that are refused before or by
 * the store, and the state in which a refusal leaves an earlier key.
 */
#include "core/secrets.h"

#include "core/paths.h"
#include "core/settings.h"
#include "tests/support/keyring.h"
#include "tests/support/log_lines.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>

namespace {

using namespace aiselkwin_core;
using namespace aiselkwin_core::secrets;
using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

TEST(ApiKeys, LiveInTheKeyringAndNowhereElse) {
    aiselkwin_tests::LogLines lines;
    KeyStore const store(std::make_unique<CredentialStoreBackend>());
    // The blanks belong to the key and come back with it, while those around a provider's name are
    // ignored.
    SecretText const key(" sk-Never-Seen-Anywhere ");
    EXPECT_EQ(store.get_key("openai").value(), std::nullopt);
    ASSERT_TRUE(store.set_key(" openai", key));
    EXPECT_EQ(store.get_key("openai  ").value(), key);

    auto const settings_path = settings::settings_file_path().value();
    // Saved only so that a settings file is among the files searched below.
    ASSERT_TRUE(settings::save(settings::default_settings(), settings_path));
    std::string shown;
    {
        // Locked for this block only; the deletions further down need the keyring open again.
        aiselkwin_tests::LockedKeyring const locked;
        shown = text_of(store.set_key("openai", key).error());
    }
    EXPECT_EQ(shown, "the system keyring is locked or did not answer: ***");
    for (auto const& line : lines.take())
        EXPECT_THAT(line, Not(HasSubstr("Never-Seen")));
    // All that was written while the tests ran, the keyring's own encrypted file among it.
    int files = 0;
    for (auto const& entry : fs::recursive_directory_iterator(paths::home_folder().value())) {
        if (!entry.is_regular_file()) continue;
        ++files;
        EXPECT_THAT(aiselkwin_tests::read_file(entry.path()), Not(HasSubstr("Never-Seen"))) << entry.path();
    }
    // Without this, a search that found no files would pass as well.
    EXPECT_GE(files, 2);

    EXPECT_TRUE(store.delete_key("openai"));
    // Deleting a key that is no longer there succeeds too.
    EXPECT_TRUE(store.delete_key("openai"));
    EXPECT_EQ(store.get_key("openai").value(), std::nullopt);
}

TEST(ApiKeys, LimitsAreKeptBeforeTheKeyringIsAsked) {
    KeyStore const store(std::make_unique<CredentialStoreBackend>());
    EXPECT_EQ(text_of(store.get_key(" \t").error()), "no provider name");
    std::string wide; // each takes two UTF-16 units
    // 640 characters of two units each make 1280, which is still accepted; the "x" added below
    // makes 1281.
    for (int i = 0; i < 640; ++i)
        wide += "😀";
    ASSERT_TRUE(store.set_key("grok", SecretText(wide)));
    auto const refused = store.set_key("grok", SecretText(wide + "x"));
    EXPECT_EQ(text_of(refused.error()),
              "the system keyring refused the operation: a name or the key is too long for this keyring");
    // The refused key has not touched the one stored before.
    EXPECT_EQ(store.get_key("grok").value(), SecretText(wide));
    EXPECT_TRUE(store.delete_key("grok"));
    // A name that is too long, one that contains a NUL and one that is not UTF-8 are refused, even
    // for reading.
    for (auto const& id : {std::string(514, 'x'), std::string("a\0b", 3), std::string("\xff")})
        EXPECT_TRUE(std::holds_alternative<StoreRefused>(store.get_key(id).error()));
}

} // namespace
