#pragma once

// Checks the options of one side of a command, an input's or the output's, and makes of them the arguments
// that ffmpeg gets for that side.

#include "core/ffmpeg/allow/formats.h"
#include "core/ffmpeg/allow/options.h"
#include "core/ffmpeg/gate.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::gate {

struct SideOptions {
    std::vector<std::string> arguments;
    std::optional<std::string> loop_option; // what makes an input loop without end
    bool lavfi = false;                     // the input is a generator
    bool bounded = false;                   // the input's own options end it
};

// `muxer` is the output's; an input has none.
[[nodiscard]] std::expected<SideOptions, Refusal> check_option_list(std::span<WrittenOption const> options,
                                                                    allow::options::OptionPlace side,
                                                                    std::filesystem::path const& video,
                                                                    catalog::Catalog const& catalogue,
                                                                    std::string_view muxer = "");

// One option against its row: the installed ffmpeg must read it as the row says, and the value must fit.
[[nodiscard]] std::expected<void, Refusal> check_option(WrittenOption const& option,
                                                        allow::options::OptionSpec const& row,
                                                        catalog::Catalog const& catalogue);

// Why an option may not stand on this side.
Refusal misplaced_option(std::string_view written, allow::options::OptionPlace side);

[[nodiscard]] std::expected<void, Refusal> check_muxer_carried(std::string_view muxer,
                                                               allow::formats::CounterMode counter,
                                                               catalog::Catalog const& catalogue);

} // namespace aiselkwin_core::ffmpeg::gate
