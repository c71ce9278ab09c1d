#pragma once

// Downloads the publisher's install script, proves that it is the published one, and runs it. What fails the
// proof is never written to disk.

#include "core/providers/ollama_setup.h"

#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace aiselkwin_core::providers::ollama_setup {

// Throws Cancelled when the token or the plan's phase asks before the script has started. After that it goes
// on to its end, also when the program ends.
[[nodiscard]] std::expected<void, OllamaJobError> install(InstallPlan const& plan, StatusSink const& report,
                                                          CancelToken const& token);

// The SHA-256 of a file in a list as sha256sum writes it; none when the list is broken or contradicts itself.
std::optional<std::string> find_sum_in_list(std::string_view list, std::string_view file_name);

// Whether the script failed because sudo would not let it go on.
bool needs_administrator(std::string_view output);

} // namespace aiselkwin_core::providers::ollama_setup
