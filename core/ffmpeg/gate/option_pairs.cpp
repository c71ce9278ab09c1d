/*
 * Pairs each output option with its value; a name without an Output row takes none, so its next
 * word becomes an option of its own.
 */
#include "core/ffmpeg/allow/options.h"
#include "core/ffmpeg/gate.h"

namespace aiselkwin_core::ffmpeg::gate {

std::vector<WrittenOption> pair_output_options(std::span<std::string const> arguments) {
    std::vector<WrittenOption> options;
    for (std::size_t at = 0; at < arguments.size(); ++at) {
        auto& option = options.emplace_back(arguments[at]);
        auto const* const row = allow::options::lookup(option.name, allow::options::OptionPlace::Output);
        // Nothing follows a last option, so its value stays untouched.
        if (row != nullptr && row->takes_value() && at + 1 < arguments.size()) option.value = arguments[++at];
    }
    return options;
}

} // namespace aiselkwin_core::ffmpeg::gate
