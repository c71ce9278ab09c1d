/*
 * Sends sound to a transcription service and turns the answer into a subtitle file, with a local
 * HTTP server in the place of the service. A test sets the server's answer, runs the engine and
 * then looks at the written file, the recorded request and the reported progress. Other tests
 * cover refusals that must come before anything is sent, cancelling at two different moments, and
 * the choice of service from the settings.
 */
#include "core/whisper/cloud.h"

#include "core/runtime.h"
#include "core/whisper/cloud/messages.h"
#include "tests/support/http_server.h"
#include "tests/support/log_lines.h"
#include "tests/support/media.h"
#include "tests/support/one_key.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>

namespace aiselkwin_core::whisper {
namespace {

using namespace aiselkwin_tests;
using testing::HasSubstr;
namespace fs = std::filesystem;

// The fixture holds a server, a folder and the progress told so far. The folder is declared before
// the sound because the sound is created in it.
class CloudTranscription : public testing::Test {
protected:
    CloudTranscriber engine(std::string_view key, std::optional<fs::path> ffmpeg = {}) const {
        return {CloudService{providers::catalog::entry_by_id("groq"), server.url("/v1/"), "whisper-large-v3"},
                one_key(key), std::move(ffmpeg)};
    }
    // Gives the subtitles or the error text as one string, so a table can expect either. Progress
    // without a known fraction is noted as -1. The local model is Missing, which must not matter
    // to a cloud service.
    std::string outcome(CloudTranscriber const& engine, std::optional<std::string> language = "fr") {
        auto const result =
            engine.transcribe({.media = sound,
                               .model = Missing{},
                               .language = std::move(language),
                               .duration = aiselkwin_core::seconds(2)},
                              [&](auto fraction) { told.push_back(fraction.value_or(-1)); }, {});
        return result ? read_file(*result) : text_of(result.error());
    }
    void answer(std::string body, int status = 200) {
        server.answer("/v1/audio/transcriptions", {.status = status, .body = std::move(body)});
    }

