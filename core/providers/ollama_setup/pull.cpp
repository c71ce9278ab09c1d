/*
 * Asks the server to pull a model and follows the answer, a stream of JSON lines, until one of
 * them says "success". Bytes go from the client through the NdjsonDecoder to read_line, which
 * turns each status into a report. Only that line counts as success: a good HTTP status means no
 * more than that the stream has begun.
 */
#include "core/providers/ollama_setup/pull.h"

#include "core/base/json.h"
#include "core/base/result.h"
#include "core/providers/catalog.h"
#include "core/providers/models.h"
#include "core/providers/request.h"
#include "core/providers/stream.h"

#include <chrono>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers::ollama_setup {

namespace {

// A large model over a slow line takes hours, and the server tells its progress many times a second.
constexpr net::client::ClientConfig patient = {.max_answer_bytes = std::uint64_t{1} << 30,
                                               .overall_timeout = std::chrono::hours(24)};

enum class Progress { GoesOn, Complete };

// An error can arrive as a line long after the answer began with a good status, so it is looked
// for before the status. A line with neither is passed over without a report.
std::expected<Progress, ProviderError> read_line(stream::NdjsonItem const& item, StatusSink const& report) {
    auto const* const line = std::get_if<Json>(&item);
    if (!line) return std::unexpected(Unreadable{"an unreadable NDJSON stream"});
    auto const* const error = json::member(*line, "error");
    if (error && !error->is_null()) return std::unexpected(classify_error_answer(*error));
    auto status = json::as_text(json::member(*line, "status"));
    if (!status) return Progress::GoesOn;
    // Must be decided before the report, which moves the text out of `status`.
    bool const complete = *status == "success";
    report(Pulling{.status = *std::move(status),
                   .completed = json::as_unsigned(json::member(*line, "completed")),
                   .total = json::as_unsigned(json::member(*line, "total"))});
    return complete ? Progress::Complete : Progress::GoesOn;
}

} // namespace

std::expected<void, ProviderError> pull_model(std::string_view base, std::string_view model,
                                              StatusSink const& report, CancelToken const& token) {
    // Checked before anything is sent, so a name that is refused costs no request.
    auto const name = TRY(models::check_model_name_for_path(model));
    auto const address = TRY(parse_address(std::string(base) + "/api/pull"));
    auto const client = net::client::build_client(patient);
    if (!client) return std::unexpected(error_from_client(client.error()));
    net::client::Request request{.url = address, .method = "POST"};
    request.headers = {{"content-type", "application/json"}, {"accept", "application/x-ndjson"}};
    request.body = json::to_text(Json{{"model", name}, {"stream", true}});
    auto answer = client->send(std::move(request), token);
    if (!answer)
        return std::unexpected(error_from_send(answer.error(), *catalog::entry_by_id("ollama"), address));
    if (!answer->success()) {
        auto const refusal = read_refusal(*answer, token);
        return std::unexpected(error_for_status(refusal.status, refusal.body, refusal.retry_after));
    }

    stream::NdjsonDecoder lines;
    // An empty `piece` is the end of the body. Then finish() gives out a last line that lacks its
    // line feed, and a "success" in it still returns in time; the error below it comes only when
    // that line was something else.
    for (;;) {
        auto const piece = answer->next_piece(token);
        if (!piece) return std::unexpected(error_from_client(piece.error()));
        for (auto const& item : *piece ? lines.feed(**piece) : lines.finish())
            if (TRY(read_line(item, report)) == Progress::Complete) return {};
        if (!*piece) return std::unexpected(Unreadable{"the download's stream ended before its success"});
    }
}

} // namespace aiselkwin_core::providers::ollama_setup
