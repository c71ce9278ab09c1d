#pragma once

// The filters that a command may use, with the parameters each accepts. A parameter that would open or write
// a file on its own is confined or refused here, so a filter is safe exactly as far as its row says.

#include <span>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::allow::filters {

enum class KeyKind {
    Expression,   // any text: ffmpeg evaluates it or shows it
    Word,         // a number or one named constant
    ConfinedFile, // a file of the loaded video's folder
    Own,          // the one value that the program itself writes
    Refused,
};

struct KeyRule {
    std::string_view name;
    KeyKind kind;
    std::string_view detail; // why it is refused, or the one value
    [[nodiscard]] bool is_offered() const { return kind != KeyKind::Own && kind != KeyKind::Refused; }
};

struct FilterRule {
    std::string_view name;
    std::vector<std::string_view> positional_keys; // what values without a key mean, in order
    std::vector<KeyRule> keys;
    bool (*custom_check)(std::string_view arguments) = nullptr; // judges the arguments instead of the keys
};

std::span<FilterRule const> all();
FilterRule const* find(std::string_view name);
std::vector<std::string_view> names();

// The sources that an input of their own may be: "-f lavfi -i color=c=black:s=1280x720".
std::span<FilterRule const> generators();

// "stereo|c0=0.5*c0+0.5*c1|c1=c1", the one form of pan that is accepted.
bool parse_pan_layout(std::string_view arguments);

} // namespace aiselkwin_core::ffmpeg::allow::filters
