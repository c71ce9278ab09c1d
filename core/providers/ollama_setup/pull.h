#pragma once

// Has the local server fetch a model. The server does the download and tells how far it has come.

#include "core/providers/error.h"
#include "core/providers/ollama_setup.h"

#include <expected>
#include <string_view>

namespace aiselkwin_core::providers::ollama_setup {

// `base` is the server's address in its normal form.
[[nodiscard]] std::expected<void, ProviderError>
pull_model(std::string_view base, std::string_view model, StatusSink const& report, CancelToken const& token);

} // namespace aiselkwin_core::providers::ollama_setup