    HttpServer server;
    TemporaryFolder folder;
    // A copy, since some tests change the size of the file.
    fs::path sound = folder.file("audio.wav", read_file(small_sound()));
    std::vector<double> told;
};

TEST_F(CloudTranscription, SendsCompressedSoundAndWritesItsWords) {
    // The second segment has no end, so it ends where it starts: 3,600,000 s is 1000 hours. The
    // blank line in its text is removed because it would end the subtitle early. In the third, -1
    // is raised to 0 and 0.0004 s rounds to 0 ms.
    answer(R"({"text":"...","segments":[{"id":0,"start":1.25,"end":2.5,"text":" Bonjour. "},)"
           R"({"start":3600000,"text":"Deux\n\nlignes"},{"start":-1,"end":0.0004,"text":"Fin"}]})");
    EXPECT_EQ(outcome(engine(" key-1 ", "ffmpeg")), "1\n00:00:01,250 --> 00:00:02,500\nBonjour.\n\n"
                                                    "2\n1000:00:00,000 --> 1000:00:00,000\nDeux\nlignes\n\n"
                                                    "3\n00:00:00,000 --> 00:00:00,000\nFin\n");
    auto const request = server.requests().at(0);
    EXPECT_EQ(request.header("authorization"), "Bearer key-1");
    auto const type = request.header("content-type");
    // The boundary is chosen by the sender, so it is read from the header. In the body it has two
    // dashes in front, and two more behind it at the end.
    auto const boundary = "--" + type.substr(type.find('=') + 1);
    auto const beginning =
        boundary + "\r\nContent-Disposition: form-data; name=\"model\"\r\n\r\nwhisper-large-v3\r\n" +
        boundary + "\r\nContent-Disposition: form-data; name=\"response_format\"\r\n\r\nverbose_json\r\n" +
        boundary + "\r\nContent-Disposition: form-data; name=\"language\"\r\n\r\nfr\r\n" + boundary +
        "\r\nContent-Disposition: form-data; name=\"file\"; filename=\"audio.ogg\"\r\n"
        "Content-Type: audio/ogg\r\n\r\nOggS";
    EXPECT_EQ(request.body.substr(0, beginning.size()), beginning);
    EXPECT_TRUE(request.body.ends_with("\r\n" + boundary + "--\r\n"));
    // A size under a tenth of the original shows that the sound was compressed before sending.
    EXPECT_LT(request.body.size(), fs::file_size(sound) / 10);
    // Fractions may stand still but not go back, and the last one is 1.
    EXPECT_TRUE(std::ranges::is_sorted(told));
    EXPECT_THAT(told, testing::Contains(0.5));
    EXPECT_EQ(told.back(), 1);
}

TEST_F(CloudTranscription, SendsTheSoundAsItIsWhereNothingCanCompressIt) {
    answer(R"({"segments":[{"start":0,"end":1,"text":"Hi"}]})");
    // The failing ffmpeg does not fail the transcription: the original file goes out under its own
    // name, byte for byte.
    EXPECT_THAT(outcome(engine("key-1", folder.program("ffmpeg", "exit 1")), {}), HasSubstr("Hi"));
    EXPECT_THAT(server.requests().at(0).body, HasSubstr("audio.wav"));
    EXPECT_THAT(server.requests().at(0).body, HasSubstr(read_file(sound)));
}

TEST_F(CloudTranscription, SaysWhatWentWrong) {
    // The first answer repeats the key in its message, as a service might. Neither the text for
    // the user nor the log may carry it on. Segments that hold just blanks count as no subtitles.
    struct {
        int status;
        std::string answer, expected;
    } const cases[] = {
        {401, R"({"error":{"message":"Incorrect API key provided: key-1"}})",
         "the transcription failed: Groq: the API key was refused (HTTP 401)"},
        {404, "", "the transcription failed: Groq: model not found"},
        {429, "", "the transcription failed: Groq: rate limited (HTTP 429)"},
        {503, "", "the transcription failed: Groq: the provider failed (HTTP 503)"},
        {200, "Bonjour",
         "the transcription failed: the transcription service answered something that is not JSON"},
        {200, "{}", "the transcription failed: the transcription service answered no segments"},
        {200, "\xff", "the transcription failed: the transcription service answered text that is not UTF-8"},
        {200, R"({"segments":[]})", "the transcription wrote no subtitles"},
        {200, R"({"segments":[{"start":0,"end":9,"text":" "}]})", "the transcription wrote no subtitles"},
    };
    LogLines log;
    for (auto const& c : cases) {
        answer(c.answer, c.status);
        EXPECT_EQ(outcome(engine("key-1")), c.expected);
    }
    EXPECT_THAT(log.take(), Not(testing::Contains(HasSubstr("key-1"))));
    // From here on each refusal must come before the request, so the count is compared again at
    // the end.
    auto const sent = server.requests().size();

    EXPECT_EQ(outcome(engine(" ")),
              "the transcription failed: no API key is configured for Groq: add one in Settings, AI");
    // A line break in the key would end the header line it is sent in.
    EXPECT_EQ(
        outcome(engine("key\n1")),
        "the transcription failed: Groq: the API key holds characters that cannot be sent: copy it again");
    EXPECT_THAT(outcome(engine("key-1"), "f\r\nx"), HasSubstr("is not one Whisper takes"));
    // Exactly 2 h 15 min is accepted, a minute more is not.
    EXPECT_TRUE(engine("key-1").check_length(seconds(2 * 3600 + 15 * 60)));
    EXPECT_THAT(text_of(engine("key-1").check_length(seconds(2 * 3600 + 16 * 60)).error()),
                HasSubstr("Groq takes at most 02:15:00 of sound in one go"));
    // One byte over 25 MB. The text rounds this to 25.0, so the limit is named beside it.
    fs::resize_file(sound, 25'000'001);
    EXPECT_THAT(outcome(engine("key-1")),
                HasSubstr("the audio weighs 25.0 MB, over the 25 MB one Groq request"));
    fs::resize_file(sound, 0);
    EXPECT_THAT(outcome(engine("key-1")), HasSubstr("the extracted audio is empty: nothing was sent"));
    EXPECT_EQ(server.requests().size(), sent);
}

TEST_F(CloudTranscription, LeavesTheServerAtOnceWhenCancelled) {
    auto [left, leaving] = channel<bool>();
    // The server holds its answer back until the client hangs up, then reports it through the
    // channel.
    server.script("/v1/audio/transcriptions", [left = std::move(left)](Exchange& exchange) {
        exchange.wait_until_client_leaves();
        left.send(true);
    });
    auto task = runtime::spawn_cancellable("transcribe", {}, [&](CancelToken const& token) {
        return engine("key-1").transcribe(
            {.media = sound, .model = Missing{}}, [](auto) {}, token);
    });
    // Cancelling before the request has arrived would test another path, one where there is no
    // connection to leave.
    server.wait_for_requests(1);
    task->cancel.request_stop();
    auto const result = task->result.receive();
    // The outer value says that the task delivered a result, the inner one that this result is an
    // error.
    ASSERT_TRUE(result && !*result);
    EXPECT_TRUE(std::holds_alternative<WasCancelled>(result->error()));
    EXPECT_TRUE(leaving.receive_for(std::chrono::seconds(10))); // left to itself, it would wait for a minute
    // Just the sound itself is left, with no compressed copy or unfinished subtitles.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
}

TEST_F(CloudTranscription, WaitsForNoPasswordOnceCancelled) {
    Gate const asked;
    CloudService const service{providers::catalog::entry_by_id("groq"), server.url(), "m"};
    auto task = runtime::spawn_cancellable("transcribe", {}, [&](CancelToken const& token) {
        return CloudTranscriber(service, awaited_key(asked), {})
            .transcribe(
                {.media = sound, .model = Missing{}}, [](auto) {}, token);
    });
    // The task is cancelled while it asks for its key, so the wait for the key has to end as well,
    // not just the transfer.
    asked.wait();
    task->cancel.request_stop();
    EXPECT_TRUE(std::holds_alternative<WasCancelled>(task->result.receive().value().error()));
}

TEST(CloudTranscriptionChoice, NeedsTheUsersConsentAndAServiceThatCanDoIt) {
    // Spaces around the chosen name are ignored. A provider without transcription gives no choice,
    // just like no provider at all.
    struct {
        std::optional<std::string> chosen;
        std::string_view model;
    } const cases[] = {{" openai ", "whisper-1"}, {"groq", "whisper-large-v3"}, {"anthropic", ""}, {{}, ""}};
    for (auto const& c : cases) {
        auto settings = settings::default_settings();
        settings.cloud_transcribe_provider = c.chosen;
        auto const choice = transcription_choice(settings);
        EXPECT_EQ(choice ? choice->model : "", c.model);
    }
}

} // namespace
} // namespace aiselkwin_core::whisper
