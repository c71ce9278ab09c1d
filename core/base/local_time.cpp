#include "core/base/local_time.h"

#include <array>
#include <ctime>

namespace aiselkwin_core {

std::string local_time(std::chrono::system_clock::time_point moment, char const* format) {
    // Rounded down, so that a moment before 1970 keeps its second.
    auto const seconds = std::chrono::floor<std::chrono::seconds>(moment);
    std::time_t const time = std::chrono::system_clock::to_time_t(seconds);
    std::tm parts{};
    if (!localtime_r(&time, &parts)) return {};
    std::array<char, 128> text;
    return {text.data(), std::strftime(text.data(), text.size(), format, &parts)};
}

} // namespace aiselkwin_core
