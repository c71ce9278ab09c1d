#pragma once

// Asking a provider for an answer. Each call blocks until the answer is complete and ends within milliseconds
// when its token asks, with WasCancelled. Pieces of text reach the caller, on its own thread, as they arrive.
//
//   auto const provider = TRY(active_provider(*entry, settings.ollama_base_url, key));
//   auto const reply =
//       send_streaming(client, provider, {.model = "gpt-4o", .messages = messages}, token, show);

#include "core/base/cancel.h"
#include "core/base/secret_text.h"
#include "core/net/client.h"
#include "core/providers/catalog.h"
#include "core/providers/error.h"
#include "core/providers/message.h"

#include <atomic>
#include <chrono>
#include <expected>
#include <functional>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::providers {

struct ActiveProvider {
    std::string base_url; // from catalog::base_url_for()
    std::optional<SecretText> api_key;
    ProviderEntry const* entry;
};

// `local_server` is the settings' address of the local model server. A refused one is a Network error.
[[nodiscard]] std::expected<ActiveProvider, ProviderError>
active_provider(ProviderEntry const& entry, std::string_view local_server, std::optional<SecretText> key);

struct ProviderRequest {
    std::string model;
    std::vector<ChatMessage> messages; // the system prompt first
};

using TextSink = std::function<void(std::string_view)>;

struct StreamReply {
    std::string text; // may be empty: some models only think
    bool cut_at_length = false;
};

// Sends the conversation without tools.
[[nodiscard]] std::expected<StreamReply, ProviderError>
send_streaming(net::client::HttpClient const& client, ActiveProvider const& provider,
               ProviderRequest const& request, CancelToken const& token, TextSink const& on_text);

// Borrowed for one call.
struct ToolOffer {
    std::vector<nlohmann::json> const& tools; // objects with "name", "description" and "parameters"
    std::vector<ToolStep> const& steps;       // the turn's earlier answers and what they got, oldest first
};

struct ProviderAnswer {
    std::string text;
    std::vector<ToolCall> tool_calls;
    bool cut_at_length = false;
    std::shared_ptr<nlohmann::json const> received; // belongs into the ToolStep made of this answer
};

// One request of a turn that offers tools. Each piece of text is appended to `round_text`. `turn_text` is
// what the turn has already shown: where it does not end a line, `on_text` first gets a blank line. A model
// that cannot use tools fails with `model_without_tools`. The local server's own interface knows no tools.
[[nodiscard]] std::expected<ProviderAnswer, ProviderError>
call_provider_with_tools(net::client::HttpClient const& client, ActiveProvider const& provider,
                         ProviderRequest const& request, ToolOffer const& offer, CancelToken const& token,
                         std::string& round_text, std::string_view turn_text, TextSink const& on_text);

// A moment that one thread notes and another reads.
class SharedInstant {
public:
    using Clock = std::chrono::steady_clock;
    void set_now() { ticks_ = Clock::now().time_since_epoch().count(); }
    [[nodiscard]] Clock::time_point get() const { return Clock::time_point(Clock::duration(ticks_)); }

private:
    std::atomic<Clock::rep> ticks_ = Clock::now().time_since_epoch().count();
};

// For work that can only use a whole answer. It has no time limit of its own beyond a request's ten minutes:
// whoever waits watches the two moments (they may be one object) to tell a silent provider from a busy one.
[[nodiscard]] std::expected<StreamReply, ProviderError>
complete(net::client::HttpClient const& client, ActiveProvider const& provider,
         ProviderRequest const& request, CancelToken const& token, SharedInstant& last_text,
         SharedInstant& last_thinking, std::atomic<bool>& has_thought);

} // namespace aiselkwin_core::providers
