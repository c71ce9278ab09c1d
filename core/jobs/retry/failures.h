#pragma once

// What ffmpeg says when it fails, and what that means to people.

#include <span>
#include <string_view>

namespace aiselkwin_core::jobs::retry {

struct KnownFailure {
    std::string_view message; // as it stands somewhere in ffmpeg's output
    std::string_view key;     // of the interface text that explains it
};
// The first that is found is the cause: later ones are what followed from it.
std::span<KnownFailure const> known_failures();

// What the system says about a file, after its path.
std::span<std::string_view const> system_messages();

} // namespace aiselkwin_core::jobs::retry
