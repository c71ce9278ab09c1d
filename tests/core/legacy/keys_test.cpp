/*
 * Imports the API keys of an older configuration file into the system keyring and checks what is
 * stored, kept, refused and logged. run_import() looks through folders for the file and guards the
 * whole with a flag in the settings, while import_keys() takes the file's text and a function that
 * opens protected values. The last test holds the secret JSON reader against the general parser,
 * case by case.
 */
#include "core/legacy/keys.h"

#include "core/base/json.h"
#include "core/secret_json.h"
#include "tests/support/keyring.h"
#include "tests/support/log_lines.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

namespace {

using namespace aiselkwin_core;
using namespace aiselkwin_core::legacy_keys;
using aiselkwin_tests::LogLines;
using aiselkwin_tests::TemporaryFolder;
using secrets::KeyStore;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct OlderKeys : testing::Test {
    // The keyring outlives a test, so stored keys would leak into the next one. Deleting a key
    // that was never stored must succeed too, since each test sets only some. The store is still
    // alive here because members are destroyed after this body.
    ~OlderKeys() override {
        for (auto const* provider : {"openai", "anthropic", "gemini", "grok"})
            EXPECT_TRUE(store.delete_key(provider));
    }
    KeyStore store{std::make_unique<secrets::CredentialStoreBackend>()};
    LogLines lines;
};

// Stands for the system that protected the keys: it turns bytes into themselves, and refuses "foreign".
std::optional<SecretText> unprotect(std::span<std::byte const> blob) {
    SecretText text({reinterpret_cast<char const*>(blob.data()), blob.size()});
    return text.view() == "foreign" ? std::nullopt : std::optional(std::move(text));
}

TEST_F(OlderKeys, MoveIntoTheKeyringWithoutReplacingOne) {
    TemporaryFolder const folder;
    folder.file("config.json", "\xEF\xBB\xBF"
                               R"({"openaiapikey": "  sk-plain\u0021 ",
        "AnthropicApiKey": "older", "GeminiApiKey": "DPAPI:x", "GrokApiKey": 3, "Volume": 1.5e1})");
    // Set before the import, so that the "older" value in the file meets a key that is already
    // there.
    ASSERT_TRUE(store.set_key("anthropic", SecretText("newer")));
    // The first folder does not exist. The search must go on to the second.
    std::filesystem::path const folders[] = {folder.path() / "missing", folder.path()};
    settings::Settings settings;
    {
        // While the keyring is locked the import fails and the flag stays false, so a later start
        // tries again. The end of this block unlocks it for the import below.
        aiselkwin_tests::LockedKeyring const locked;
        KeyStore const fresh(std::make_unique<secrets::CredentialStoreBackend>());
        EXPECT_TRUE(std::holds_alternative<StoreFailed>(run_import(settings, folders, fresh)));
        EXPECT_FALSE(settings.legacy_keys_imported);
    }
    auto const outcome = std::get<Imported>(run_import(settings, folders, store));
    EXPECT_TRUE(settings.legacy_keys_imported);
    EXPECT_THAT(outcome.stored, ElementsAre("openai", "gemini"));
    EXPECT_THAT(outcome.already_present, ElementsAre("anthropic"));
    EXPECT_EQ(store.get_key("openai").value(), SecretText("sk-plain!"));
    EXPECT_EQ(store.get_key("anthropic").value(), SecretText("newer"));
    // The prefix in capitals does not mark a protected value, so the text is stored as it stands.
    EXPECT_EQ(store.get_key("gemini").value(), SecretText("DPAPI:x"));
    auto const log = lines.take();
    EXPECT_EQ(log.back(), "INFO API keys of the .NET version: 2 stored, 1 already present");
    // The log may give counts but no part of a key.
    for (auto const& line : log)
        EXPECT_THAT(line, testing::Not(HasSubstr("sk-")));

    // The flag alone stops a second import, although the file is still there.
    EXPECT_TRUE(std::holds_alternative<AlreadyImported>(run_import(settings, folders, store)));
    settings.legacy_keys_imported = false;
    // Only the missing folder is searched. Finding no file leaves the flag unset, so a file that
    // turns up later is still imported.
    EXPECT_TRUE(
        std::holds_alternative<NoOlderFile>(run_import(settings, std::span(folders).first(1), store)));
    EXPECT_FALSE(settings.legacy_keys_imported);
    EXPECT_THAT(lines.take(), IsEmpty());
}

