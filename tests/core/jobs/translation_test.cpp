/*
 * Runs translation jobs against a local server that plays the model, and checks the subtitle file,
 * the report and the requests that come of it. The fixture writes subtitles with predictable text,
 * the server's handler reads the numbered lines out of each request and answers them well or
 * badly, and the job's result arrives through a channel. Bad answers must lead to another request,
 * to source lines that are kept, or to no file at all. The last two tests cover the choice of the
 * output's name without any server.
 */
#include "core/jobs/translation.h"

#include "core/base/text.h"
#include "core/jobs/translation/output.h"
#include "core/subtitles/ops.h"
#include "tests/support/one_key.h"
#include "tests/support/provider_server.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <nlohmann/json.hpp>
#include <sstream>

namespace aiselkwin_core::chat::translation {
namespace {

using namespace aiselkwin_tests;
using std::chrono::milliseconds;
using std::chrono::seconds;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

// The number counts through the whole file, not within one request: the eleventh line of the third
// batch of 40 is 91.
struct AskedLine {
    std::size_t number;
    std::string text;
};

// The numbered lines of a request.
std::vector<AskedLine> asked(Json const& request) {
    std::vector<AskedLine> lines;
    std::istringstream all(request["messages"][1]["content"].get<std::string>());
    // Lines that start with # are not cues and are skipped. In the others the first bar parts the
    // number from the text, so a later bar remains part of the text.
    for (std::string line; std::getline(all, line);)
        if (auto const bar = line.find('|'); !line.starts_with('#'))
            lines.push_back({std::stoul(line.substr(0, bar)), line.substr(bar + 1)});
    return lines;
}

std::string translated(std::string_view text) {
    return text::replace_all(text::replace_all(text, "Line", "Ligne"), "one", "une");
}

// Each line becomes a piece of its own, which lets a test drop, replace or cut a single line by
// its index.
ModelAnswer translate_all(std::vector<AskedLine> const& lines) {
    ModelAnswer answer;
    for (auto const& line : lines)
        answer.text.push_back(fmt::format("{}|{}\n", line.number, translated(line.text)));
    return answer;
}

class TranslationJob : public testing::Test {
protected:
    // Cue i starts at second i and lasts 0.9 s, so cue 61 runs from 00:01:01,000 to 00:01:01,900.
    // Each cue has a tag and a line break, because both have to survive the translation.
    fs::path film_subtitles(std::size_t cues, std::string_view name = "film.en.srt") {
        std::string text;
        for (std::size_t i = 1; i <= cues; ++i)
            text +=
                fmt::format("{0}\n00:{1:02}:{2:02},000 --> 00:{1:02}:{2:02},900\n<i>Line {0}</i>\nof one\n\n",
                            i, i / 60, i % 60);
        return folder.file(name, text);
    }
    static TranslationProvider provider(std::string address) {
        return {.entry = providers::catalog::entry_by_id("openai"),
                .model = "model-1",
                .local_server = "",
                .server_address = std::move(address),
                .keys = one_key("key-1")};
    }
    TranslationStart start(fs::path const& input, std::string address) const {
        return start_job({.input = input, .target_language = "fr"}, provider(std::move(address)), timings);
    }
    // If no result comes, the test is marked as failed and an empty result returned, so callers
    // can read its fields without a check.
    jobs::WorkResult result_of(fs::path const& input) {
        auto job = start(input, server.provider("openai").base_url);
        auto result = job.results.receive_for(seconds(60));
        EXPECT_TRUE(result);
        return result ? *std::move(result) : jobs::WorkResult{};
    }
    std::vector<std::string> files() const {
        std::vector<std::string> names;
        for (auto const& entry : fs::directory_iterator(folder.path()))
            names.push_back(entry.path().filename());
        // A directory is listed in no fixed order, and the tests compare with a fixed list.
        std::ranges::sort(names);
        return names;
    }

