#include "core/base/duration.h"

#include <cmath>

namespace aiselkwin_core {

std::optional<Duration> Duration::of_seconds(double seconds) {
    if (!(seconds >= 0) || seconds >= 18446744073709551616.0) return std::nullopt;
    double const whole = std::floor(seconds);
    return Duration(static_cast<std::uint64_t>(whole),
                    static_cast<std::uint32_t>(std::round((seconds - whole) * 1e9)));
}

std::chrono::steady_clock::duration Duration::chrono() const {
    using Chrono = std::chrono::steady_clock::duration;
    // A quarter of the range: a deadline "now plus this" must not overflow either.
    auto const limit = static_cast<std::uint64_t>(Chrono::max().count() / 4);
    return Chrono(static_cast<Chrono::rep>(std::min(nanoseconds(), limit)));
}

} // namespace aiselkwin_core
