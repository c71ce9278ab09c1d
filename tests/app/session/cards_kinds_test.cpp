/*
 * Takes cards through work other than a plain command: joining, subtitle edits, translation,
 * transcription. A JSON action becomes a card, a check settles it in some phase, and a click runs
 * it; the tests compare the phase's text on the way. Some actions fail at the proposal and leave
 * no card. The bench's choices and player are shared with the cards, so tests change them between
 * steps to learn which values a card goes by. Servers on this machine play the online services.
 */
#include "cards_bench.h"

#include "core/base/text.h"
#include "core/providers/catalog.h"
#include "core/whisper_models.h"
#include "tests/support/http_server.h"
#include "tests/support/keyring.h"
#include "tests/support/provider_server.h"

#include <cstdlib>
#include <gmock/gmock.h>
#include <memory>

namespace AiSelkwin::session {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using CardKinds = CardsBench;

// One cue of a second and one of half a second, back to back. The shift test depends on these
// lengths.
constexpr std::string_view subtitles = "1\n00:00:00,000 --> 00:00:01,000\nGood evening\n\n"
                                       "2\n00:00:01,000 --> 00:00:01,500\nAnd good night\n";

TEST_F(CardKinds, JoinsPassagesOfTheFilm) {
    // The film lasts 2 s, so removing 0.5 to 1.5 keeps 0 to 0.5 and 1.5 to 2: two spans, one
    // second in all.
    auto const id = propose(R"({"action":"edit_segments","mode":"remove","output":"rest.mp4",
                                "segments":[{"start":"0.5","end":"1.5"}]})");
    EXPECT_EQ(card(id).title, "Join 2 span(s) of the video, 00:00:01 in all");
    EXPECT_EQ(run(id), R"(Done("rest.mp4"))");
    auto const& done = *card(id).in<card_phase::Done>();
    EXPECT_TRUE(until([&] { return done.facts.has_value(); }));
    EXPECT_NEAR(done.facts->media.duration.seconds(), 1, 0.15);

    // The span from 7 to 8 lies wholly behind the end of the film. That is known at the proposal,
    // so an error comes back in place of a card.
    auto const refused = propose_any(R"({"action":"edit_segments","mode":"keep","output":"rest.mp4",
                                         "segments":[{"start":"7","end":"8"}]})");
    ASSERT_FALSE(refused);
    EXPECT_THAT(refused.error(), HasSubstr("nothing was run"));
}

TEST_F(CardKinds, AssemblesFilesOnceTheyAreRead) {
    fs::create_directory(folder.path() / "more");
    fs::copy_file(folder.path() / "film.mp4", folder.path() / "more" / "second part.mp4");
    // The transition overlaps the two films: 2 + 2 - 0.5 = 3.5 s, which the title cuts to
    // 00:00:03, and the second film begins at 2 - 0.5 = 1.5 s.
    auto const id = propose(R"({"action":"assemble","mode":"concat","output":"both.mp4","transition_ms":500,
                                "inputs":["film.mp4","more/second part.mp4"]})");
    // Until the inputs have been read there is no ffmpeg command to show, so the card sums up the
    // request. The real command takes its place once the check is through.
    EXPECT_EQ(card(id).command_line,
              "assemble concat film.mp4 + second part.mp4 -> both.mp4 transition 500ms");
    EXPECT_EQ(settled(id), "Ready");
    EXPECT_EQ(card(id).title, "Join 2 files, 00:00:03 in all");
    EXPECT_THAT(card(id).command_line, StartsWith("ffmpeg -i film.mp4 "));
    auto const& second = card(id).as<card_kind::FfmpegCommand>()->assembly->inputs[1];
    EXPECT_EQ(second.name, "more/second part.mp4");
    EXPECT_EQ(second.length->whole_seconds(), 2U);
    EXPECT_EQ(run(id), R"(Done("both.mp4"))");
    EXPECT_THAT(cards.created_files_text(),
                HasSubstr(R"(in it begin "film.mp4" at 00:00:00.000, "more/second part.mp4" at 00:00:01.5)"));

    fs::copy_file(aiselkwin_tests::silent_film(), folder.path() / "silent.mp4");
    // An .m4a holds sound alone, so an input without any cannot be joined into it. The message
    // counts inputs from 1.
    auto const silent = propose(R"({"action":"assemble","mode":"concat","output":"sound.m4a",
                                    "inputs":["film.mp4","silent.mp4"]})");
    EXPECT_THAT(settled(silent), HasSubstr("input 2 has no audio stream"));
}

