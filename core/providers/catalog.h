#pragma once

// The language-model providers that the program can talk to: how each is reached, whether it needs a key, and
// which wire format it speaks. Everything that talks to a provider starts from a row of this table.

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace aiselkwin_core::providers {

enum class AddressKind : std::uint8_t { Fixed, LocalServer, Custom };
enum class KeyNeed : std::uint8_t { NotNeeded, Required, Optional };
enum class WireKind : std::uint8_t { OpenAiCompatible, Anthropic, Gemini, Ollama };
enum class AuthKind : std::uint8_t { None, Bearer, BearerIfSet, AnthropicKey, GoogleKey };

struct ProviderEntry {
    std::optional<unsigned> legacy_index; // the number under which the older desktop edition stored it
    std::string_view id;                  // the key in the settings and in the credential store
    std::string_view name;
    std::string_view base_address;                 // without a trailing "/"
    std::optional<std::string_view> key_page;      // where its keys are made; none for keyless servers
    std::optional<std::string_view> default_model; // none where the user must choose
    AddressKind address;
    KeyNeed key;
    WireKind wire;
    AuthKind auth;
};

} // namespace aiselkwin_core::providers

namespace aiselkwin_core::providers::catalog {

std::span<ProviderEntry const> entries(); // in the order in which pages list them

// The row with exactly that id; null for any other text.
ProviderEntry const* entry_by_id(std::string_view id);

} // namespace aiselkwin_core::providers::catalog
