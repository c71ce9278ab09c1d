#pragma once

// The public addresses that the program goes to by itself, in one place. The language-model providers' own
// stand in their catalogue.

#include <string_view>

namespace aiselkwin_core::addresses {

// The maker's web site, which is also asked for updates. No such service runs yet: names below .example
// belong to nobody, so nothing is ever sent to a stranger.
constexpr std::string_view maker_site = "https://aiselkwin.example";

// The publisher of the local model server: its install script, and the sums of the latest release's files.
constexpr std::string_view local_server_installer = "https://ollama.com/install.sh";
constexpr std::string_view local_server_page =
    "https://ollama.com/download"; // for whoever installs it by hand
constexpr std::string_view local_server_checksums =
    "https://github.com/ollama/ollama/releases/latest/download/sha256sum.txt";

} // namespace aiselkwin_core::addresses