TEST_F(CardKinds, EditsSubtitlesAndShowsThem) {
    // The third block has no readable end time. It must be dropped and counted in the note,
    // without failing the whole edit.
    folder.file("film.srt", std::string(subtitles) + "\n3\n00:00:02,000 --> soon\nLost\n");
    // Half a second earlier, the first cue would run from -0.5 to 0.5 and is cut to start at 0;
    // the second moves to 0.5 to 1. Both end up half a second long, hence the two fast ones below.
    auto const id =
        propose(R"({"action":"subtitle_edit","operation":"shift","input":"film.srt","offset_ms":-500})");
    EXPECT_EQ(card(id).command_line, "film.srt · shift -500 ms");
    EXPECT_EQ(run(id), R"(Done("film.shift.srt"))");
    EXPECT_EQ(card(id).in<card_phase::Done>()->note, "1 unreadable block(s) left out");
    ASSERT_TRUE(wish<wish::ShowSubtitle>());
    EXPECT_EQ(wish<wish::ShowSubtitle>()->file, folder.path() / "film.shift.srt");
    auto const& done = *card(id).in<card_phase::Done>();
    EXPECT_TRUE(until([&] { return done.quality.has_value(); }));
    EXPECT_EQ(done.quality->fast, 2U); // each has half a second left

    auto const noise = propose_any(R"({"action":"subtitle_edit","operation":"reencode","input":"film.mp4"})");
    ASSERT_FALSE(noise);
    EXPECT_THAT(noise.error(), HasSubstr("not a .srt, .vtt or .ass subtitle file: nothing was run"));
}

TEST_F(CardKinds, TranslatesThroughTheModelThatItNames) {
    folder.file("film.srt", subtitles);
    std::string const action =
        R"({"action":"translate_subtitles","input":"film.srt","target_language":"fr"})";
    // With no provider chosen the card can still be proposed; the lack shows when it is run.
    choices = {};
    auto const nobody = propose(action);
    EXPECT_THAT(run(nobody), HasSubstr("No AI provider is configured"));

    aiselkwin_tests::ProviderServer server;
    // The model answers with one line per cue, the cue's number before the bar. The numbers tie
    // the text to the two cues of the file.
    server.answer({.text = {"1|Bonsoir\n2|Et bonne nuit"}});
    auto const provider = server.provider("openai");
    choices = {.provider = ProviderChoice{
                   .entry = provider.entry, .model = "some-model", .address = provider.base_url}};
    auto const id = propose(action);
    EXPECT_EQ(settled(id), "Ready");
    EXPECT_EQ(card(id).as<card_kind::Translation>()->size->cues, 2U);
    EXPECT_TRUE(server.requests().empty()); // nothing is sent before the click
    EXPECT_EQ(run(id), R"(Done("film.fr.srt"))");
    EXPECT_THAT(aiselkwin_tests::read_file(folder.path() / "film.fr.srt"), HasSubstr("Bonsoir"));
}

TEST_F(CardKinds, TranscribesWhereSomebodyCan) {
    auto const bad = propose(R"({"action":"transcribe","language":"pt-BR"})");
    // The backslashes are really in the text: this is a raw string, and the phase's text escapes
    // the quotes inside a message.
    EXPECT_THAT(settled(bad), HasSubstr(R"(The language \"pt-BR\" is not one)"));

    // "auto" takes the spoken language from the settings and writes it in lower case, so "DE"
    // becomes "de". A code that is not understood, like "eng" below, does not fall back to it.
    choices = {.speech = {.name = "base", .folder = data.path()}, .spoken_language = "DE"};
    auto const id = propose(R"({"action":"transcribe","language":"auto"})");
    EXPECT_EQ(card(id).command_line, "Whisper · de");
    EXPECT_EQ(card(propose(R"({"action":"transcribe","language":"eng"})")).command_line, "Whisper · auto")
        << "as films name it, but no speech model does";
    // This ffmpeg has no speech filter: no model is fetched for it.
    EXPECT_THAT(settled(id), HasSubstr("no online service is allowed to"));

    fs::copy_file(aiselkwin_tests::silent_film(), folder.path() / "silent.mp4");
    player.film = open("silent.mp4");
    EXPECT_EQ(settled(propose(R"({"action":"transcribe"})")), R"(Refused("no sound"))");
}

TEST_F(CardKinds, SendsSoundOnlyToWhomTheSettingsName) {
    aiselkwin_tests::HttpServer server;
    server.answer("/v1/audio/transcriptions",
                  {.body = R"({"segments":[{"start":0,"end":1,"text":"Good evening"}]})"});
    auto const id = propose(R"({"action":"transcribe","language":"en"})");
    // Set after the proposal, so that a card which kept the stream from then would fail the
    // comparison after the run.
    player.audio_stream = 1;
    settled(id);
    EXPECT_TRUE(card(id).in<card_phase::NobodyListens>()) << "said before the click";
    // "auto" makes a copy here, so the reset below leaves it filled and the same service can be
    // allowed again.
    auto const allowed = choices.transcriber = core::whisper::CloudService{
        core::providers::catalog::entry_by_id("groq"), server.url("/v1/"), "whisper-large-v3"};
    EXPECT_EQ(settled(id), "Ready");
    // Taking the permission away must move a card that is already Ready back, or a click would
    // still send the sound.
    choices.transcriber.reset();
    settled(id);
    EXPECT_TRUE(card(id).in<card_phase::NobodyListens>());
    choices.transcriber = allowed;
    EXPECT_EQ(run(id), R"(Done("film.en.srt"))");
    EXPECT_EQ(card(id).as<card_kind::Transcription>()->audio_stream, 1U) << "what is heard at the click";
    EXPECT_THAT(aiselkwin_tests::read_file(folder.path() / "film.en.srt"), HasSubstr("Good evening"));
}

