/*
 * Holds the fixed table of providers and gives access to it, whole as a span or by id as a pointer
 * to one row. The table is constexpr at namespace scope, so spans, row pointers and the string
 * views inside stay valid for the whole run. Other code relies on that: an ActiveProvider keeps a
 * row's address.
 */
#include "core/providers/catalog.h"

#include <algorithm>

namespace aiselkwin_core::providers::catalog {

namespace {

using enum AddressKind;
using enum WireKind;
using enum AuthKind;
// These three fill the key column and go together with the last column: rows that need no key have
// AuthKind::None, rows that require one have a scheme that sends it. Rows are filled by position,
// so a new field in ProviderEntry shifts the values of every row unless it is added at the end.
constexpr auto needs_none = KeyNeed::NotNeeded;
constexpr auto needs_key = KeyNeed::Required;
// Pairs with BearerIfSet, for a server that may or may not ask for a key.
constexpr auto takes_key = KeyNeed::Optional;

// clang-format off
constexpr ProviderEntry table[] = {
    {0, "openai", "OpenAI", "https://api.openai.com/v1", "https://platform.openai.com/api-keys", "gpt-4o",
     Fixed, needs_key, OpenAiCompatible, Bearer},
    {1, "anthropic", "Anthropic", "https://api.anthropic.com/v1", "https://console.anthropic.com/settings/keys",
     "claude-sonnet-4-5", Fixed, needs_key, WireKind::Anthropic, AnthropicKey},
    {2, "gemini", "Gemini", "https://generativelanguage.googleapis.com/v1beta", "https://aistudio.google.com/app/apikey",
     "gemini-2.5-flash", Fixed, needs_key, WireKind::Gemini, GoogleKey},
    {3, "grok", "Grok", "https://api.x.ai/v1", "https://console.x.ai/", "grok-3",
     Fixed, needs_key, OpenAiCompatible, Bearer},
    {4, "ollama", "Ollama", "http://localhost:11434", {}, "llama3.1",
     LocalServer, needs_none, WireKind::Ollama, AuthKind::None},
    {{}, "ollama_cloud", "Ollama Cloud", "https://ollama.com/v1", "https://ollama.com/settings/keys", {},
     Fixed, needs_key, OpenAiCompatible, Bearer},
    {{}, "openrouter", "OpenRouter", "https://openrouter.ai/api/v1", "https://openrouter.ai/settings/keys", {},
     Fixed, needs_key, OpenAiCompatible, Bearer},
    {{}, "huggingface", "Hugging Face", "https://router.huggingface.co/v1", "https://huggingface.co/settings/tokens", {},
     Fixed, needs_key, OpenAiCompatible, Bearer},
    {{}, "mistral", "Mistral", "https://api.mistral.ai/v1", "https://console.mistral.ai/api-keys", "mistral-small-latest",
     Fixed, needs_key, OpenAiCompatible, Bearer},
    {{}, "deepseek", "DeepSeek", "https://api.deepseek.com", "https://platform.deepseek.com/api_keys", "deepseek-chat",
     Fixed, needs_key, OpenAiCompatible, Bearer},
    {{}, "groq", "Groq", "https://api.groq.com/openai/v1", "https://console.groq.com/keys", {},
     Fixed, needs_key, OpenAiCompatible, Bearer},
    {{}, "together", "Together AI", "https://api.together.xyz/v1",
     "https://api.together.xyz/settings/projects/~current/api-keys", {}, Fixed, needs_key, OpenAiCompatible, Bearer},
    {{}, "fireworks", "Fireworks AI", "https://api.fireworks.ai/inference/v1",
     "https://app.fireworks.ai/settings/users/api-keys", {}, Fixed, needs_key, OpenAiCompatible, Bearer},
    {{}, "cerebras", "Cerebras", "https://api.cerebras.ai/v1", "https://cloud.cerebras.ai/", {},
     Fixed, needs_key, OpenAiCompatible, Bearer},
    {{}, "lmstudio", "LM Studio", "http://localhost:1234/v1", {}, {},
     Custom, needs_none, OpenAiCompatible, AuthKind::None},
    {{}, "openai_compatible", "OpenAI-compatible (custom)", "http://localhost:8000/v1", {}, {},
     Custom, takes_key, OpenAiCompatible, BearerIfSet},
};
// clang-format on

} // namespace

// Refers to the table itself without copying, so the order of the rows is the order callers see.
std::span<ProviderEntry const> entries() {
    return table;
}

ProviderEntry const* entry_by_id(std::string_view id) {
    // Compares the id column exactly, case included: "grok" finds its row, while "Grok", which is
    // that row's name, finds none. Ids must be unique, as the first match wins.
    auto const* const entry = std::ranges::find(table, id, &ProviderEntry::id);
    return entry == std::end(table) ? nullptr : entry;
}

} // namespace aiselkwin_core::providers::catalog
