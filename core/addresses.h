#pragma once

// The public addresses that the program goes to by itself, in one place. The language-model providers' own
// stand in their catalogue.

#include <array>
#include <string_view>

namespace aiselkwin_core::addresses {

// The maker's web site, which is also asked for updates. No such service runs yet: names below .example
// belong to nobody, so nothing is ever sent to a stranger.
constexpr std::string_view maker_site = "https://aiselkwin.example";

// The speech models, by file name, and the hosts that the files come from.
constexpr std::string_view speech_models = "https://huggingface.co/ggerganov/whisper.cpp/resolve/main/";
constexpr std::array<std::string_view, 2> speech_model_hosts = {"huggingface.co", "hf.co"};

// The local model server.
constexpr std::string_view local_server_site = "https://ollama.com";
constexpr std::string_view local_server_page = "https://ollama.com/download";
constexpr std::array<std::string_view, 3> local_server_hosts = {"ollama.com", "github.com",
                                                                "githubusercontent.com"};

} // namespace aiselkwin_core::addresses