TEST_F(CardKinds, FindOutBeforeTheClickWhetherTheServiceHasItsKey) {
    core::secrets::KeyStore const keys(std::make_unique<core::secrets::CredentialStoreBackend>());
    choices.transcriber =
        core::whisper::CloudService{core::providers::catalog::entry_by_id("groq"), "", "whisper-large-v3"};
    // Asks the check directly, without a card. Everything is captured by reference, so each call
    // sees the key store as it is at that moment.
    auto const why_nobody = [&] {
        return card_check::check_speech(*core::whisper::find_model("tiny"), choices, &keys, player.film, {})
            .why_nobody;
    };
    EXPECT_EQ(why_nobody(), core::i18n::tr_args("Transcribe.ServiceNeedsKey", {"Groq"}));
    ASSERT_TRUE(keys.set_key("groq", core::SecretText("gsk-1")));
    EXPECT_EQ(why_nobody(), std::nullopt);
    {
        // A locked keyring cannot tell whether the key exists, so the check must not claim that it
        // is missing. The lock ends with this block, before the key is deleted.
        aiselkwin_tests::LockedKeyring const locked;
        EXPECT_EQ(why_nobody(), std::nullopt) << "it may have one";
    }
    // The key goes again so that it does not outlive the test.
    ASSERT_TRUE(keys.delete_key("groq"));
}

// An ffmpeg with a speech filter, as few are built.
class CardSpeech : public CardsBench {
protected:
    CardSpeech() {
        // The opened film is const and shared, so the constructor changes a copy and hands the
        // player a new one.
        auto film = *player.film;
        // The script adds a whisper line when the filters are listed and passes any other call on
        // to the ffmpeg found on PATH. The filter is announced, not provided.
        film.ffmpeg.ffmpeg = data.program(
            "ffmpeg",
            R"(case "$*" in *-filters*) ffmpeg "$@"; echo " ... whisper A->A Recognise speech";; *) exec ffmpeg "$@";; esac)");
        player.film = std::make_shared<core::player::OpenedVideo const>(std::move(film));
        choices = {.speech = {.name = "tiny", .folder = data.path()}};
    }
    std::string const action = R"({"action":"transcribe"})";
};

TEST_F(CardSpeech, FetchesTheModelThatIsMissing) {
    aiselkwin_tests::HttpServer proxy; // nothing leaves this machine
    auto const publisher =
        std::string(core::text::split(core::whisper::find_model("tiny")->address, '/').at(2)) + ":443";
    // The answer is held back until the client leaves, which keeps the card in FetchingModel long
    // enough to be cancelled there.
    proxy.script(publisher, [](aiselkwin_tests::Exchange& exchange) { exchange.wait_until_client_leaves(); });
    setenv("https_proxy", proxy.url("").c_str(), 1);
    auto const id = propose(action);
    EXPECT_TRUE(until([&] { return card(id).in<card_phase::FetchingModel>() != nullptr; }));
    EXPECT_TRUE(cards.busy());
    cards.cancel(id);
    EXPECT_THAT(text_of(card(id)), HasSubstr(R"(\"tiny\" was cancelled)"));
    // The second attempt is turned away at once, so a refused download is told apart from a
    // cancelled one.
    proxy.answer(publisher, {.status = 403});
    cards.fetch_model(id);
    EXPECT_EQ(text_of(card(id)), "Checking");
    EXPECT_THAT(settled(id), HasSubstr(R"(\"tiny\" could not be downloaded)"));
    // The variable belongs to the whole process, and later tests would go through a proxy that is
    // gone.
    unsetenv("https_proxy");
    EXPECT_FALSE(fs::exists(data.path() / "ggml-tiny.bin"));
}

TEST_F(CardSpeech, TranscribesOnThisMachineWhenTheModelIsThere) {
    auto const* const model = core::whisper::find_model("tiny");
    // The file is stretched to the model's exact size without its content. That is enough for
    // Ready; the test does not run the card, as nothing here could recognise speech.
    fs::resize_file(data.file(model->file), model->size);
    auto const id = propose(action);
    EXPECT_EQ(settled(id), "Ready");
    EXPECT_TRUE(card(id).as<card_kind::Transcription>()->on_this_machine);
}

} // namespace
} // namespace AiSelkwin::session