TEST_F(OlderKeys, ProtectedOnesAreOpenedOrNamed) {
    struct {
        char const *value, *reason;
    } const cases[] = {
        {"dpapi:Zm9yZWlnbg==", "DPAPI does not decrypt it on this machine"},
        {"dpapi:Zm9yZWlnbg", "its base64 is not what the .NET version writes"},
        {"dpapi:Zm9y\\nZWlnbg==", "its base64 is not what the .NET version writes"},
        {"dpapi:Zm9yZWlnbh==", "its base64 is not what the .NET version writes"}, // stray bits
        {"dpapi:====", "its base64 is not what the .NET version writes"},
        {"dpapi:/w==", "it does not hold a text key"},
        {"dpapi:ICA=", "it does not hold a text key"},
        {"dpapi:", "it does not hold a text key"},
    };
    for (auto const& c : cases) {
        auto const file = std::string(R"({"GrokApiKey": ")") + c.value + "\"}";
        EXPECT_THAT(std::get<Imported>(import_keys(file, store, unprotect)).unreadable, ElementsAre("grok"));
        // The warning names the provider and the reason, never the value.
        EXPECT_EQ(lines.take().front(),
                  std::string("WARN The API key of the .NET version for grok is not imported: ") + c.reason +
                      ".");
    }
    // Blanks around the prefix and the base64 are ignored, but those inside the opened key belong
    // to it and are kept, unlike the blanks around a plain key.
    import_keys(R"({"GrokApiKey": " dpapi: IGtleSA= "})", store, unprotect);
    EXPECT_EQ(store.get_key("grok").value(), SecretText(" key "));
}

// The reader of its own must accept what the general parser accepts, and nothing more.
TEST(SecretJson, ReadsWhatTheGeneralParserReads) {
    // Sound objects come first, then mostly broken ones: bad escapes, lone surrogates, trailing
    // commas, missing quotes or ends. The last case gives its length of 10, because a string built
    // from the literal alone would stop at the zero byte.
    std::string const cases[] = {R"({})",
                                 R"( {"a" : "x" , "b":[1,{"c":null}, "d"], "a":"y\u00e9\ud83d\ude00\n\/"} )",
                                 R"({"a":{"b":{}},"c":[],"d":-1.5E+3,"e":""})",
                                 R"({"a":"x\q1})",
                                 R"({"a":"x",})",
                                 R"({"a":[1,]})",
                                 R"({"a":01})",
                                 R"({"a":"\ud83d"})",
                                 R"({"a":"\udc00"})",
                                 R"({"a":"\u12g4"})",
                                 R"({"a":"\u12)",
                                 R"({"a" "b"})",
                                 R"({"a":"b"} x)",
                                 R"({"a":"b")",
                                 R"({"a":tru})",
                                 R"({"a":})",
                                 R"({a:1})",
                                 "{\"a\":\"\n\"}",
                                 "{\"a\":\"\xff\"}",
                                 R"({"a":"b"]})",
                                 R"(["a"])",
                                 "",
                                 "{",
                                 "{\"a\":[[[[[1]]]]]}",
                                 std::string("{\"a\":\"b\"\0}", 10)};
    for (auto const& json : cases) {
        // With LastWins a repeated name counts once and keeps its later value: the second case has
        // "a" twice and "b", so two members are expected. A parse error or a top level that is no
        // object must give none.
        auto const expected = json::parse(json, json::DuplicateKeys::LastWins);
        auto const members = secret_json::members(json);
        EXPECT_EQ(members.size(), expected && expected->is_object() ? expected->size() : 0u) << json;
        for (auto const& [name, value] : members) {
            auto const text = json::as_text(json::member(*expected, name));
            // A member that holds no text is still listed, but without a value, so that callers
            // can tell it from a missing one.
            EXPECT_EQ(value, text ? std::optional(SecretText(*text)) : std::nullopt) << json;
        }
    }
    // Nesting this deep must be turned down in an orderly way: a reader that called itself for
    // each bracket without a limit could run out of stack.
    EXPECT_TRUE(secret_json::members("{\"a\":" + std::string(100'000, '[')).empty());
}

} // namespace
