#pragma once

// The public addresses that the program goes to by itself, in one place. The language-model providers' own
// stand in their catalogue.

#include <string_view>

namespace aiselkwin_core::addresses {

// The maker's web site, which is also asked for updates. No such service runs yet: names below .example
// belong to nobody, so nothing is ever sent to a stranger.
constexpr std::string_view maker_site = "https://aiselkwin.example";

} // namespace aiselkwin_core::addresses
