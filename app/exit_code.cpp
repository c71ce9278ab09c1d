/*
 * Passes the text as a format argument, so braces in it are printed unchanged.
 */
#include "app/exit_code.h"

#include <fmt/format.h>

namespace AiSelkwin {

void complain(std::string const& text) {
    fmt::print(stderr, "AiSelkwin: {}\n", text);
}

} // namespace AiSelkwin
