// A turn as the program runs one, from the system prompt to the checked action, in each wire format.

#include "core/chat/prompt.h"
#include "core/chat/tools/loop.h"
#include "core/providers/wire.h"
#include "tests/support/media.h"
#include "tests/support/provider_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::chat::tools {
namespace {

using aiselkwin_tests::ModelAnswer;
using aiselkwin_tests::ProviderServer;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;

// Raw JSON, because it serves twice: as the arguments of a tool call, and as the body of an action
// written in a text.
constexpr char const* cut = R"({"arguments":"-t 1 -c copy","output":"short.mp4"})";

std::vector<ModelAnswer> with_tools() {
    return {{.text = {"I measure."},
             .thought = "It wants a cut",
             .calls = {{"call-1", "analyze", R"({"kind":"silences"})"}}},
            {.thought = "No silence", .calls = {{"call-2", "look_at", R"({"times":["1"]})"}}},
            {.text = {"I cut ", "it."}, .calls = {{"call-3", "ffmpeg", cut}}},
            {.text = {"Press Run."}}};
}

std::vector<ModelAnswer> without_tools() {
    // Dropping the first brace of cut lets its fields go on in the object that was just opened,
    // behind the action's name.
    std::string const block = R"({"action":"ffmpeg",)" + std::string(cut).substr(1);
    // The pieces break in the middle of the word json, so the fence can be recognised only once
    // they are joined.
    return {{.text = {"I cut it.\n```js", "on\n" + block + "\n```"}, .thought = "It wants a cut"}};
}

TEST(WholeTurn, EndsInACheckedActionWithEveryProvider) {
    // What is shown is compared by its beginning, since the block of the ollama case stays in the
    // text behind its opening fence.
    struct {
        std::string_view provider;
        std::vector<ModelAnswer> answers;
        std::string shown;
    } const cases[] = {{"openai", with_tools(), "I measure.\n\nI cut it.\n\nPress Run."},
                       {"anthropic", with_tools(), "I measure.\n\nI cut it.\n\nPress Run."},
                       {"gemini", with_tools(), "I measure.\n\nI cut it.\n\nPress Run."},
                       {"ollama", without_tools(), "I cut it.\n```json\n"}};
    auto const film = aiselkwin_tests::small_film();
    auto const catalog = std::make_shared<ffmpeg::catalog::Catalog const>();
    auto const perceived = perception::context_for_turn(
        {.path = film, .duration = seconds(2), .video_codec = "h264", .audio_tracks = {{.index = 1}}},
        "ffmpeg", catalog, true);
    auto const client = net::client::shared_client().value();
    for (auto const& c : cases) {
        SCOPED_TRACE(c.provider);
        // A new server for each provider keeps the count of requests to this case alone.
        ProviderServer server;
        // The answers are queued before the turn starts, in the order in which the requests will
        // take them.
        for (auto const& answer : c.answers)
            server.answer(answer);
        auto const provider = server.provider(c.provider);
        session::ChatSession conversation;
        conversation.set_system_prompt(prompt::build_system_prompt(
            {.video = prompt::VideoFacts{.path = film, .duration = seconds(2)}, .catalog = catalog}));
        // The conversation, the refusals and the shown text outlive one turn: the lambda below
        // holds them by reference and is called twice. The text goes on growing in the second
        // turn, so it has to be compared before that.
        ToolRefusalSet refusals;
        std::string shown;
        auto const turn = [&](std::string text, std::vector<providers::ChatImage> images) {
            return run_tool_loop({.session = conversation,
                                  .refusals = refusals,
                                  .client = client,
                                  .provider = provider,
                                  .model = "model-1",
                                  .text = std::move(text),
                                  .images = std::move(images),
                                  .text_sink = [&](std::string_view piece) { shown += piece; },
                                  .video = film,
                                  .perception = &perceived});
        };

        auto const outcome = turn("Cut it like this", {{"image/png", "a picture"}});
        ASSERT_TRUE(outcome) << text_of(outcome.error());
        // What was streamed piece by piece and what the turn returns must be the same text, with
        // the same blank lines between steps.
        EXPECT_EQ(outcome->text, shown);
        EXPECT_THAT(shown, testing::StartsWith(c.shown));
        EXPECT_THAT(outcome->reply.rejected, SizeIs(0));
        ASSERT_THAT(outcome->reply.actions, SizeIs(1));
        EXPECT_EQ(std::get<FfmpegAction>(outcome->reply.actions[0].action).arguments, "-t 1 -c copy");
        // The call named only short.mp4; the checked action carries the full path, beside the
        // film.
        EXPECT_THAT(outcome->reply.actions[0].paths, ElementsAre(film.parent_path() / "short.mp4"));

        auto const sent = server.requests();
        ASSERT_THAT(sent, SizeIs(c.answers.size()));
        // Each request of the turn has to carry the system prompt, the question and the picture
        // again, also those that follow a tool call.
        for (auto const& request : sent)
            EXPECT_THAT(request.body,
                        testing::AllOf(HasSubstr("FFMPEG SURFACE"), HasSubstr("Cut it like this"),
                                       HasSubstr(providers::base64("a picture"))));
        if (outcome->used_tools) { // the model saw the frame that it asked for
            // Step 1 is the look_at call. Its picture can first appear in the request after it,
            // which is the third and so sent[2].
            ASSERT_THAT(outcome->steps, SizeIs(3));
            ASSERT_THAT(outcome->steps[1].images[0], SizeIs(1)) << outcome->steps[1].answers[0];
            EXPECT_THAT(sent[2].body,
                        HasSubstr(providers::base64(outcome->steps[1].images[0][0].picture.data)));
        }

        // The next turn knows what was said, and carries nothing else of this one.
        server.answer({.text = {"Bye"}});
        // Uses the same conversation, so the history of the first turn goes out with this request.
        ASSERT_TRUE(turn("Thanks", {}));
        // The picture is replaced by a short mark and the written action stays, as short.mp4
        // shows, while the thought, the call ids and the picture's data are gone. No call-1 may
        // appear even for providers that used tools a moment ago.
        EXPECT_THAT(server.requests().back().body,
                    testing::AllOf(HasSubstr("[image jointe]"), HasSubstr("short.mp4"), HasSubstr("Thanks"),
                                   Not(HasSubstr("It wants a cut")), Not(HasSubstr("call-1")),
                                   Not(HasSubstr(providers::base64("a picture")))));
    }
}

} // namespace
} // namespace aiselkwin_core::chat::tools
