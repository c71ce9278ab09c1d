/*
 * Runs list_models against a local HTTP server that gives prepared answers, and checks the two
 * neighbours of that call: the test of a model name and the wording of a connection test. A case
 * builds a provider whose base address is the local server, lists its models and compares a single
 * flat string, so a success and a failure are expected in the same form. The paging test also
 * reads back the requests that the server recorded, because the order and the encoding of the
 * queries matter as much as the result.
 */
#include "core/providers/models.h"

#include "tests/support/http_server.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::providers::models {
namespace {

using aiselkwin_tests::Exchange;
using aiselkwin_tests::HttpServer;
using aiselkwin_tests::PlainAnswer;
using testing::ElementsAre;

// The same base path serves each provider, which is why even Ollama's tags are expected under
// /v1/api/tags.
ActiveProvider at(HttpServer const& server, std::string_view id) {
    return {server.url("/v1/"), SecretText("key"), catalog::entry_by_id(id)};
}

// "name size seconds" of each, or the text of the failure
std::string listed(ActiveProvider const& provider) {
    auto const models = list_models(net::client::shared_client().value(), provider, {});
    if (!models) return text_of(models.error());
    std::string text;
    for (auto const& model : *models) {
        text += model.name;
        // A size or time that was not understood leaves no trace, so "b;" means that the model has
        // neither.
        if (model.size) text += fmt::format(" {}", *model.size);
        if (model.modified) text += fmt::format(" {}", std::chrono::system_clock::to_time_t(*model.modified));
        text += ";";
    }
    return text;
}

TEST(ModelList, ReadsWhatEachProviderAnswers) {
    // Names come back trimmed, sorted and once each: " b ", "a", "b", " ", the number 5 and {}
    // give "a;b;". For Ollama, a size of -1, the time "soon" and a date in year 1 are dropped
    // while the model stays; 08:52:19 at -07:00 is 15:52:19 UTC, or 1722786739. A missing list is
    // empty for openai but an error for ollama.
    struct {
        std::string_view provider, path;
        PlainAnswer answer;
        std::string_view expected;
    } const cases[] = {
        {"openai",
         "/v1/models",
         {200, R"({"data":[{"id":" b "},{"id":"a"},{"id":"b"},{"id":" "},{"id":5},{}]})"},
         "a;b;"},
        {"together", "/v1/models", {200, R"([{"id":"a"}])"}, "a;"},
        {"openai", "/v1/models", {200, R"({"object":"list"})"}, ""},
        {"openai", "/v1/models", {200, "<html>"}, "unreadable answer: a model list that is not JSON"},
        {"openai", "/v1/models", {403, ""}, "the API key was refused (HTTP 403)"},
        {"ollama",
         "/v1/api/tags",
         {200, R"({"models":[{"name":"b","size":-1,"modified_at":"soon"},
                  {"model":"a","size":12,"modified_at":"2024-08-04T08:52:19.385-07:00"},{"name":"","model":"c"},
                  {"name":"d","modified_at":"0001-01-01T00:00:00Z"}]})"},
         "a 12 1722786739;b;d;"},
        {"ollama",
         "/v1/api/tags",
         {200, R"({"error":"x"})"},
         "unreadable answer: a model list without models"},
    };
    for (auto const& c : cases) {
        HttpServer server;
        server.answer(std::string(c.path), c.answer);
        EXPECT_EQ(listed(at(server, c.provider)), c.expected) << c.answer.body;
    }
}

TEST(ModelList, AsksPageAfterPageButNotForever) {
    HttpServer server;
    // The cursor "b/=" holds characters with a meaning in a query, so it must arrive as b%2F%3D.
    server.answer_in_turn("/v1/models", {{200, R"({"data":[{"id":"b"}],"has_more":true,"last_id":"b/="})"},
                                         {200, R"({"data":[{"id":"a"}],"has_more":false,"last_id":"a"})"}});
    EXPECT_EQ(listed(at(server, "anthropic")), "a;b;");

    // Each page names the same next page, so only the listing's own limit ends it, after ten
    // requests. The repeated model appears once, without its "models/" prefix, and the one that
    // cannot generate content is left out.
    HttpServer endless;
    endless.answer("/v1/models", {200, R"({"nextPageToken":"t","models":[
        {"name":"models/chat","supportedGenerationMethods":["countTokens","generateContent"]},
        {"name":"models/vectors","supportedGenerationMethods":["embedContent"]}]})"});
    EXPECT_EQ(listed(at(endless, "gemini")), "chat;");

    std::vector<std::string> targets;
    for (auto const& request : server.requests())
        targets.push_back(request.target);
    EXPECT_THAT(targets, ElementsAre("/v1/models?limit=1000", "/v1/models?limit=1000&after_id=b%2F%3D"));
    EXPECT_EQ(endless.requests().size(), 10U);
    EXPECT_EQ(endless.requests().back().target, "/v1/models?pageSize=1000&pageToken=t");
}

TEST(ModelNames, NeverLeadToAnotherPathOfTheServer) {
    for (std::string const& name :
         {std::string(" llama3.2:3b "), std::string("library/qwen"), std::string(256, 'a')})
        EXPECT_TRUE(check_model_name_for_path(name)) << name;
    // Refused are empty, "." and ".." segments, a blank or "?" within the name, a letter outside
    // ASCII, and 257 characters where 256 still pass.
    for (std::string const& name :
         {std::string(), std::string("../x"), std::string("a//b"), std::string("a/./b"), std::string("/a"),
          std::string("a/"), std::string("a b"), std::string("é"), std::string("a?b"), std::string(257, 'a')})
        EXPECT_FALSE(check_model_name_for_path(name)) << name;
}

TEST(ConnectionTest, NamesWhatTheUserCanDoSomethingAbout) {
    namespace client = net::client;
    // An invalid address and an unreachable server read the same to the user, while an answer that
    // is too large keeps its limit in the text.
    struct {
        std::expected<std::vector<ModelInfo>, ProviderError> listing;
        std::string_view expected;
    } const cases[] = {
        {std::vector<ModelInfo>(1), "connected: 1 model available"},
        {std::vector<ModelInfo>{}, "connected: 0 models available"},
        {std::unexpected(Network{client::InvalidUrl{"x"}}), "the server does not respond"},
        {std::unexpected(ServerUnreachable{"http://x", "y"}), "the server does not respond"},
        {std::unexpected(Network{client::TooLarge{5}}), "the test failed: the answer is larger than 5 bytes"},
        {std::unexpected(RateLimited{}), "rate limited: try again in a moment"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(probe::text_of(probe::outcome_from_listing(c.listing)), c.expected);
}

} // namespace
} // namespace aiselkwin_core::providers::models