    TemporaryFolder folder;
    ProviderServer server;
    // Two delays allow two repeats, so a request that keeps failing is sent three times. They are
    // a millisecond long to keep the tests quick.
    TranslationTimings timings{.retry_delays = {milliseconds(1), milliseconds(1)}};
};

TEST_F(TranslationJob, TranslatesEveryLineOfAModelThatMakesEveryMistake) {
    auto const input = film_subtitles(400);
    std::size_t request = 0;
    std::vector<std::size_t> asked_again;
    // The batches go out one after another, 40 cues each. Requests 1 to 15 with an odd number are
    // first tries that go wrong, and the even one after each is its repeat. That makes 16 requests
    // for eight batches, and batches nine and ten pass at once as 17 and 18.
    server.play([&](Json const& question) -> ProviderServer::Reply {
        auto const lines = asked(question);
        auto answer = translate_all(lines);
        auto& text = answer.text;
        switch (++request) {
        case 1: // forgets two lines, and talks
            text.erase(text.begin() + 5, text.begin() + 7);
            text.insert(text.begin(), "Here is the translation:\n\n");
            return answer;
        case 3: // says a line twice, differently
            text.push_back("50|<i>Autre</i><br>chose\n");
            return answer;
        case 5: // merges two lines and leaves the second empty
            text[10] = fmt::format("{}|<i>Ligne 91</i><br>et la suivante\n", lines[10].number);
            text[11] = fmt::format("{}|\n", lines[11].number);
            return answer;
        case 6:
            for (auto const& line : lines)
                asked_again.push_back(line.number);
            return answer;
        case 7: // breaks off
            answer.end = AnswerEnd::BrokenOff;
            return answer;
        case 9:
            // The header asks for a wait of an hour, but the test waits 60 seconds for the result,
            // so the job must not obey it to the letter.
            return PlainAnswer{.status = 429, .body = "", .headers = {{"retry-after", "3600"}}};
        case 11: // at its limit, in the middle of a line that would pass as it stands
            // Takes "une" and the line end off the last piece, leaving "<i>Ligne 240</i><br>of ".
            // Its number and tags are whole, so only the way the answer ended tells that the line
            // is cut.
            text.back() = text.back().substr(0, text.back().size() - 4);
            answer.end = AnswerEnd::LengthLimit;
            return answer;
        case 13: // loses the tags of a line
            text[3] = fmt::format("{}|Ligne<br>une\n", lines[3].number);
            return answer;
        case 15: // in the middle of the stream
            answer.end = AnswerEnd::Overloaded;
            return answer;
        default:
            return answer;
        }
    });

    auto job = start(input, server.provider("openai").base_url);
    auto const result = job.results.receive_for(seconds(60));
    ASSERT_TRUE(result);
    EXPECT_EQ(result->detail, "400 cue(s)") << result->text;
    EXPECT_EQ(result->kind, "translate_subtitles");
    EXPECT_EQ(result->output, folder.path() / "film.fr.srt");
    EXPECT_EQ(job.progress->done, 400);
    EXPECT_EQ(job.progress->total, 400);
    EXPECT_EQ(server.requests().front().header("authorization"), "Bearer key-1");
    EXPECT_EQ(request, 18);                            // ten batches, eight of which were asked for again
    EXPECT_THAT(asked_again, ElementsAre(91, 92, 93)); // the neighbour that held both, or might have

    auto const source = subtitles::ops::load(input)->document;
    auto const output = subtitles::ops::load(*result->output)->document;
    ASSERT_EQ(output.cues.size(), source.cues.size());
    for (std::size_t i = 0; i < source.cues.size(); ++i) {
        // Every cue must have the plain translation, including those whose first answer was wrong
        // but readable.
        EXPECT_EQ(output.cues[i].text, fmt::format("<i>Ligne {}</i>\nof une", i + 1));
        EXPECT_EQ(output.cues[i].start_ms, source.cues[i].start_ms);
        EXPECT_EQ(output.cues[i].end_ms, source.cues[i].end_ms);
    }
}

TEST_F(TranslationJob, KeepsAFewSourceLinesButNotMany) {
    // Up to a tenth of the cues may stay in the source language: 6 of 60 is just a tenth and
    // passes, 6 of 59 is more and fails. The report names the first five numbers and ends with an
    // ellipsis if there are more.
    struct {
        std::size_t cues, never_translated;
        std::string_view text;
    } const cases[] = {
        {59, 5, "59 cue(s) · 5 left untranslated: 1, 2, 3, 4, 5"},
        {59, 6, "6 of 59 subtitle lines could not be translated: nothing was written"},
        {60, 6, "60 cue(s) · 6 left untranslated: 1, 2, 3, 4, 5…"},
        {3, 3, "3 of 3 subtitle lines could not be translated: nothing was written"},
    };
    for (auto const& c : cases) {
        server.play([&](Json const& question) {
            auto lines = asked(question);
            // The lines are missing from the repeats as well, so asking again does not help and
            // they stay untranslated.
            std::erase_if(lines, [&](auto const& line) { return line.number <= c.never_translated; });
            return translate_all(lines);
        });
        auto const result = result_of(film_subtitles(c.cues));
        EXPECT_EQ(result.detail.value_or(result.text), c.text);
        EXPECT_EQ(result.outcome == jobs::WorkResult::Outcome::Done, result.output.has_value());
        // Removed so that the next case finds the folder as this one did and the name free.
        if (result.output) fs::remove(*result.output);
        EXPECT_THAT(files(), ElementsAre("film.en.srt"));
    }
}

TEST_F(TranslationJob, TellsWhatItCouldNotRead) {
    // One line is enough as an answer: "soon" is no time, so the second block is never sent as a
    // cue.
    server.answer({.text = {"1|Bonsoir"}});
    auto const input = folder.file("film.srt", "1\n00:00:01,000 --> 00:00:02,000\nGood evening\n\n"
                                               "2\n00:00:03,000 --> soon\nGood night\n");
    EXPECT_EQ(result_of(input).detail, "1 cue(s) · 1 unreadable block(s) left out");
}

TEST_F(TranslationJob, SaysWhyNothingWasWritten) {
    auto const film = film_subtitles(3);
    server.refuse({.status = 401, .body = ""});
    EXPECT_EQ(result_of(film).text, "the API key was refused (HTTP 401): nothing was written");
    // A broken answer is worth another try, so three are needed to use up the first request and
    // its two repeats. The refused key before them was not tried again, which makes four requests
    // in all.
    for (int i = 0; i < 3; ++i)
        server.answer({.text = {"1|"}, .end = AnswerEnd::BrokenOff});
    EXPECT_THAT(result_of(film).text,
                HasSubstr("the stream ended before the answer did: nothing was written"));
    EXPECT_EQ(server.requests().size(), 4);

    EXPECT_EQ(result_of(folder.file("empty.srt")).text,
              "the file holds no subtitle line to translate: nothing was written");
    EXPECT_EQ(result_of(folder.file("notes.ass", "[Events]\nFormat: Start, End, Text\n"
                                                 "Comment: 0:00:01.00,0:00:02.00,note\n"))
                  .text,
              "the file holds only comments, no line to translate: nothing was written");
    EXPECT_EQ(result_of(folder.path() / "missing.srt").text,
              "the subtitle file could not be read or written");
    // Still four: the empty, the comments-only and the missing file were all turned down before
    // the provider was asked.
    EXPECT_EQ(server.requests().size(), 4);
    EXPECT_THAT(files(), ElementsAre("empty.srt", "film.en.srt", "notes.ass"));
}

TEST_F(TranslationJob, LeavesASilentProviderAndEndsAtOnceWhenCancelled) {
    HttpServer silent;
    auto [left, leaving] = channel<bool>();
    auto [spoke, speaking] = channel<bool>();
    silent.script("/chat/completions",
                  [left = std::move(left), spoke = std::move(spoke)](Exchange& exchange) {
                      exchange.begin(200, {{"content-type", "text/event-stream"}});
                      // In an event stream a line that starts with a colon is a comment. The
                      // connection is alive, but no answer comes, so the idle limit has to run out
                      // all the same.
                      exchange.send(": still here\n\n"); // no piece of an answer
                      spoke.send(true);
                      exchange.wait_until_client_leaves();
                      left.send(true);
                  });
    auto const input = film_subtitles(3);
    timings.idle_limit = milliseconds(500);
    auto job = start(input, silent.url(""));
    auto const result = job.results.receive_for(seconds(60));
    ASSERT_TRUE(result);
    EXPECT_EQ(result->text, "3 of 3 subtitle lines could not be translated: nothing was written");
    // Each of the three tries must have closed its connection, not just been given up on the job's
    // side.
    for (int i = 0; i < 3; ++i)
        EXPECT_TRUE(leaving.receive_for(seconds(10)));

    // Starts without the short timings, so that the idle limit of 500 ms does not end the request
    // before the cancel does.
    job = start_job({.input = input, .target_language = "fr"}, provider(silent.url("")));
    // Three of these signals are from the tries of the first job. The fourth tells that the new
    // job's request has reached the server, so the cancel meets it in mid-stream.
    for (int i = 0; i < 4; ++i)
        EXPECT_TRUE(speaking.receive_for(seconds(10)));
    job.cancel.request_stop();
    auto const stopped = job.results.receive_for(seconds(10));
    ASSERT_TRUE(stopped);
    EXPECT_EQ(stopped->text, "the translation was cancelled: nothing was written");
    EXPECT_TRUE(leaving.receive_for(seconds(10)));
    // Closed, and not a timeout: after its one result the job lets go of the channel.
    EXPECT_EQ(job.results.receive_for(seconds(10)).error(), Nothing::Closed);
    EXPECT_THAT(files(), ElementsAre("film.en.srt"));
}

TEST_F(TranslationJob, WaitsForNoPasswordOnceCancelled) {
    Gate const asked;
    auto whom = provider(server.provider("openai").base_url);
    whom.keys = awaited_key(asked);
    auto job = start_job({.input = film_subtitles(3), .target_language = "fr"}, whom);
    // Holds the cancel back until the job has come to ask for its key.
    asked.wait();
    job.cancel.request_stop();
    // There is no time limit here, so a job that went on waiting for the key would hang the test.
    EXPECT_EQ(job.results.receive().value().text, "the translation was cancelled: nothing was written");
}

TEST(TranslationOutput, TakesTheWishedNameOnlyWhereItIsSafe) {
    TemporaryFolder const folder;
    auto const input = folder.file("film.en.srt");
    folder.file("taken.srt");
    folder.file("sub/other.txt");
    // The link's target does not exist, so a check that follows links would take the name for a
    // free one.
    fs::create_symlink("nowhere", folder.path() / "link.srt");
    // A wished name is taken if it is new, fits the format whatever its case, and lies in the
    // input's folder or one below it. Hidden names, "..", the input itself and names already in
    // use fall back to the default, even where "sub/../a.srt" would end up in the right folder.
    struct {
        fs::path wished, expected;
    } const cases[] = {
        {"film.FR.SRT", "film.FR.SRT"}, {"sub/film.srt", "sub/film.srt"},
        {"film.fr.ass", "film.fr.srt"}, {"sub/../a.srt", "film.fr.srt"},
        {".film.srt", "film.fr.srt"},   {"../film.srt", "film.fr.srt"},
        {"film.en.srt", "film.fr.srt"}, {"taken.srt", "film.fr.srt"},
        {"link.srt", "film.fr.srt"},    {"/tmp/elsewhere.srt", "film.fr.srt"},
    };
    for (auto const& c : cases) {
        TranslationRequest const request{
            .input = input, .target_language = "fr", .output = folder.path() / c.wished};
        EXPECT_EQ(choose_output(request, subtitles::SubtitleFormat::Srt), folder.path() / c.expected)
            << c.wished;
    }
}

TEST(TranslationOutput, IsNamedAfterItsSourceAndLanguage) {
    using enum subtitles::SubtitleFormat;
    // 250 letters and ".fr.srt" would make 257 bytes, more than the 255 that common file systems
    // allow. The name is cut to 248 letters, and 248 + 7 is 255.
    std::string const long_name(250, 'a');
    // A language tag at the end of the name is replaced, but "s01e02" is none and stays. A second
    // attempt puts its number before the language, spaces around the language are dropped, and an
    // SSA file keeps its own extension in small letters.
    struct {
        std::string input;
        std::string_view language;
        subtitles::SubtitleFormat format;
        unsigned attempt;
        std::string expected;
    } const cases[] = {
        {"film.srt", "fr", Srt, 1, "film.fr.srt"},
        {"film.pt-BR.vtt", " de ", Vtt, 2, "film.2.de.vtt"},
        {"talk.s01e02.srt", "fr", Srt, 1, "talk.s01e02.fr.srt"},
        {"old.SSA", "es", Ass, 1, "old.es.ssa"},
        {"old.ass", "es", Ass, 1, "old.es.ass"},
        {long_name + ".srt", "fr", Srt, 1, long_name.substr(0, 248) + ".fr.srt"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(default_name({.input = "/films/" + c.input, .target_language = std::string(c.language)},
                               c.format, c.attempt),
                  c.expected);
}

} // namespace
} // namespace aiselkwin_core::chat::translation
