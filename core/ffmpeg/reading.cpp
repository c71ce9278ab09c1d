#include "core/ffmpeg/reading.h"

#include "core/base/extensions.h"
#include "core/base/numbers.h"
#include "core/base/text.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <ranges>
#include <utility>

namespace aiselkwin_core::ffmpeg::reading {

namespace {

using Options = std::vector<gate::WrittenOption>;

// By the last occurrence that can be read. A negative time cuts nothing.
std::optional<Duration> time_of(Options const& options, std::string_view name) {
    for (auto const& option : options | std::views::reverse)
        if (option.name == name && option.value)
            if (auto const time = read_time(*option.value)) return time->negative ? Duration() : time->size;
    return std::nullopt;
}

bool takes_digits(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, text::is_ascii_digit);
}

} // namespace

std::optional<Time> read_time(std::string_view text) {
    constexpr std::array<std::pair<std::string_view, double>, 3> units{
        {{"ms", 1e-3}, {"us", 1e-6}, {"s", 1}}};
    text = text::trim(text);
    bool const negative = text.starts_with('-');
    if (negative) text.remove_prefix(1);
    double unit = 1;
    auto const written = std::ranges::find_if(units, [&](auto const& u) { return text.ends_with(u.first); });
    if (written != units.end()) {
        text.remove_suffix(written->first.size());
        unit = written->second;
    }
    auto const parts = text::split(text, ':');
    if (parts.size() > 3) return std::nullopt;
    double total = 0;
    for (auto const part : parts) {
        auto const number = numbers::parse<double>(part);
        if (!number || !std::isfinite(*number) || std::signbit(*number)) return std::nullopt;
        total = total * 60 + *number;
    }
    auto const size = Duration::of_seconds(total * unit);
    return size ? std::optional(Time{*size, negative}) : std::nullopt;
}

Duration Stretch::within(Duration video) const {
    auto const rest = video - start;
    return length ? std::min(*length, rest) : rest;
}

std::optional<Duration> Stretch::end() const {
    return length ? std::optional(start + *length) : std::nullopt;
}

Stretch stretch(gate::PreparedCommand const& command) {
    auto const before = gate::pair_output_options(command.input_options);
    auto const options = gate::pair_output_options(command.output_options);
    auto const skipped = time_of(options, "-ss").value_or(Duration());
    Stretch result{.start = time_of(before, "-ss").value_or(Duration()) + skipped,
                   .length = time_of(options, "-t")};
    if (!result
             .length) // ffmpeg looks at "-to" only without "-t", and counts it from where the input was opened
        if (auto const to = time_of(options, "-to")) result.length = *to - skipped;
    return result;
}

std::optional<Duration> output_length(gate::PreparedCommand const& command, std::optional<Duration> video) {
    auto const read = stretch(command);
    auto const length = video ? read.within(*video) : read.length;
    if (media::extensions::kind_of_extension(command.output) != media::MediaKind::Image) return length;
    for (auto const& option : gate::pair_output_options(command.output_options))
        if (option.value && (option.name.starts_with("-frames") || option.name == "-vframes"))
            if (auto const pictures = numbers::parse<std::uint32_t>(*option.value)) // at 25 a second
                return std::min(length.value_or(Duration::longest()), milliseconds(*pictures * 40ULL));
    return length;
}

bool is_video_codec_option(std::string_view option) {
    return option == "-c" || option == "-codec" || option == "-vcodec" || option.starts_with("-c:v") ||
           option.starts_with("-codec:v");
}

std::optional<std::string_view> video_encoder(std::span<std::string const> output_options) {
    for (auto const& option : gate::pair_output_options(output_options) | std::views::reverse)
        if (option.value && is_video_codec_option(option.name)) return option.value;
    return std::nullopt;
}

bool copies_video(std::span<std::string const> output_options) {
    return video_encoder(output_options) == "copy";
}

bool Map::takes_video() const {
    if (label || removes) return false;
    return type == "v" || type == "V" || (type.empty() && !index && input == 0);
}

std::optional<Map> read_map(std::string_view value) {
    Map map;
    if (value.size() > 2 && value.starts_with('[') && value.ends_with(']')) {
        map.label = value.substr(1, value.size() - 2);
        return map;
    }
    map.removes = value.starts_with('-');
    if (map.removes) value.remove_prefix(1);
    map.optional = value.ends_with('?');
    if (map.optional) value.remove_suffix(1);

    auto parts = text::split(value, ':');
    if (takes_digits(parts.front())) {
        auto const input = numbers::parse<std::uint32_t>(parts.front());
        if (!input) return std::nullopt;
        map.input = *input;
        parts.erase(parts.begin());
    }
    if (!parts.empty() && !takes_digits(parts.front())) {
        map.type = parts.front();
        if (map.type.size() != 1 || !std::string_view("vVasdt").contains(map.type)) return std::nullopt;
        parts.erase(parts.begin());
    }
    if (!parts.empty()) {
        map.index = numbers::parse<std::uint32_t>(parts.front());
        if (!map.index || parts.size() > 1) return std::nullopt;
    }
    return map;
}

bool keeps_video(std::span<std::string const> output_options) {
    auto const options = gate::pair_output_options(output_options);
    auto const is_map = [](auto const& option) { return option.name == "-map" && option.value; };
    if (std::ranges::find(options, "-vn", &gate::WrittenOption::name) != options.end()) return false;
    return std::ranges::none_of(options, is_map) || std::ranges::any_of(options, [&](auto const& option) {
               auto const map = is_map(option) ? read_map(*option.value) : std::nullopt;
               return map && map->takes_video();
           });
}

} // namespace aiselkwin_core::ffmpeg::reading
