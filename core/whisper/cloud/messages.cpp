/*
 * Builds the multipart form that carries the sound to a service, and turns the JSON answer into
 * subtitle cues. Both work in memory alone; cloud.cpp does the sending between them. They depend
 * on each other through "verbose_json": the form asks for it, and the reader needs its segments
 * with their times.
 */
#include "core/whisper/cloud/messages.h"

#include "core/base/json.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <fmt/format.h>
#include <iterator>
#include <nlohmann/json.hpp>
#include <unistd.h>

namespace aiselkwin_core::whisper::cloud {

namespace {

// Sound holds every sequence of bytes sooner or later, but hardly this one.
std::string new_boundary() {
    // The count keeps two forms apart that one process makes at the same tick of the clock.
    static std::atomic<unsigned> made = 0;
    return fmt::format("slk-{}-{}-{}", getpid(), std::chrono::system_clock::now().time_since_epoch().count(),
                       made++);
}

std::uint64_t milliseconds(double seconds) {
    // Rounding goes to the nearest: 1.9996 seconds give 2000, where a plain cast would give 1999.
    return numbers::saturate<std::uint64_t>(std::round(seconds * 1000));
}

} // namespace

Form upload_form(std::string_view sound, SoundKind const& kind, std::string_view model,
                 std::optional<std::string> const& language) {
    auto const boundary = new_boundary();
    std::string body;
    // Room for the sound and the short fields at once, so that the large body is not copied again
    // as it grows.
    body.reserve(sound.size() + 1024);
    // Values go in as they are, without escaping, so none may hold the boundary.
    auto const add_field = [&](std::string_view name, std::string_view value) {
        fmt::format_to(std::back_inserter(body),
                       "--{}\r\nContent-Disposition: form-data; name=\"{}\"\r\n\r\n{}\r\n", boundary, name,
                       value);
    };
    add_field("model", model);
    add_field("response_format", "verbose_json");
    // Without this field the language is left to the service.
    if (language) add_field("language", *language);
    fmt::format_to(std::back_inserter(body),
                   "--{}\r\nContent-Disposition: form-data; name=\"file\"; filename=\"audio.{}\"\r\n"
                   "Content-Type: {}\r\n\r\n",
                   boundary, kind.extension, kind.content_type);
    body += sound;
    // The line break before the boundary belongs to the boundary and not to the sound. The two
    // dashes after it end the form.
    fmt::format_to(std::back_inserter(body), "\r\n--{}--\r\n", boundary);
    return {.content_type = "multipart/form-data; boundary=" + boundary, .body = std::move(body)};
}

std::expected<subtitles::SubtitleDocument, std::string> read_segments(std::string_view answer) {
    auto const unreadable = [](std::string_view key) { return std::unexpected(std::string(i18n::tr(key))); };
    if (!text::is_valid_utf8(answer)) return unreadable("Transcribe.AnswerNotUtf8");
    auto const value = json::parse(answer, json::DuplicateKeys::LastWins);
    if (!value) return unreadable("Transcribe.AnswerNotJson");
    auto const* const segments = json::member(*value, "segments");
    // An empty list is no error and gives a document without cues.
    if (!segments || !segments->is_array()) return unreadable("Transcribe.AnswerWithoutSegments");

    subtitles::SubtitleDocument document;
    for (auto const& segment : *segments) {
        auto const start = json::as_number(json::member(segment, "start")).value_or(0);
        // A segment without an end closes where it starts. One that ends before its start does so
        // too: 5.2 to 4.9 becomes 5200 to 5200.
        auto const end = json::as_number(json::member(segment, "end")).value_or(start);
        document.cues.push_back({.text = json::as_text(json::member(segment, "text")).value_or(""),
                                 .start_ms = milliseconds(start),
                                 .end_ms = milliseconds(std::max(start, end))});
    }
    return document;
}

} // namespace aiselkwin_core::whisper::cloud
