#include "core/providers/catalog.h"

#include <algorithm>

namespace aiselkwin_core::providers::catalog {

namespace {

using enum AddressKind;
using enum WireKind;
using enum AuthKind;
constexpr auto needs_none = KeyNeed::not_needed;
constexpr auto needs_key = KeyNeed::required;
constexpr auto takes_key = KeyNeed::optional;

// clang-format off
constexpr ProviderEntry table[] = {
    {0, "openai", "OpenAI", "https://api.openai.com/v1", "https://platform.openai.com/api-keys", "gpt-4o",
     fixed, needs_key, open_ai_compatible, bearer},
    {1, "anthropic", "Anthropic", "https://api.anthropic.com/v1", "https://console.anthropic.com/settings/keys",
     "claude-sonnet-4-5", fixed, needs_key, WireKind::anthropic, anthropic_key},
    {2, "gemini", "Gemini", "https://generativelanguage.googleapis.com/v1beta", "https://aistudio.google.com/app/apikey",
     "gemini-2.5-flash", fixed, needs_key, WireKind::gemini, google_key},
    {3, "grok", "Grok", "https://api.x.ai/v1", "https://console.x.ai/", "grok-3",
     fixed, needs_key, open_ai_compatible, bearer},
    {4, "ollama", "Ollama", "http://localhost:11434", {}, "llama3.1",
     local_server, needs_none, WireKind::ollama, AuthKind::none},
    {{}, "ollama_cloud", "Ollama Cloud", "https://ollama.com/v1", "https://ollama.com/settings/keys", {},
     fixed, needs_key, open_ai_compatible, bearer},
    {{}, "openrouter", "OpenRouter", "https://openrouter.ai/api/v1", "https://openrouter.ai/settings/keys", {},
     fixed, needs_key, open_ai_compatible, bearer},
    {{}, "huggingface", "Hugging Face", "https://router.huggingface.co/v1", "https://huggingface.co/settings/tokens", {},
     fixed, needs_key, open_ai_compatible, bearer},
    {{}, "mistral", "Mistral", "https://api.mistral.ai/v1", "https://console.mistral.ai/api-keys", "mistral-small-latest",
     fixed, needs_key, open_ai_compatible, bearer},
    {{}, "deepseek", "DeepSeek", "https://api.deepseek.com", "https://platform.deepseek.com/api_keys", "deepseek-chat",
     fixed, needs_key, open_ai_compatible, bearer},
    {{}, "groq", "Groq", "https://api.groq.com/openai/v1", "https://console.groq.com/keys", {},
     fixed, needs_key, open_ai_compatible, bearer},
    {{}, "together", "Together AI", "https://api.together.xyz/v1",
     "https://api.together.xyz/settings/projects/~current/api-keys", {}, fixed, needs_key, open_ai_compatible, bearer},
    {{}, "fireworks", "Fireworks AI", "https://api.fireworks.ai/inference/v1",
     "https://app.fireworks.ai/settings/users/api-keys", {}, fixed, needs_key, open_ai_compatible, bearer},
    {{}, "cerebras", "Cerebras", "https://api.cerebras.ai/v1", "https://cloud.cerebras.ai/", {},
     fixed, needs_key, open_ai_compatible, bearer},
    {{}, "lmstudio", "LM Studio", "http://localhost:1234/v1", {}, {},
     custom, needs_none, open_ai_compatible, AuthKind::none},
    {{}, "openai_compatible", "OpenAI-compatible (custom)", "http://localhost:8000/v1", {}, {},
     custom, takes_key, open_ai_compatible, bearer_if_set},
};
// clang-format on

} // namespace

std::span<ProviderEntry const> entries() {
    return table;
}

ProviderEntry const* entry_by_id(std::string_view id) {
    auto const* const entry = std::ranges::find(table, id, &ProviderEntry::id);
    return entry == std::end(table) ? nullptr : entry;
}

} // namespace aiselkwin_core::providers::catalog
