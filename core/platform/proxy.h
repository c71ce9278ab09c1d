#pragma once

// The proxy that the desktop's settings name.

#include "core/base/cancel.h"

#include <optional>
#include <string>

namespace aiselkwin_core::platform {

// The proxy for an address, as "http://host:port" or "socks5h://host:port"; empty for a direct connection,
// none when the settings cannot be read. May ask a script or another program, so it may take a while.
std::optional<std::string> system_proxy(std::string const& url, CancelToken const& token);

} // namespace aiselkwin_core::platform
