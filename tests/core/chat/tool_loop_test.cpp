/*
 * Runs whole turns of run_tool_loop against a local server that plays prepared answers in order,
 * and checks both the outcome and the requests that arrived. Calls in an answer are carried out
 * and their results go into the next request, until the model makes no more calls or until a
 * limit, a cut answer, a failure or a stop ends the turn. The conversation and the refusals last
 * for a whole test, so a second turn builds on what the first one left.
 */
#include "core/chat/tools/loop.h"

#include "core/base/json.h"
#include "tests/support/media.h"
#include "tests/support/provider_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::tools {
namespace {

using aiselkwin_tests::ProviderServer;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;

// It lists a hardware encoder that nobody has seen working.
FfmpegToolContext ffmpeg_context() {
    ffmpeg::catalog::Catalog catalog;
    for (char const* const encoder : {"h264_nvenc", "libx264", "aac"})
        catalog.encoders.push_back({.name = encoder});
    return {"ffmpeg", std::make_shared<ffmpeg::catalog::Catalog const>(std::move(catalog))};
}

class ToolLoop : public testing::Test {
protected:
    // The collected text is emptied for each new turn, so that it can be compared with the text of
    // one outcome. The session, the refusals and the stop flag are the fixture's own and carry
    // over.
    ToolLoopRequest request() {
        shown.clear();
        return {.session = conversation,
                .refusals = refusals,
                .client = client,
                .provider = provider,
                .model = "model-1",
                .text = "Do it",
                .text_sink = [this](std::string_view piece) { shown += piece; },
                .token = turn_stop.get_token(),
                .ffmpeg = ffmpeg_context()};
    }
    std::expected<ToolTurnOutcome, session::SessionError> turn() { return run_tool_loop(request()); }
    // The names of the tools that a request offered.
    std::vector<std::string> offered(std::size_t request) const {
        std::vector<std::string> names;
        Json const body = server.request(request);
        // A request without tools has no such field and gives an empty list, by which the tests
        // see that nothing was offered.
        for (Json const& tool : body.value("tools", Json::array()))
            names.push_back(tool["function"]["name"]);
        return names;
    }

