/*
 * Sorts the failures of a provider call into ProviderError and words them for the user or the log.
 * Failures come in as an HTTP status with a body, as a client error, or as an error object inside
 * an answer; the first two and numeric codes meet in error_for_status(). Where a status is
 * ambiguous, the error's code, type or message is searched for known signs. text_of() goes the
 * other way, from a ProviderError to a phrase in the chosen language.
 */
#include "core/providers/error.h"

#include "core/base/json.h"
#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/providers/catalog.h"
#include "core/providers/dates.h"

#include <algorithm>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers {

using std::chrono::nanoseconds;
using std::chrono::seconds;

namespace {

// The words of an error answer: the error itself, or its message; in lower case.
std::string message_of(Json const& error) {
    // An error may be a plain string or an object with a "message". Without either the result is
    // empty, so none of the searches for a phrase match.
    auto const text =
        error.is_string() ? json::as_text(&error) : json::as_text(json::member(error, "message"));
    return text::ascii_lower(text.value_or(""));
}

// What the body of a refusal holds; some providers send the error bare.
Json error_in(std::string_view body) {
    auto answer = json::parse(body, json::DuplicateKeys::LastWins);
    // A body that is not JSON, such as a proxy's HTML page, gives a null value and not a failure.
    if (!answer) return {};
    auto const* const wrapped = json::member(*answer, "error");
    return wrapped ? *wrapped : *std::move(answer);
}

bool says_model_not_found(std::string_view body) {
    auto const error = error_in(body);
    if (json::as_text(json::member(error, "code")) == "model_not_found") return true;
    auto const message = message_of(error);
    // "not found" alone could concern anything, so "model" must appear too: "The model x does not
    // exist" counts, "File not found" does not.
    return message.contains("invalid model") ||
           (message.contains("model") && (message.contains("not found") || message.contains("not exist")));
}

} // namespace

std::string text_of(ProviderError const& error, i18n::Lang language) {
    auto const tell = [&](std::string_view key, auto const&... args) {
        return i18n::tr_args(language, key, {args...});
    };
    // One arm for each alternative of the variant; a new kind of error needs its arm here.
    return match(
        error, [&](KeyRefused const& e) { return tell("AiError.KeyRefused", std::to_string(e.status)); },
        [&](NoApiKey const&) { return tell("AiError.NoApiKey"); },
        [&](KeyUnavailable const&) { return tell("Settings.KeyUnavailable"); },
        [&](UnusableKey const&) { return tell("AiError.UnusableKey"); },
        [&](NoCredit const&) { return tell("AiError.NoCredit"); },
        [&](RateLimited const& e) {
            if (!e.retry_after) return tell("AiError.RateLimited");
            // Rounded down to whole seconds: 1.9 s is shown as 1, and less than a second as 0.
            return tell("AiError.RateLimitedFor",
                        std::to_string(std::chrono::floor<seconds>(*e.retry_after).count()));
        },
        [&](ModelNotFound const&) { return tell("AiError.ModelNotFound"); },
        [&](ProviderFailed const& e) { return tell("AiError.ProviderFailed", std::to_string(e.status)); },
        [&](UnexpectedStatus const& e) { return tell("AiError.UnexpectedStatus", std::to_string(e.status)); },
        [&](Network const& e) {
            if (std::holds_alternative<net::client::TimedOut>(e.error)) return tell("AiError.TimedOut");
            auto const* const broken = std::get_if<net::client::Network>(&e.error);
            // Other client errors use the client's own wording, which does not receive the
            // language.
            return broken ? tell("AiError.Network", broken->text) : net::client::text_of(e.error);
        },
        [&](WasCancelled const&) { return tell("AiError.Cancelled"); },
        [&](NotSent const& e) { return tell("AiError.NotSent", e.reason); },
        [&](Unreadable const& e) { return tell("AiError.Unreadable", e.reason); },
        [&](ContentFiltered const& e) { return tell("AiError.ContentFiltered", e.reason); },
        [&](LocalServerUnreachable const& e) {
            return tell("AiError.ServerUnreachable", std::string_view("Ollama"), e.origin);
        },
        [&](ServerUnreachable const& e) { return tell("AiError.ServerUnreachable", e.name, e.origin); },
        [&](ContextExceeded const&) { return tell("AiError.ContextExceeded"); });
}

