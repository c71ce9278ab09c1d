#pragma once

// Translates a subtitle file through the chat's model: its lines go out in numbered batches, what comes back
// is checked line by line, and what is missing is asked for again. The result is a new file beside the old
// one, or nothing and the reason why.
//
//   auto job = translation::start_job({.input = path, .target_language = "fr"}, provider);
//   auto const result = job.results.try_receive(); // Nothing::Closed: it ended without a word

#include "core/base/cancel.h"
#include "core/base/channel.h"
#include "core/base/wake.h"
#include "core/jobs/work.h"
#include "core/providers/catalog.h"
#include "core/secrets.h"

#include <array>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

namespace aiselkwin_core::chat::translation {

struct TranslationRequest {
    std::filesystem::path input;
    std::string target_language;                 // "fr", "pt-BR"
    std::optional<std::filesystem::path> output; // a wish: without it, or where it won't do, "film.fr.srt"
};

struct TranslationProvider {
    providers::ProviderEntry const* entry;
    std::string model;
    std::string local_server;                  // the settings' address of the local model server
    std::optional<std::string> server_address; // instead of the entry's own
    std::shared_ptr<secrets::KeyStore const> keys;
};

struct TranslationTimings {
    std::array<std::chrono::milliseconds, 2> retry_delays = {std::chrono::seconds(2),
                                                             std::chrono::seconds(5)};
    std::chrono::milliseconds idle_limit = std::chrono::seconds(120);  // of a request that brings nothing
    std::chrono::milliseconds total_limit = std::chrono::seconds(900); // of one request
};

// Written by the job, read by its card in every frame.
struct TranslationProgress {
    std::atomic<std::size_t> done = 0;  // lines accepted or given up
    std::atomic<std::size_t> total = 0; // 0 until the file has been read
    std::atomic<bool> thinking = false; // the model reasons, and no line has come since
};

struct TranslationStart {
    // One result, of the kind "translate_subtitles", and then the channel closes. It closes without one only
    // when the job died, or was cancelled before it began.
    Receiver<jobs::WorkResult> results;
    CancelFlag cancel;
    std::shared_ptr<TranslationProgress const> progress;
};
// A job that cannot start says so in its result.
TranslationStart start_job(TranslationRequest request, TranslationProvider provider,
                           TranslationTimings const& timings = {}, Wake wake = {});

// The result of a job that was stopped before it could answer.
jobs::WorkResult cancelled_outcome();

} // namespace aiselkwin_core::chat::translation
