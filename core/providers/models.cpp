/*
 * Asks a provider for its models over HTTP, turns the JSON of four wire formats into one list, and
 * condenses such a listing into the result of a connection test. The wire kind picks the path: one
 * request for Ollama and OpenAI-compatible servers, page after page for the others. Failures
 * travel as values through TRY, and the public entry turns a thrown cancellation into such a value
 * too. Names are sorted and freed of repeats at the end, so the readers may append them as they
 * come.
 */
#include "core/providers/models.h"

#include "core/base/json.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/providers/base_address.h"
#include "core/providers/dates.h"
#include "core/providers/request.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <nlohmann/json.hpp>
#include <utility>

namespace aiselkwin_core::providers {

using net::client::HttpClient;

namespace models {

namespace {

// One GET with the provider's own authentication. A missing answer, a refusing status, an
// unreadable body and bad JSON each become a different error, so the caller can tell a silent
// server from one that said no.
std::expected<Json, ProviderError> fetch(HttpClient const& client, ActiveProvider const& provider,
                                         net::Url const& address, CancelToken const& token) {
    auto headers = TRY(auth_headers(*provider.entry, provider.api_key));
    headers.insert(headers.begin(), {"accept", "application/json"});
    auto answer = client.send({.url = address, .headers = std::move(headers)}, token);
    if (!answer) return std::unexpected(error_from_send(answer.error(), *provider.entry, address));
    if (!answer->success()) {
        auto const refusal = read_refusal(*answer, token);
        return std::unexpected(error_for_status(refusal.status, refusal.body, refusal.retry_after));
    }
    auto const body = net::client::read_text(*answer, token);
    if (!body) return std::unexpected(error_from_client(body.error()));
    // A repeated key does not spoil the list: its last value counts.
    auto list = json::parse(*body, json::DuplicateKeys::LastWins);
    if (!list) return std::unexpected(Unreadable{"a model list that is not JSON"});
    return *std::move(list);
}

// The elements of an array, or none where there is no array.
Json const& elements(Json const* array) {
    // Callers keep the reference, so the empty array must outlive the call. It is never destroyed,
    // which also keeps it valid for threads that still run at exit.
    static Json const& none = *new Json(Json::array());
    return array && array->is_array() ? *array : none;
}

void read_ids(Json const& list, std::vector<ModelInfo>& models) {
    // Takes a bare array as well as one under "data". Anything else yields no models rather than
    // an error, and entries without a usable "id" are passed over.
    auto const& entries = list.is_array() ? list : elements(json::member(list, "data"));
    for (auto const& entry : entries) {
        std::string name(text::trim(json::as_text(json::member(entry, "id")).value_or("")));
        if (!name.empty()) models.push_back({.name = std::move(name), .size = {}, .modified = {}});
    }
}

void read_gemini_models(Json const& list, std::vector<ModelInfo>& models) {
    for (auto const& entry : elements(json::member(list, "models"))) {
        auto const& methods = elements(json::member(entry, "supportedGenerationMethods"));
        // Models that cannot generate content are left out; an entry without a list of methods
        // counts as one of them.
        if (std::ranges::find(methods, Json("generateContent")) == methods.end()) continue;
        // Needs a variable of its own, because the trimmed name below is a view into it. From
        // "models/abc" the view keeps "abc".
        auto const full_name = json::as_text(json::member(entry, "name")).value_or("");
        auto name = text::trim(full_name);
        if (name.starts_with("models/")) name.remove_prefix(7);
        if (!name.empty()) models.push_back({.name = std::string(name), .size = {}, .modified = {}});
    }
}

// Stricter than the other readers: without a "models" array the answer is an error, while an empty
// array is a valid list of nothing.
std::expected<std::vector<ModelInfo>, ProviderError> read_local_models(Json const& list) {
    auto const* const entries = json::member(list, "models");
    if (!entries || !entries->is_array()) return std::unexpected(Unreadable{"a model list without models"});
    std::vector<ModelInfo> models;
    for (auto const& entry : *entries) {
        auto const* const named = json::member(entry, "name");
        // "model" is consulted when "name" is absent, not when "name" is there but holds no text;
        // such an entry is skipped.
        auto name = json::as_text(named ? named : json::member(entry, "model")).value_or("");
        if (name.empty()) continue;
        auto const modified = json::as_text(json::member(entry, "modified_at"));
        models.push_back({.name = std::move(name),
                          .size = json::as_unsigned(json::member(entry, "size")),
                          .modified = modified ? parse_json_date(*modified) : std::nullopt});
    }
    return models;
}

using QueryPair = std::pair<std::string_view, std::string_view>;

// Two providers give their list in pages: what to ask each page with, and what names the next one.
struct Paging {
    // The size goes with every page; the parameter named next to it goes along from the second
    // page on. The function returns nothing when there is no further page.
    QueryPair size;
    std::string_view next_parameter;
    std::optional<std::string> (*next)(Json const& page);
};

constexpr Paging anthropic_pages = {
    {"limit", "1000"}, "after_id", [](Json const& page) {
        // The flag is optional, so a missing or non-boolean "has_more" compares unequal to true
        // and ends the paging.
        bool const more = json::as_boolean(json::member(page, "has_more")) == true;
        return more ? json::as_text(json::member(page, "last_id")) : std::nullopt;
    }};
constexpr Paging gemini_pages = {{"pageSize", "1000"}, "pageToken", [](Json const& page) {
                                     return json::as_text(json::member(page, "nextPageToken"));
                                 }};

std::expected<std::vector<ModelInfo>, ProviderError>
all_models(HttpClient const& client, ActiveProvider const& provider, CancelToken const& token) {
    // Without the trimming, a base that ends in a slash would give "//models".
    std::string const base(trim_trailing_slashes(provider.base_url));
    auto const wire = provider.entry->wire;
    if (wire == WireKind::Ollama) {
        auto const address = TRY(parse_address(base + "/api/tags"));
        auto const list = TRY(fetch(client, provider, address, token));
        return read_local_models(list);
    }
    auto const first_page = TRY(parse_address(base + "/models"));
    std::vector<ModelInfo> models;
    if (wire == WireKind::OpenAiCompatible) {
        auto const list = TRY(fetch(client, provider, first_page, token));
        read_ids(list, models);
        return models;
    }
    auto const& paging = wire == WireKind::Gemini ? gemini_pages : anthropic_pages;
    // Bounds the loop against a server that keeps naming a next page. With 1000 entries a page
    // that makes 10000 at most; reaching the bound is no error, and the models gathered so far are
    // returned.
    constexpr int most_pages = 10;
    std::string next;
    for (int page = 0; page < most_pages; ++page) {
        // Each round starts from a fresh copy, or the query parameters of earlier pages would pile
        // up in the address.
        auto address = first_page;
        // The second pair is a view into next, so next may change only after the query has been
        // added, as it does below.
        std::array<QueryPair, 2> const pairs = {paging.size, {paging.next_parameter, next}};
        address.add_query(std::span(pairs).first(next.empty() ? 1 : 2));
        auto const list = TRY(fetch(client, provider, address, token));
        if (wire == WireKind::Gemini)
            read_gemini_models(list, models);
        else
            read_ids(list, models);
        next = paging.next(list).value_or("");
        if (next.empty()) break;
    }
    return models;
}

} // namespace

// The try block spans the whole function, so a cancellation thrown anywhere below comes out as
// WasCancelled. Other exceptions pass through.
std::expected<std::vector<ModelInfo>, ProviderError>
list_models(HttpClient const& client, ActiveProvider const& provider, CancelToken const& token) try {
    throw_if_cancelled(token);
    auto models = TRY(all_models(client, provider, token));
    // Sorting comes first because unique drops only neighbours. Which of several entries with one
    // name survives is not defined, as the sort is not stable.
    std::ranges::sort(models, {}, &ModelInfo::name);
    auto const repeated = std::ranges::unique(models, {}, &ModelInfo::name);
    models.erase(repeated.begin(), repeated.end());
    return models;
} catch (Cancelled const&) {
    return std::unexpected(WasCancelled{});
}

// The name becomes part of a URL path, so characters that would end or escape the path, such as
// "?", "#" and "%", are refused. "library/abc:1b" passes. "a/../b" fails for its dots, while "/a",
// "a//b" and "a/./b" fail for an empty or single-dot piece. The length is measured after trimming.
std::expected<std::string, ProviderError> check_model_name_for_path(std::string_view name) {
    constexpr std::size_t longest = 256;
    name = text::trim(name);
    auto const fits = [](char c) {
        return text::is_ascii_letter(c) || text::is_ascii_digit(c) || std::string_view("-./:_").contains(c);
    };
    bool const is_safe = name.size() <= longest && std::ranges::all_of(name, fits) && !name.contains("..") &&
                         std::ranges::none_of(text::split(name, '/'), [](std::string_view piece) {
                             return piece.empty() || piece == ".";
                         });
    // Emptiness is asked separately, since the character test holds for a name without characters.
    if (name.empty() || !is_safe)
        return std::unexpected(NotSent{"a model name that could change the server's path"});
    return std::string(name);
}

} // namespace models

std::string probe::text_of(ProbeOutcome const& outcome) {
    return match(
        outcome,
        [](Connected const& e) {
            return fmt::format("connected: {} model{} available", e.models, e.models == 1 ? "" : "s");
        },
        [](KeyRefused) { return std::string("the API key was refused"); },
        [](NoApiKey) { return std::string("no API key is configured"); },
        [](Unreachable) { return std::string("the server does not respond"); },
        [](RateLimited) { return std::string("rate limited: try again in a moment"); },
        [](WasCancelled) { return std::string("cancelled"); },
        [](Failed const& e) { return "the test failed: " + providers::text_of(e.error); });
}

probe::ProbeOutcome
probe::outcome_from_listing(std::expected<std::vector<models::ModelInfo>, ProviderError> const& listing) {
    // An empty list still proves the connection: it gives Connected with 0 models.
    if (listing) return Connected{listing->size()};
    // The names with providers:: are errors of the listing, the returned ones are outcomes of the
    // probe. The generic case at the end gets just the types without a case of their own, because
    // an exact match is preferred to a template.
    return match(
        listing.error(), [](providers::KeyRefused const&) -> ProbeOutcome { return KeyRefused{}; },
        [](providers::NoApiKey const&) -> ProbeOutcome { return NoApiKey{}; },
        [](providers::RateLimited const&) -> ProbeOutcome { return RateLimited{}; },
        [](providers::WasCancelled const&) -> ProbeOutcome { return WasCancelled{}; },
        [](LocalServerUnreachable const&) -> ProbeOutcome { return Unreachable{}; },
        [](ServerUnreachable const&) -> ProbeOutcome { return Unreachable{}; },
        [](Network const& e) -> ProbeOutcome {
            // These three mean that no server was reached. Other client errors stay whole in
            // Failed, so their text can be shown.
            bool const no_answer = std::holds_alternative<net::client::InvalidUrl>(e.error) ||
                                   std::holds_alternative<net::client::TimedOut>(e.error) ||
                                   std::holds_alternative<net::client::Network>(e.error);
            if (no_answer) return Unreachable{};
            return Failed{e};
        },
        [](auto const& e) -> ProbeOutcome { return Failed{e}; });
}

} // namespace aiselkwin_core::providers