bool is_context_exceeded(Json const& error) {
    // Has to be in lower case, because message_of() lowers the text it is compared with. "Maximum
    // context length is 8192 tokens" matches the first sign.
    constexpr std::string_view signs[] = {"context length",   "context size",       "context window",
                                          "prompt length",    "prompt is too long", "prompt too long",
                                          "input token count"};
    if (json::as_text(json::member(error, "code")) == "context_length_exceeded") return true;
    auto const message = message_of(error);
    return std::ranges::any_of(signs, [&](std::string_view sign) { return message.contains(sign); });
}
bool is_context_refusal(std::string_view body) {
    return is_context_exceeded(error_in(body));
}

bool says_no_credit(std::string_view body) {
    auto const error = error_in(body);
    constexpr std::string_view empty_account = "insufficient_quota";
    // The same word is accepted as "code" or as "type"; the message is the last resort.
    return json::as_text(json::member(error, "code")) == empty_account ||
           json::as_text(json::member(error, "type")) == empty_account ||
           message_of(error).contains("credit balance is too low");
}

// The order decides: a 429 is first tested for an empty account, since waiting would not help
// there, and only then counts as a rate limit. The body is read for 429 and 400 alone; the other
// statuses are settled by their number.
ProviderError error_for_status(std::uint16_t status, std::string_view body,
                               std::optional<nanoseconds> retry_after) {
    if (status == 401 || status == 403) return KeyRefused{status};
    if (status == 404) return ModelNotFound{};
    if (status == 402 || (status == 429 && says_no_credit(body))) return NoCredit{};
    if (status == 429) return RateLimited{retry_after};
    if (status >= 500 && status <= 599) return ProviderFailed{status};
    if (status == 400 && says_model_not_found(body)) return ModelNotFound{};
    return UnexpectedStatus{status};
}

// A Status from the client carries no body or delay into the sorting, so a 400 arriving this way
// becomes UnexpectedStatus. The error is moved from only in the last line, after the pointers into
// it are done with.
ProviderError error_from_client(net::client::ClientError error) {
    if (auto const* const refused = std::get_if<net::client::Status>(&error))
        return error_for_status(refused->code, "", std::nullopt);
    if (auto const* const redirected = std::get_if<net::client::RedirectRefused>(&error))
        return UnexpectedStatus{redirected->code};
    return Network{std::move(error)};
}

ProviderError error_from_send(net::client::ClientError error, ProviderEntry const& entry,
                              net::Url const& address) {
    // Applies only if no connection came about; one that broke later is sorted like any other
    // client error. Ollama is tested first because its row needs no key either and would otherwise
    // match the second test.
    if (net::client::never_connected(error)) {
        if (entry.wire == WireKind::Ollama) return LocalServerUnreachable{address.origin()};
        // The name is kept as a view, so the entry's text must outlive the error.
        if (entry.key == KeyNeed::NotNeeded) return ServerUnreachable{address.origin(), entry.name};
    }
    return error_from_client(std::move(error));
}

ProviderError error_for_code(Json const* code) {
    auto const status = json::as_unsigned(code);
    // The range is checked before the cast to 16 bits, which would otherwise turn 65937 into 401.
    // A code outside it, such as 200, is reported as a failure with a substitute status of 500.
    if (!status || *status < 400 || *status > 599) return ProviderFailed{500};
    return error_for_status(static_cast<std::uint16_t>(*status), "", std::nullopt);
}

ProviderError classify_error_answer(Json const& error) {
    auto const message = message_of(error);
    // Unlike says_model_not_found(), this does not ask for the word "model".
    if (message.contains("not found") || message.contains("does not exist")) return ModelNotFound{};
    // The object brings no status along, so 500 stands in for it.
    return ProviderFailed{500};
}

std::optional<nanoseconds> parse_retry_after(std::string_view value,
                                             std::chrono::system_clock::time_point now) {
    value = text::trim(value);
    // Takes off one plus sign, so "+20" reads as 20 seconds. The date below is parsed from the
    // text with its sign.
    auto const number = value.starts_with('+') ? value.substr(1) : value;
    if (auto const count = numbers::parse<std::uint64_t>(number)) {
        // Nanoseconds in 64 bits hold about 9.2 billion seconds. A larger count is cut to that
        // limit, as converting it to the return type would overflow.
        constexpr auto longest = std::chrono::floor<seconds>(nanoseconds::max()).count();
        return seconds(std::min<std::uint64_t>(*count, longest));
    }
    auto const date = parse_header_date(value);
    if (!date) return std::nullopt;
    // A date five seconds before now would give minus five seconds; the lower bound makes it zero,
    // so callers get no negative delay.
    return std::max<nanoseconds>(*date - now, nanoseconds(0));
}

} // namespace aiselkwin_core::providers