    ProviderServer server;
    // Members are initialized in the order of their declaration, so the server has to stand before
    // the provider that is made from it.
    providers::ActiveProvider provider = server.provider("openai");
    net::client::HttpClient client = net::client::shared_client().value();
    session::ChatSession conversation;
    // What a turn learns about a model that takes no tools has to last, so that the next turn does
    // not offer them again.
    ToolRefusalSet refusals;
    CancelFlag turn_stop;
    std::string shown;
};

providers::ToolCall call(std::string name, std::string arguments = "") {
    // The id is built before the name is moved away, since the members are initialized in this
    // order. Two calls of the same tool get the same id.
    return {.id = "id-" + name, .name = std::move(name), .arguments = std::move(arguments)};
}

TEST_F(ToolLoop, AnswersCallsUntilTheModelIsDone) {
    // The first call only looks something up, and the second proposes an action. Both are
    // answered, but only the second counts among the actions of the reply.
    server.answer({.text = {"I check"},
                   .calls = {call("recipe", R"({"id":"convert.to_mp4"})"), call("refresh_directory")}});
    server.answer({.text = {"Done", "."}});
    auto const outcome = turn();
    ASSERT_TRUE(outcome) << text_of(outcome.error());
    // The pieces of one answer are joined as they come, "Done" and ".", while a blank line parts
    // one answer from the next.
    EXPECT_EQ(outcome->text, "I check\n\nDone.");
    EXPECT_EQ(shown, outcome->text);
    EXPECT_EQ(outcome->reply.text, outcome->text);
    EXPECT_THAT(outcome->reply.actions, SizeIs(1));
    // The last answer made no calls and so adds no step.
    ASSERT_THAT(outcome->steps, SizeIs(1));
    EXPECT_THAT(
        outcome->steps[0].answers,
        ElementsAre(HasSubstr("available now: -map 0:V:0 -map 0:a? -c:v libx264"), HasSubstr("accepted")));

    // The session keeps the action as it would stand in a text, and the model gets its answers back.
    std::string const block = "```json\n{\"action\":\"refresh_directory\"}\n```";
    // The block is written where the call was made, between the two answers. It stands only in the
    // session: neither the outcome's text nor what was shown has it.
    EXPECT_EQ(conversation.snapshot_messages().back().text, "I check\n\n" + block + "\n\nDone.");
    EXPECT_EQ(action_calls_text(*outcome), block);
    EXPECT_THAT(json::to_text(server.request(1)),
                HasSubstr("available now: -map 0:V:0 -map 0:a? -c:v libx264"));
    EXPECT_THAT(offered(1), SizeIs(13));
}

TEST_F(ToolLoop, ReadsTheTextWhenNoActionWasCalled) {
    std::string const block = "```json\n{\"action\":\"refresh_directory\"}\n```";
    // Neither call proposes an action: one is a lookup without its arguments, the other names a
    // tool that does not exist. So the block in the next answer is read as the action.
    server.answer({.text = {"I check"}, .calls = {call("recipe"), call("dance")}});
    server.answer({.text = {block}});
    auto const outcome = turn();
    ASSERT_TRUE(outcome) << text_of(outcome.error());
    EXPECT_THAT(outcome->reply.actions, SizeIs(1));
    // The block is taken out of the reply's text, but the outcome's own text still has it.
    EXPECT_EQ(outcome->reply.text, "I check\n\n");
    EXPECT_EQ(action_calls_text(*outcome), outcome->text);

    // After a call the text only repeats what was called.
    server.answer({.text = {block}, .calls = {call("refresh_directory")}});
    server.answer({.text = {"Done"}});
    auto const called = turn();
    ASSERT_TRUE(called) << text_of(called.error());
    EXPECT_THAT(called->reply.actions, SizeIs(1));
}

TEST_F(ToolLoop, EndsWithAnAnswerThatWasCutInsideACall) {
    auto const cut = aiselkwin_tests::AnswerEnd::LengthLimit;
    // The arguments break off inside the JSON. Such a call is neither carried out nor reported as
    // rejected, as the model did not get to finish it.
    server.answer({.calls = {call("ffmpeg", R"({"arguments":"-an)")}, .end = cut});
    auto const outcome = turn();
    ASSERT_TRUE(outcome) << text_of(outcome.error());
    EXPECT_TRUE(outcome->cut);
    EXPECT_THAT(outcome->reply.rejected, SizeIs(0));
    // The cut turn is kept all the same, as a question and its answer.
    EXPECT_THAT(conversation.snapshot_messages(), SizeIs(2));

    // A call that was complete before the cut still counts; only the last one is dropped as
    // unfinished. No further request follows, so the two turns have made two requests in all.
    server.answer({.calls = {call("refresh_directory", "{}"), call("ffmpeg")}, .end = cut});
    auto const half = turn();
    ASSERT_TRUE(half) << text_of(half.error());
    EXPECT_THAT(half->reply.actions, SizeIs(1));
    EXPECT_THAT(half->reply.rejected, SizeIs(0));
    EXPECT_THAT(server.requests(), SizeIs(2));
}

TEST_F(ToolLoop, LetsTheModelPerceiveTheVideo) {
    perception::PerceptionContext const context{.video = aiselkwin_tests::small_film(),
                                                .ffmpeg = "ffmpeg",
                                                .duration = seconds(2),
                                                .catalog = ffmpeg_context().catalog,
                                                .has_video = true,
                                                .sounds = {0}};
    server.answer(
        {.calls = {call("analyze", R"({"kind":"silences"})"), call("look_at", R"({"times":["1"]})")}});
    server.answer({.text = {"No silence"}});
    std::vector<std::string_view> statuses;
    std::vector<perception::MeasuredSpans> measured;
    auto asked = request();
    // The context is handed over as a pointer and has to live until the turn is over.
    asked.perception = &context;
    asked.on_status = [&](auto const& status) {
        // std::get throws on any other kind of status, so this also checks that nothing but an
        // analysis is announced.
        statuses.push_back(std::get<perception::Analyzing>(status).kind);
    };
    asked.on_spans = [&](perception::MeasuredSpans spans) { measured.push_back(std::move(spans)); };
    auto const outcome = run_tool_loop(std::move(asked));
    ASSERT_TRUE(outcome) << text_of(outcome.error());
    EXPECT_THAT(statuses, ElementsAre("silences"));
    EXPECT_THAT(measured, SizeIs(1));
    // The model cannot look at pictures, so that tool was never offered.
    EXPECT_THAT(outcome->steps[0].answers,
                ElementsAre(Not(HasSubstr("error")), "rejected: unknown action \"look_at\""));
    // An analysis is no action, so there is nothing to write down for the session.
    EXPECT_EQ(action_calls_text(*outcome), "");
}

TEST_F(ToolLoop, EndsAfterSixRequestsOrEightActions) {
    // Seven answers are prepared, but only six are asked for. The arguments are an array instead
    // of an object, which makes the lookups useless but does not end the turn.
    for (int i = 0; i < 7; i++)
        server.answer({.text = {std::to_string(i)}, .calls = {call("recipe", "[]")}});
    auto const chatty = turn();
    ASSERT_TRUE(chatty);
    EXPECT_EQ(chatty->text, "0\n\n1\n\n2\n\n3\n\n4\n\n5");
    EXPECT_THAT(server.requests(), SizeIs(6));

    // The first server still holds its seventh answer, so the second half needs a server of its
    // own.
    ProviderServer busy;
    provider = busy.provider("openai");
    // Nine actions come in one answer. Eight are accepted, the ninth is rejected, and the turn
    // ends without asking the model again.
    busy.answer({.calls = std::vector(9, call("refresh_directory"))});
    auto const active = turn();
    ASSERT_TRUE(active) << text_of(active.error());
    EXPECT_THAT(active->reply.actions, SizeIs(8));
    EXPECT_THAT(active->reply.rejected, SizeIs(1));
    EXPECT_THAT(busy.requests(), SizeIs(1));
}

TEST_F(ToolLoop, GoesOnWithoutToolsWhereTheModelTakesNone) {
    // The refused request is sent once more without tools within the same turn, and the action is
    // then read from the text. The second turn begins without tools at once, which makes three
    // requests and not four.
    server.refuse({.status = 400, .body = R"({"error":{"message":"This model does not support tools"}})"});
    server.answer({.text = {"Plain\n```json\n{\"action\":\"refresh_directory\"}\n```"}});
    server.answer({.text = {"Again"}});
    auto const first = turn();
    ASSERT_TRUE(first) << text_of(first.error());
    EXPECT_FALSE(first->used_tools);
    EXPECT_THAT(first->reply.actions, SizeIs(1));
    EXPECT_EQ(action_calls_text(*first), first->text);
    ASSERT_TRUE(turn());
    EXPECT_THAT(server.requests(), SizeIs(3));
    EXPECT_THAT(offered(0), SizeIs(13));
    EXPECT_THAT(offered(1), SizeIs(0));
    EXPECT_THAT(offered(2), SizeIs(0));
}

// What was proposed does not depend on the request that only tells the model that it was.
TEST_F(ToolLoop, KeepsItsActionsWhenALaterRequestFails) {
    std::string const block = "```json\n{\"action\":\"refresh_directory\"}\n```";
    // An action counts whether it was called or written in the text beside a mere lookup. In the
    // last case nothing was proposed, so nothing is worth keeping and the turn fails.
    struct {
        aiselkwin_tests::ModelAnswer first;
        std::size_t actions;
    } const cases[] = {
        {{.text = {"I look."}, .calls = {call("refresh_directory")}}, 1},
        {{.text = {"I look.\n" + block}, .calls = {call("recipe")}}, 1},
        {{.text = {"I look."}, .calls = {call("recipe")}}, 0},
    };
    for (auto const& c : cases) {
        server.answer(c.first);
        // The stream breaks off after its first words, which still belong to the text of the
        // outcome.
        server.answer({.text = {"It is"}, .end = aiselkwin_tests::AnswerEnd::Overloaded});
        auto const outcome = turn();
        ASSERT_EQ(outcome.has_value(), c.actions > 0);
        if (!outcome) continue;
        EXPECT_THAT(outcome->reply.actions, SizeIs(c.actions));
        EXPECT_TRUE(outcome->failure);
        EXPECT_THAT(outcome->text, testing::EndsWith("\n\nIt is"));
        EXPECT_EQ(shown, outcome->text);
    }
    // These are the question and answer of the first two cases. The question of the failed turn is
    // forgotten.
    EXPECT_THAT(conversation.snapshot_messages(), SizeIs(4));
    EXPECT_FALSE(conversation.is_busy());
}

TEST_F(ToolLoop, FailsWhenToolsAreRefusedLate) {
    // Here the refusal comes only after tools have been used. The turn is not started again
    // without them, as it is when the very first request is refused, but fails and leaves nothing
    // in the session.
    server.answer({.calls = {call("recipe")}});
    server.refuse({.status = 400, .body = "tools are not supported"});
    auto const outcome = turn();
    ASSERT_FALSE(outcome);
    EXPECT_EQ(outcome.error(),
              session::SessionError(providers::ProviderError(providers::model_without_tools)));
    EXPECT_THAT(conversation.snapshot_messages(), SizeIs(0));
    EXPECT_FALSE(conversation.is_busy());
}

TEST_F(ToolLoop, AsksNobodyWhenItWasStoppedBeforeItBegan) {
    server.answer({.text = {"Never shown"}});
    // The stop is requested before the turn begins, so neither a request nor the question may
    // leave a trace.
    turn_stop.request_stop();
    auto const outcome = turn();
    ASSERT_FALSE(outcome);
    EXPECT_EQ(outcome.error(), session::SessionError(providers::ProviderError(providers::WasCancelled{})));
    EXPECT_THAT(server.requests(), SizeIs(0));
    EXPECT_THAT(conversation.snapshot_messages(), SizeIs(0));
}

// Cards for "-an" would refuse.
TEST_F(ToolLoop, KeepsOnlyTheBestOfWhatTheModelProposes) {
    // The output is what two proposals are compared by: a later one for the same file takes the
    // place of the earlier one. The default lets most cases write to the same file.
    auto const cut = [](std::string const& options, std::string const& output = "cut.mp4") {
        return call("ffmpeg", R"({"arguments":")" + options + R"(","output":")" + output + "\"}");
    };
    // The output is the same pattern for each batch, so here the films have to tell two proposals
    // apart.
    auto const batch = [](std::string const& options, std::string const& film) {
        return call("ffmpeg",
                    R"({"arguments":")" + options + R"(","output":"{name}.mp4","batch":[")" + film + "\"]}");
    };
    auto const open = [](std::string const& video) {
        return call("app_command", R"({"command":"open_video","value":")" + video + "\"}");
    };
    auto const film = aiselkwin_tests::small_film().native();
    // In the first case "-t 2" replaces the refused "-an" for cut.mp4, and the repeated "-t 1"
    // counts once, so nothing is left to reject. Without a better proposal, as in the second case,
    // the refusal stays. In the fourth case "-t 3" replaces "-t 1" for a.mkv and leaves "-t 2" for
    // b.mkv alone.
    struct {
        // Each inner list holds the calls of one answer.
        std::vector<std::vector<providers::ToolCall>> steps;
        // Opening a video parts what stands before it from what follows: a transcription is kept
        // on either side, but the third one only repeats the second. A cut after a video that
        // cannot be opened is dropped without being rejected itself, unless another video is
        // opened in between.
        std::vector<std::string> accepted, rejected;
    } const cases[] = {
        {{{cut("-an"), cut("-t 1", "b.mp4")}, {cut("-t 2"), cut("-t 1", "b.mp4")}}, {"-t 2", "-t 1"}, {}},
        {{{cut("-an")}, {call("ffmpeg_help")}}, {}, {"ffmpeg"}},
        {{{cut("-t 1")}, {cut("-t 2")}}, {"-t 2"}, {}},
        {{{batch("-t 1", "a.mkv"), batch("-t 2", "b.mkv")}, {batch("-t 3", "a.mkv")}}, {"-t 2", "-t 3"}, {}},
        {{{call("transcribe"), open(film), call("transcribe"), call("transcribe")}},
         {"transcribe", "app_command", "transcribe"},
         {}},
        {{{open(film), cut("-an")}, {open(film), cut("-t 1")}}, {"app_command", "-t 1"}, {}},
        {{{open("no.mp4"), cut("-t 1")}}, {}, {"app_command"}},
        {{{open("no.mp4"), open(film), cut("-t 1")}}, {"app_command", "-t 1"}, {"app_command"}},
    };
    for (auto const& c : cases) {
        for (auto const& calls : c.steps)
            server.answer({.calls = calls});
        // An answer without calls ends the turn. Each case has to use up its answers, as any left
        // over would be played in the next one.
        server.answer({.text = {"Done"}});
        // Commands are told apart by their arguments, all other actions only by their name.
        auto const told = [](parser::AcceptedAction const& accepted) {
            auto const* const command = std::get_if<FfmpegAction>(&accepted.action);
            return command ? command->arguments : std::string(spec_of(accepted.action).name);
        };
        auto asked = request();
        asked.video = "/film.mkv";
        // This refuses "-an" and lets everything else pass, so the outcome does not depend on what
        // ffmpeg would say.
        asked.look_into = [&](auto const& accepted) -> std::expected<std::string, std::string> {
            if (told(accepted) == "-an") return std::unexpected("no");
            return "";
        };
        auto const outcome = run_tool_loop(std::move(asked));
        ASSERT_TRUE(outcome) << text_of(outcome.error());
        std::vector<std::string> accepted, rejected;
        std::ranges::transform(outcome->reply.actions, std::back_inserter(accepted), told);
        // value() throws if a rejected call has no action name, so each of them must have one.
        for (auto const& refused : outcome->reply.rejected)
            rejected.push_back(refused.action.value());
        EXPECT_EQ(accepted, c.accepted);
        EXPECT_EQ(rejected, c.rejected);
    }
}

TEST_F(ToolLoop, EndsWhenTheUserStopsIt) {
    server.answer({.text = {"Never"}, .calls = {call("refresh_directory")}});
    auto asked = request();
    // This replaces the sink of the fixture. The text arrives before the call, so the stop falls
    // inside the first answer: its action must not be kept and no second request may follow.
    asked.text_sink = [&](std::string_view) { turn_stop.request_stop(); };
    auto const outcome = run_tool_loop(std::move(asked));
    ASSERT_FALSE(outcome);
    EXPECT_EQ(outcome.error(), session::SessionError(providers::ProviderError(providers::WasCancelled{})));
    EXPECT_FALSE(conversation.is_busy());
    EXPECT_THAT(server.requests(), SizeIs(1));
}

TEST_F(ToolLoop, DropsTheActionsOfATurnThatIsStoppedAtItsEnd) {
    // The calls use up all the actions a turn may have, so no further request would follow in
    // which the stop could be noticed. The stop has to be seen at the end of the turn as well.
    auto calls = std::vector(parser::most_actions, call("refresh_directory"));
    calls.push_back(call("read_transcript"));
    server.answer({.calls = std::move(calls)});
    perception::PerceptionContext const context{.video = "/film.mkv", .catalog = ffmpeg_context().catalog};
    auto asked = request();
    asked.perception = &context;
    // The status comes from read_transcript, the last call, when the actions before it have
    // already been taken in. They are dropped nevertheless, and the turn ends as cancelled.
    asked.on_status = [this](auto const&) { turn_stop.request_stop(); };
    auto const outcome = run_tool_loop(std::move(asked));
    ASSERT_FALSE(outcome);
    EXPECT_EQ(outcome.error(), session::SessionError(providers::ProviderError(providers::WasCancelled{})));
}

} // namespace
} // namespace aiselkwin_core::chat::tools
