#pragma once

// Which models a provider offers. The settings ask for the list, and asking is also how a connection is
// tested.

#include "core/providers/calls.h"

#include <chrono>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::providers::models {

struct ModelInfo {
    std::string name;
    std::optional<std::uint64_t> size;                             // in bytes; the local server tells it
    std::optional<std::chrono::system_clock::time_point> modified; // likewise
    bool operator==(ModelInfo const&) const = default;
};

// Sorted by name, each name once.
[[nodiscard]] std::expected<std::vector<ModelInfo>, ProviderError>
list_models(net::client::HttpClient const& client, ActiveProvider const& provider, CancelToken const& token);

// The trimmed name, unless it could lead a request to the local server astray ("../version").
[[nodiscard]] std::expected<std::string, ProviderError> check_model_name_for_path(std::string_view name);

} // namespace aiselkwin_core::providers::models

namespace aiselkwin_core::providers::probe {

struct Connected {
    std::size_t models;
    bool operator==(Connected const&) const = default;
};
struct KeyRefused {
    bool operator==(KeyRefused const&) const = default;
};
struct NoApiKey {
    bool operator==(NoApiKey const&) const = default;
};
struct Unreachable {
    bool operator==(Unreachable const&) const = default;
};
struct RateLimited {
    bool operator==(RateLimited const&) const = default;
};
struct WasCancelled {
    bool operator==(WasCancelled const&) const = default;
};
struct Failed {
    ProviderError error;
    bool operator==(Failed const&) const = default;
};
using ProbeOutcome =
    std::variant<Connected, KeyRefused, NoApiKey, Unreachable, RateLimited, WasCancelled, Failed>;
std::string text_of(ProbeOutcome const& outcome); // "connected: 12 models available"

// What a connection test found, from the listing that it made.
ProbeOutcome
outcome_from_listing(std::expected<std::vector<models::ModelInfo>, ProviderError> const& listing);

} // namespace aiselkwin_core::providers::probe
