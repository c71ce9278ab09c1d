/*
 * Guesses from a model's name whether it can look at pictures. The name is trimmed and put in
 * lower case, then compared with the lists below, which therefore have to be in lower case too.
 * Signs of vision are tried first, signs of a text model second, and whatever fits neither is
 * Unknown. active_model_supports_vision turns that third answer into a yes or no by provider.
 */
#include "core/providers/vision.h"

#include "core/base/text.h"
#include "core/providers/catalog.h"

#include <algorithm>
#include <span>
#include <string>

namespace aiselkwin_core::providers::catalog {

namespace {

using Markers = std::span<std::string_view const>;

constexpr std::string_view openai_markers[] = {"gpt-4o",       "gpt-4.1", "gpt-4-turbo",
                                               "gpt-4-vision", "gpt-5",   "chatgpt-4o"};
// Too short to be looked for anywhere in a name: "demo1" contains "o1".
constexpr std::string_view openai_beginnings[] = {"o1", "o3", "o4"};
constexpr std::string_view local_markers[] = {
    "llava",     "llama3.2-vision", "llama-3.2-vision", "llama4",      "llama-4",   "bakllava",
    "moondream", "minicpm-v",       "qwen2-vl",         "qwen2.5-vl",  "qwen2.5vl", "qwen3-vl",
    "gemma3",    "gemma-3",         "mistral-small3",   "ministral-3", "-vision",   "vision-"};
constexpr std::string_view grok_markers[] = {"vision", "grok-4"};
constexpr std::string_view anthropic_markers[] = {"claude-3",      "claude-4",    "claude-5",
                                                  "claude-sonnet", "claude-opus", "claude-haiku"};
constexpr std::string_view gemini_markers[] = {"gemini-1.5", "gemini-2", "gemini-3", "gemini-exp"};
constexpr std::string_view mistral_markers[] = {
    "pixtral",        "mistral-small-latest", "mistral-small-3.",   "mistral-small-2506",
    "mistral-medium", "mistral-large-latest", "mistral-large-2512", "magistral-medium-latest",
    "ministral-14b"};
// "gpt-4-0" covers dated names such as "gpt-4-0613" without touching "gpt-4-turbo" or "gpt-4o".
constexpr std::string_view text_only_beginnings[] = {"gpt-3.5", "gpt-4-0", "gpt-4-32k", "claude-2",
                                                     "claude-instant"};

bool contains_any(std::string_view name, Markers markers) {
    return std::ranges::any_of(markers, [&](std::string_view marker) { return name.contains(marker); });
}

bool begins_with_any(std::string_view name, Markers beginnings) {
    return std::ranges::any_of(beginnings, [&](std::string_view start) { return name.starts_with(start); });
}

bool openai_model_has_vision(std::string_view name) {
    return contains_any(name, openai_markers) || begins_with_any(name, openai_beginnings);
}

} // namespace

VisionSupport model_supports_vision(std::string_view provider_id, std::string_view model) {
    auto const name = text::to_lower(text::trim(model));
    if (name.empty()) return VisionSupport::Unknown;
    // Drops the maker in front: "openai/gpt-4o" becomes "gpt-4o". A name without a slash stays
    // whole.
    auto const last_part = std::string_view(name).substr(name.rfind('/') + 1); // npos + 1 is 0

    // A provider named here is measured by its own list and the whole name. With any other id all
    // lists are tried, on the last part only, so that the beginnings of OpenAI names are found
    // behind a maker's prefix.
    bool sees = false;
    if (provider_id == "grok")
        sees = contains_any(name, grok_markers);
    else if (provider_id == "anthropic")
        sees = contains_any(name, anthropic_markers);
    else if (provider_id == "openai")
        sees = openai_model_has_vision(name);
    else if (provider_id == "gemini")
        sees = contains_any(name, gemini_markers);
    else if (provider_id == "ollama")
        sees = contains_any(name, local_markers);
    else // a provider of many makers' models
        sees = openai_model_has_vision(last_part) || contains_any(last_part, grok_markers) ||
               contains_any(last_part, anthropic_markers) || contains_any(last_part, gemini_markers) ||
               contains_any(last_part, mistral_markers) || contains_any(last_part, local_markers);
    if (sees) return VisionSupport::Yes;
    // "gpt-4" has to match exactly, because as a beginning it would also take in names like
    // "gpt-4.5", which should remain Unknown. This test does not look at the provider.
    bool const reads_only = last_part == "gpt-4" || begins_with_any(last_part, text_only_beginnings);
    return reads_only ? VisionSupport::No : VisionSupport::Unknown;
}

bool active_model_supports_vision(std::string_view provider_id, std::string_view model) {
    auto const support = model_supports_vision(provider_id, model);
    // A clear answer outweighs the provider: "gpt-3.5-turbo" at "openai" gives false, while a name
    // there that fits no list gives true. With "grok", "ollama" and other ids, an unknown model
    // counts as unable to see.
    if (support != VisionSupport::Unknown) return support == VisionSupport::Yes;
    return provider_id == "openai" || provider_id == "anthropic" || provider_id == "gemini";
}

} // namespace aiselkwin_core::providers::catalog
