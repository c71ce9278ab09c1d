#pragma once

// Why a call to a language-model provider failed, whichever wire format it speaks. The texts are short
// phrases, in English for the log; they never hold words that a server sent.

#include "core/i18n.h"
#include "core/net/client.h"

#include <chrono>
#include <cstdint>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace aiselkwin_core::providers {

struct ProviderEntry;

struct KeyRefused {
    std::uint16_t status;
    bool operator==(KeyRefused const&) const = default;
};
struct NoApiKey {
    bool operator==(NoApiKey const&) const = default;
};
struct KeyUnavailable { // the keyring is locked, or did not answer
    bool operator==(KeyUnavailable const&) const = default;
};
struct UnusableKey { // no header can carry it
    bool operator==(UnusableKey const&) const = default;
};
struct NoCredit {
    bool operator==(NoCredit const&) const = default;
};
struct RateLimited {
    std::optional<std::chrono::nanoseconds> retry_after;
    bool operator==(RateLimited const&) const = default;
};
struct ModelNotFound {
    bool operator==(ModelNotFound const&) const = default;
};
struct ProviderFailed {
    std::uint16_t status;
    bool operator==(ProviderFailed const&) const = default;
};
struct UnexpectedStatus {
    std::uint16_t status;
    bool operator==(UnexpectedStatus const&) const = default;
};
struct Network {
    net::client::ClientError error;
    bool operator==(Network const&) const = default;
};
struct WasCancelled {
    bool operator==(WasCancelled const&) const = default;
};
struct NotSent {
    std::string_view reason; // one of the program's own texts, as in the next two
    bool operator==(NotSent const&) const = default;
};
struct Unreadable {
    std::string_view reason;
    bool operator==(Unreadable const&) const = default;
};
struct ContentFiltered {
    std::string_view reason; // "SAFETY"
    bool operator==(ContentFiltered const&) const = default;
};
struct LocalServerUnreachable {
    std::string origin; // "http://127.0.0.1:11434"
    bool operator==(LocalServerUnreachable const&) const = default;
};
struct ServerUnreachable {
    std::string origin;
    std::string_view name; // the provider's, as the catalogue has it
    bool operator==(ServerUnreachable const&) const = default;
};
struct ContextExceeded {
    bool operator==(ContextExceeded const&) const = default;
};
using ProviderError =
    std::variant<KeyRefused, NoApiKey, KeyUnavailable, UnusableKey, NoCredit, RateLimited, ModelNotFound,
                 ProviderFailed, UnexpectedStatus, Network, WasCancelled, NotSent, Unreadable,
                 ContentFiltered, LocalServerUnreachable, ServerUnreachable, ContextExceeded>;
// "rate limited (HTTP 429), retry in 20 s"
std::string text_of(ProviderError const& error, i18n::Lang language = i18n::Lang::En);

// The refusal after which a turn is worth sending again without tools.
constexpr NotSent model_without_tools{"a model that does not support tools"};

// Whether an error says, in whichever words, that the conversation is longer than the model can take.
bool is_context_exceeded(nlohmann::json const& error);
bool is_context_refusal(std::string_view body); // the same for a refusing answer

// Whether a refusal means that the account has to be topped up: waiting does not help.
bool says_no_credit(std::string_view body);

// What a refusing answer means; its body matters only where the status says too little.
ProviderError error_for_status(std::uint16_t status, std::string_view body,
                               std::optional<std::chrono::nanoseconds> retry_after);
ProviderError error_from_client(net::client::ClientError error);
// The same for a request that got no answer: a server of the user's own that was never reached is named.
ProviderError error_from_send(net::client::ClientError error, ProviderEntry const& entry,
                              net::Url const& address);
// The "code" of an error that was sent inside an answer: most providers put a status there.
ProviderError error_for_code(nlohmann::json const* code);
// The "error" member of an answer of the local server's own interface.
ProviderError classify_error_answer(nlohmann::json const& error);

// A Retry-After header: whole seconds, or a date. One that has passed is a delay of zero.
std::optional<std::chrono::nanoseconds> parse_retry_after(std::string_view value,
                                                          std::chrono::system_clock::time_point now);

} // namespace aiselkwin_core::providers
