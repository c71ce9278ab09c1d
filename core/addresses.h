#pragma once

// The public addresses that the program goes to by itself, in one place. The language-model providers' own
// stand in their catalogue.

#include <string_view>

namespace aiselkwin_core::addresses {

// The maker's web site. Names below .example belong to nobody, so nothing is ever sent to a stranger.
constexpr std::string_view maker_site = "https://aiselkwin.example";
// Who tells of new versions. Empty: no such service runs yet, and nobody is asked.
constexpr std::string_view update_service = "";

// The publisher of the local model server: its install script, and the sums of the latest release's files.
constexpr std::string_view local_server_installer = "https://ollama.com/install.sh";
// For whoever installs it by hand.
constexpr std::string_view local_server_page = "https://ollama.com/download";
constexpr std::string_view local_server_checksums =
    "https://github.com/ollama/ollama/releases/latest/download/sha256sum.txt";

} // namespace aiselkwin_core::addresses
