#pragma once

// Copies or moves files into a folder, and says in one line how that went. It blocks. One that fails does not
// keep the others back, and nothing is ever replaced.

#include "app/session/wish.h"
#include "core/base/cancel.h"

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace AiSelkwin::ui::files {

struct Transfer {
    enum class Kind : std::uint8_t { Paste, Move, Drop } kind = Kind::Paste;
    std::vector<std::filesystem::path> entries;
    std::filesystem::path folder;
};

struct Transferred {
    std::string message;                     // empty: there was nothing to do
    std::vector<std::filesystem::path> left; // still to be transferred
    std::vector<session::wish::FileMoved> moved;
};

// Throws Cancelled between two pieces of a file. What was whole by then stays, and so does every source.
Transferred carry_out(Transfer const& transfer, aiselkwin_core::CancelToken const& cancel);

} // namespace AiSelkwin::ui::files
