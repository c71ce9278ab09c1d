/*
 * Checks what is made of text that comes from users, model names and servers. An address is
 * brought into one normal form or refused with a message, and a catalogue entry then decides which
 * address counts for it. Vision support is read off the names of provider and model, and a
 * Retry-After value is turned into a delay. The tests are tables, and no server is contacted.
 */
#include "core/providers/base_address.h"
#include "core/providers/error.h"
#include "core/providers/vision.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::providers {
namespace {

TEST(BaseAddress, IsPutInItsNormalFormOrRefused) {
    std::string const no_scheme = "the server address must start with http:// or https://";
    // The second column is the normal form or the text of the error. Normalising trims blanks and
    // closing slashes, lowers scheme and host, and drops the default port, the query and the
    // fragment.
    struct {
        std::string_view text;
        std::string expected;
    } const cases[] = {
        {" http://127.0.0.1:8080/v1/// ", "http://127.0.0.1:8080/v1"},
        {"HTTP://Server:80/", "http://server"},
        {"https://server/v1?key=a#b", "https://server/v1"},
        {"  ", "the server address is empty"},
        {"server:8080", no_scheme},
        {"server:8080/v1", no_scheme},
        {"127.0.0.1:8080", no_scheme},
        {"ftp://127.0.0.1", "the scheme \"ftp:\" is not allowed: only http:// and https:// are"},
        {"abc:def", "the scheme \"abc:\" is not allowed: only http:// and https:// are"},
        {"http://", "the server address has no host"},
        {"http://me@server", "the server address must not carry a user name or a password"},
        {"http://:secret@server", "the server address must not carry a user name or a password"},
        {"http://a b", "the server address is not a valid URL"},
    };
    for (auto const& c : cases) {
        auto const address = parse_base_url(c.text);
        EXPECT_EQ(address ? *address : text_of(address.error()), c.expected) << c.text;
    }
}

TEST(BaseAddress, OfAnEntryComesFromWhereTheCatalogueSays) {
    auto const resolve = [](std::string_view id, std::string_view local,
                            std::optional<std::string_view> custom) {
        // Folds any error into one word. The id must be in the catalogue, since the entry is
        // dereferenced at once.
        return catalog::base_url_for(*catalog::entry_by_id(id), local, custom).value_or("refused");
    };
    // Ollama takes the local address and ignores the custom one; without a local one there is
    // nothing to fall back on.
    EXPECT_EQ(resolve("ollama", "http://box:1/", "http://other"), "http://box:1");
    EXPECT_EQ(resolve("ollama", "", std::nullopt), "refused");
    // Here the custom address counts and the local one does not. A blank one counts as not given
    // and leads to the entry's own default.
    EXPECT_EQ(resolve("lmstudio", "http://box:1", " "), "http://localhost:1234/v1");
    EXPECT_EQ(resolve("lmstudio", "http://box:1", " http://other/ "), "http://other");
    // A fixed address, which neither setting can replace.
    EXPECT_EQ(resolve("openai", "http://box:1", "http://other"), "https://api.openai.com/v1");
}

TEST(Vision, IsGuessedFromTheModelsName) {
    using enum catalog::VisionSupport;
    // Unknown is not No: for openai and anthropic it still leaves vision active, for the other
    // providers here it does not. Openrouter names carry the provider before the slash, so
    // "openai/gpt-4" is judged like "gpt-4" at openai, while "gpt-4o/" has no model left to judge.
    struct {
        std::string_view provider, model;
        catalog::VisionSupport support;
        bool active;
    } const cases[] = {
        {"openai", " GPT-4o ", Yes, true},
        {"openai", "gpt-4-turbo-preview", Yes, true},
        {"openai", "gpt-4-0613", No, false},
        {"openai", "gpt-4", No, false},
        {"anthropic", "claude-2.1", No, false},
        {"anthropic", "claude-next", Unknown, true},
        {"grok", "grok-3", Unknown, false},
        {"ollama", "gemma3:4b", Yes, true},
        {"ollama", "gpt-4o", Unknown, false},
        {"openrouter", "openai/gpt-4o", Yes, true},
        {"openrouter", "gpt-4o/", Unknown, false},
        {"openrouter", "openai/gpt-4", No, false},
        {"openai", "  ", Unknown, true},
        {"mistral", "mistral-medium-latest", Yes, true},
        {"mistral", "codestral-latest", Unknown, false},
        {"openrouter", "anthropic/claude-sonnet-5", Yes, true},
        {"openrouter", "google/gemini-3-pro", Yes, true},
        {"ollama", "qwen3-vl:8b", Yes, true},
    };
    for (auto const& c : cases) {
        EXPECT_EQ(catalog::model_supports_vision(c.provider, c.model), c.support) << c.model;
        EXPECT_EQ(catalog::active_model_supports_vision(c.provider, c.model), c.active) << c.model;
    }
}

TEST(RetryAfter, IsANumberOfSecondsOrADate) {
    // A fixed now makes the dates below exact: 08:50:37 is 60 seconds later, and 09:50:37 +0100 is
    // the same moment.
    auto const now = std::chrono::system_clock::from_time_t(784111777); // Sun, 06 Nov 1994 08:49:37 GMT
    // A date gone by means no wait, which is 0 and not the absence of a delay. The last two are
    // well formed but too large: the number exceeds 64 bits, and the year 9999 lies beyond a
    // 64-bit count of nanoseconds since 1970.
    struct {
        std::string_view value;
        int seconds; // -1: no delay
    } const cases[] = {
        {" +120 ", 120},
        {"Sun, 06 Nov 1994 08:50:37 GMT", 60},
        {"6 Nov 1994 09:50:37 +0100", 60},
        {"Sun, 06 Nov 1994 08:00:00 GMT", 0},
        {"-5", -1},
        {"+", -1},
        {"1.5", -1},
        {"", -1},
        {"soon", -1},
        {"Sun, 31 Feb 1994 08:50:37 GMT", -1},
        {"99999999999999999999", -1},
        {"Fri, 31 Dec 9999 23:59:59 GMT", -1},
    };
    for (auto const& c : cases) {
        auto const delay = parse_retry_after(c.value, now);
        // -1 can stand for no delay because a negative number is refused and a past date gives 0.
        EXPECT_EQ(delay ? std::chrono::duration_cast<std::chrono::seconds>(*delay).count() : -1, c.seconds)
            << c.value;
    }
}

} // namespace
} // namespace aiselkwin_core::providers
