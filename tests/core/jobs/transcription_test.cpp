/*
 * Runs a whole transcription with a scripted sound extractor and scripted engines, so that neither
 * ffmpeg nor a speech model is needed. The extractor writes a file with a known word, the engine
 * checks that word and writes subtitles next to it, and the job must bring these to the film's
 * folder under their final name. Counting the entries of that folder shows whether a run left
 * anything behind.
 */
#include "core/jobs/workers.h"

#include "tests/support/temporary_folder.h"

#include <chrono>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <unistd.h>

namespace aiselkwin_core::jobs {
namespace {

namespace fs = std::filesystem;

// An engine, and an extractor, that do as the test says.
struct Script {
    bool available = true;
    // Subtitles make the engine write a file, an error makes it fail with just that error.
    std::expected<std::string, whisper::TranscriptionError> subtitles =
        "1\n00:00:00,000 --> 00:00:01,000\nHi\n";
    bool sound = true;
    std::function<void()> while_recognising = [] {};
};
class ScriptedEngine : public whisper::Transcriber {
public:
    explicit ScriptedEngine(Script script) : script_(std::move(script)) {}
    std::string_view name() const override { return "scripted"; }
    bool is_available() const override { return script_.available; }
    std::expected<fs::path, whisper::TranscriptionError>
    transcribe(whisper::TranscriptionRequest const& request, whisper::TranscriptionProgress const& progress,
               CancelToken const&) const override {
        // The word comes from ScriptedSound, so this proves that the engine was given the
        // extracted sound and not the film.
        EXPECT_EQ(aiselkwin_tests::read_file(request.media), "sound");
        progress(0.5);
        script_.while_recognising();
        if (!script_.subtitles) return std::unexpected(script_.subtitles.error());
        // The file lies beside the sound, under a name of the engine's own, so the job still has
        // to move and rename it.
        auto const file = request.media.parent_path() / "made.srt";
        std::ofstream(file) << *script_.subtitles;
        return file;
    }

private:
    Script script_;
};
class ScriptedSound : public ffmpeg::run::SoundExtractor {
public:
    explicit ScriptedSound(bool works) : works_(works) {}
    std::expected<void, ffmpeg::run::RunError> extract_wav(ffmpeg::run::SoundSource const& source,
                                                           fs::path const& output, std::optional<Duration>,
                                                           std::function<void(std::optional<double>)> const&,
                                                           CancelToken const&) const override {
        // The stream number of the request must arrive here unchanged.
        EXPECT_EQ(source.audio_stream, 3U);
        if (!works_)
            return std::unexpected(ffmpeg::run::Failed{{"Output file #0 does not contain any stream"}, 1});
        std::ofstream(output) << "sound";
        return {};
    }

private:
    bool works_;
};

TEST(Transcription, PlacesWhatTheFirstEngineHears) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const film = folder.file("Été 2024 (final).mp4");
    // This is a work folder's name with this process's own id and the number 0, as an earlier run
    // might have left it. The film's name is reduced to plain letters and digits in it: "Été 2024
    // (final)" gives "t2024final". The job has to cope with the name being taken.
    folder.file(".t2024final.transcribe-" + std::to_string(getpid()) + "-0/left over");
    auto const files = [&] {
        return std::distance(fs::directory_iterator(folder.path()), fs::directory_iterator());
    };
    auto const transcribe = [&](Script script) -> std::string {
        std::vector<std::unique_ptr<whisper::Transcriber const>> engines;
        // The first engine is not available, so the job has to pass on to the second, which
        // follows the script.
        engines.push_back(std::make_unique<ScriptedEngine>(Script{.available = false}));
        // Read before the script is moved into the engine on the next line.
        bool const sound = script.sound;
        engines.push_back(std::make_unique<ScriptedEngine>(std::move(script)));
        auto work = start_transcription({.video = film,
                                         .audio_stream = 3,
                                         .language = "fr",
                                         .extractor = std::make_unique<ScriptedSound>(sound),
                                         .engines = std::move(engines)});
        if (!work) return work.error();
        auto const* const result =
            work->wait_until(std::chrono::steady_clock::now() + std::chrono::seconds(60));
        if (!result) return "still running";
        EXPECT_EQ(result->ffmpeg_failure.has_value(), !sound) << "its lines are for the card's details";
        return result->output ? result->output->filename().string() : result->text;
    };
    // Now neither engine is available, and the text must say why nothing else was tried.
    EXPECT_TRUE(transcribe({.available = false}).contains("no online service is allowed to"));
    EXPECT_EQ(transcribe({.sound = false}),
              "the audio could not be extracted: The file holds no audio or video stream to work on.");
    EXPECT_EQ(transcribe({.subtitles = std::unexpected(whisper::NoSubtitles())}),
              "the transcription wrote no subtitles");
    // The film and the left over folder: the failed runs added nothing.
    EXPECT_EQ(files(), 2);
    EXPECT_EQ(transcribe({}), "Été 2024 (final).fr.srt");
    // The subtitles are the one new entry.
    EXPECT_EQ(files(), 3) << "the work folder is gone";
}

} // namespace
} // namespace aiselkwin_core::jobs
