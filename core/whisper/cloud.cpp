/*
 * Sends sound to a transcription service and writes the answer as subtitles. transcription_choice
 * makes a CloudService of the settings, and CloudTranscriber works with it. transcribe gets the
 * key, compresses the sound if it has an ffmpeg, checks the size, uploads, and reads the segments.
 * The first step that fails ends the run with its error. The key comes before the compression, so
 * that a missing one is told before the long work.
 */
#include "core/whisper/cloud.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/run/runner.h"
#include "core/files.h"
#include "core/i18n.h"
#include "core/net/client.h"
#include "core/providers/base_address.h"
#include "core/providers/request.h"
#include "core/whisper/cloud/messages.h"

#include <algorithm>
#include <fmt/format.h>

namespace aiselkwin_core::whisper {

namespace fs = std::filesystem;

namespace {

constexpr log::Logger logger{"aiselkwin_core::whisper::cloud"};
constexpr std::uint64_t most_audio = 25'000'000; // bytes that one request may carry
constexpr std::uint64_t most_answer = 64 * 1024 * 1024;

struct Sound {
    fs::path path;
    cloud::SoundKind kind;
};

// The forms are tried in the order of the table, and the first that ffmpeg can write is taken. The
// limit on the length below is reckoned from the first, so a change of its bit rate needs a new
// fewest_bytes.
struct Compression {
    std::vector<std::string> arguments;
    cloud::SoundKind kind;
};
// Speech stays easy to understand at these rates. The first needs an encoder that some builds lack.
Compression const compressions[] = {
    {{"-c:a", "libopus", "-b:a", "24k", "-vbr", "off", "-f", "ogg"}, {"ogg", "audio/ogg"}},
    {{"-c:a", "libmp3lame", "-b:a", "32k", "-f", "mp3"}, {"mp3", "audio/mpeg"}},
};
constexpr std::uint64_t fewest_bytes = 3077; // for a second, in the first of these forms
// The division drops the remainder: 25000000 / 3077 gives 8124 seconds, or 2:15:24.
constexpr Duration longest_sound = seconds(most_audio / fewest_bytes);
constexpr cloud::SoundKind uncompressed{"wav", "audio/wav"};

// The result holds no value type, so it can be returned from functions with different ones.
std::unexpected<TranscriptionError> failed(std::string text) {
    return std::unexpected(TranscriptionError(Failed{std::move(text)}));
}

std::unexpected<TranscriptionError> failed(providers::ProviderEntry const& provider,
                                           providers::ProviderError const& error) {
    return failed(fmt::format("{}: {}", provider.name, providers::text_of(error, i18n::language())));
}

// With an error_code file_size does not throw, and the failure becomes an Io error like the
// others.
std::expected<std::uint64_t, TranscriptionError> size_of(fs::path const& file) {
    std::error_code error;
    auto const size = fs::file_size(file, error);
    if (error) return std::unexpected(Io{error.message()});
    return size;
}

// The sound as small as this ffmpeg can make it, or else as it is.
std::expected<Sound, TranscriptionError> compressed(fs::path const& ffmpeg,
                                                    TranscriptionRequest const& request,
                                                    TranscriptionProgress const& progress,
                                                    CancelToken const& token) {
    // It outlives one round of the loop: when the second encoder starts again from nothing, the
    // progress shown stays where the first one left it.
    double done = 0;
    auto const report = [&](ffmpeg::run::ProgressUpdate const& update) {
        // Compression is the first half of the whole, so a fraction of 0.6 is reported as 0.3.
        if (update.fraction) done = std::max(done, std::clamp(*update.fraction, 0.0, 1.0) / 2);
        progress(update.fraction ? std::optional(done) : std::nullopt);
    };
    for (auto const& [encoding, kind] : compressions) {
        auto const folder = request.media.parent_path();
        // The picture is dropped, and the sound becomes one channel at 16000 samples a second.
        std::vector<std::string> arguments = {"-vn", "-ac", "1", "-ar", "16000"};
        arguments.insert(arguments.end(), encoding.begin(), encoding.end());
        auto const output = ffmpeg::run::run_job(
            {.command = ffmpeg::run::PlainJob{request.media, std::move(arguments)},
             .ffmpeg = ffmpeg,
             .output = folder / files::free_output_name(folder, fmt::format("sent-audio.{}", kind.extension)),
             .expected_length = request.duration},
            {.progress = report}, token);
        if (output) return Sound{output->front(), kind};
        // A cancelled run must end here. Taken for a failed encoder, it would start the next one.
        if (std::holds_alternative<ffmpeg::run::WasCancelled>(output.error()))
            return std::unexpected(WasCancelled{});
        logger.warn("cloud: the audio could not be compressed to {} ({}), the next form is tried",
                    kind.extension, ffmpeg::run::text_of(output.error()));
    }
    // No form worked, so the sound goes out unchanged under the WAV type. It is much larger then,
    // and check_size decides whether it can be sent.
    return Sound{request.media, uncompressed};
}

std::expected<void, TranscriptionError> check_size(Sound const& sound, std::string_view provider) {
    // Exactly 25000000 bytes still pass. The message gives millions with one decimal: 31240000
    // bytes are told as 31.2.
    auto const size = TRY(size_of(sound.path));
    if (size <= most_audio) return {};
    return failed(i18n::tr_args("Transcribe.SoundTooLarge",
                                {numbers::fixed(static_cast<double>(size) / 1e6, 1), provider}));
}

std::expected<std::vector<net::client::Header>, TranscriptionError>
key_header(providers::ProviderEntry const& provider, secrets::KeyStore const* keys,
           CancelToken const& token) {
    // Without a key store this stays empty and is no error yet: auth_headers decides whether the
    // provider can do without a key.
    std::optional<SecretText> key;
    if (keys) {
        auto stored = keys->get_key(provider.id, secrets::Prompt::Allowed, token);
        if (!stored) {
            // A store that fails is told apart from a missing key, since the user has to do
            // something else about it.
            logger.warn("cloud: the key of {} cannot be read: {}", provider.name, text_of(stored.error()));
            return failed(std::string(i18n::tr("Settings.KeyUnavailable")));
        }
        key = *std::move(stored);
    }
    auto headers = providers::auth_headers(provider, key);
    if (headers) return *std::move(headers);
    if (std::holds_alternative<providers::NoApiKey>(headers.error()))
        return failed(i18n::tr_args("Transcribe.NoApiKey", {provider.name}));
    return failed(provider, headers.error());
}

// The answer's text.
std::expected<std::string, TranscriptionError> send(CloudService const& service,
                                                    std::vector<net::client::Header> headers,
                                                    cloud::Form form, CancelToken const& token) {
    auto const& provider = *service.provider;
    auto const failed_request = [&](net::client::ClientError const& error) {
        return failed(provider, providers::Network{error});
    };
    // Slashes at the end are cut first, so a base ending in "/v1/" gives
    // "/v1/audio/transcriptions" and no double slash.
    auto const address = providers::parse_address(
        std::string(providers::trim_trailing_slashes(service.base_url)) + "/audio/transcriptions");
    if (!address) return failed(provider, address.error());
    auto const client = net::client::build_client(
        {.max_answer_bytes = most_answer, .overall_timeout = std::chrono::minutes(10)});
    if (!client) return failed_request(client.error());

    // The type names the boundary that parts the body, so both must come from the same form.
    headers.push_back({"content-type", std::move(form.content_type)});
    headers.push_back({"accept", "application/json"});
    auto answer = client->send(
        {.url = *address, .method = "POST", .headers = std::move(headers), .body = std::move(form.body)},
        token);
    if (!answer) return failed_request(answer.error());
    if (!answer->success()) {
        // Its own words go nowhere, not even into the log: some services repeat the key that they refuse.
        auto const refusal = providers::read_refusal(*answer, token);
        return failed(provider,
                      providers::error_for_status(refusal.status, refusal.body, refusal.retry_after));
    }
    // The status was good, but the body is still to be read, and a connection lost on the way is a
    // network error as well.
    auto body = net::client::read_text(*answer, token);
    if (!body) return failed_request(body.error());
    return *std::move(body);
}

} // namespace

// The array is static, so the span stays valid, and iterators from two calls can be compared, as
// transcription_choice does.
std::span<CloudModel const> cloud_models() {
    static constexpr CloudModel models[] = {{"groq", "whisper-large-v3"}, {"openai", "whisper-1"}};
    return models;
}

std::optional<CloudService> transcription_choice(settings::Settings const& settings) {
    if (!settings.cloud_transcribe_provider) return std::nullopt;
    auto const id = text::trim(*settings.cloud_transcribe_provider);
    auto const known = std::ranges::find(cloud_models(), id, &CloudModel::provider);
    if (known == cloud_models().end()) return std::nullopt;
    // An id in cloud_models has to be in the catalogue too, because the entry is used without a
    // check.
    auto const* const provider = providers::catalog::entry_by_id(id);
    auto address = providers::catalog::base_url_for(*provider, settings.ollama_base_url);
    if (!address) return std::nullopt;
    return CloudService{.provider = provider, .base_url = *std::move(address), .model = known->model};
}

// This is a first test, before there is a file to measure. Two hours pass it, yet as MP3 at 32k
// they take 28.8 million bytes, and check_size refuses them. The limit is told in whole minutes:
// 8124 seconds become 8100, or 2:15.
std::expected<void, TranscriptionError> CloudTranscriber::check_length(Duration length) const {
    if (length <= longest_sound) return {};
    return failed(i18n::tr_args(
        "Transcribe.SoundTooLong",
        {service_.provider->name, media::timecode::format_hms(longest_sound.whole_seconds() / 60 * 60)}));
}

std::expected<fs::path, TranscriptionError>
CloudTranscriber::transcribe(TranscriptionRequest const& request, TranscriptionProgress const& progress,
                             CancelToken const& token) const try {
    throw_if_cancelled(token);
    TRY(check_language(request.language));
    // An empty file is refused before the key store is asked, which may prompt the user.
    if (TRY(size_of(request.media)) == 0) return failed(std::string(i18n::tr("Transcribe.EmptySound")));
    auto headers = TRY(key_header(*service_.provider, keys_.get(), token));
    // The media counts as WAV unless a compressed file takes its place.
    Sound sound{request.media, uncompressed};
    if (ffmpeg_) sound = TRY(compressed(*ffmpeg_, request, progress, token));
    TRY(check_size(sound, service_.provider->name));
    auto const bytes = files::read_file(sound.path);
    if (!bytes) return std::unexpected(Io{bytes.error().text()});

    // With an ffmpeg the first half is done; without one the upload starts from nothing.
    progress(ffmpeg_ ? 0.5 : 0);
    auto const answer =
        TRY(send(service_, std::move(headers),
                 cloud::upload_form(*bytes, sound.kind, service_.model, request.language), token));
    // The last look at the token before the subtitles are written.
    throw_if_cancelled(token);
    logger.info("the audio was transcribed by {} ({} bytes sent)", service_.provider->name, bytes->size());
    auto subtitles = cloud::read_segments(answer);
    if (!subtitles) return failed(subtitles.error());
    // They are written for the original media, not for the compressed file that was sent.
    auto written = TRY(write_subtitles(*std::move(subtitles), request.media));
    progress(1);
    return written;
} catch (Cancelled const&) {
    // Cancelled thrown by any step above ends here, so the caller gets it as an error value like
    // the rest.
    return std::unexpected(WasCancelled{});
}

} // namespace aiselkwin_core::whisper
