#pragma once

// How ffmpeg itself reads a command: its own account of the options, and filter graphs taken apart with
// libavutil's own functions. What the gate understood is compared with this. Header only, since the fuzzer
// uses it without the rest of the tests' support.

#include "core/process.h"

#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

extern "C" {
#include <libavutil/avstring.h>
#include <libavutil/mem.h>
#include <libavutil/opt.h>
}

namespace aiselkwin_tests {

struct FilterReading {
    std::string name;
    std::vector<std::pair<std::optional<std::string>, std::string>> parameters;
    bool operator==(FilterReading const&) const = default;
};

struct GraphReading {
    std::vector<FilterReading> filters; // up to where ffmpeg gives up
    bool complete = false;
};

inline std::string take_text(char* text) {
    std::string copy = text == nullptr ? "" : text;
    av_free(text);
    return copy;
}

inline GraphReading read_graph_as_ffmpeg(std::string const& text) {
    GraphReading reading;
    char const* at = text.c_str();
    auto const skip_blanks = [&] { at += std::strspn(at, " \n\t\r"); };
    auto const skip_labels = [&] {
        while (*at == '[') {
            ++at;
            if (take_text(av_get_token(&at, "]")).empty() || *at != ']') return false;
            ++at;
            skip_blanks();
        }
        return true;
    };
    while (true) {
        skip_blanks();
        if (!skip_labels()) return reading;
        FilterReading filter{take_text(av_get_token(&at, "=,;[")), {}};
        std::string arguments;
        if (*at == '=') arguments = take_text(av_get_token(&++at, "[],;"));
        for (char const* rest = arguments.c_str(); *rest != '\0';) {
            char* key = nullptr;
            char* value = nullptr;
            if (av_opt_get_key_value(&rest, "=", ":", AV_OPT_FLAG_IMPLICIT_KEY, &key, &value) < 0)
                return reading;
            if (*rest != '\0') ++rest;
            auto const named = key == nullptr ? std::nullopt : std::optional(take_text(key));
            filter.parameters.emplace_back(named, take_text(value));
        }
        reading.filters.push_back(std::move(filter));
        skip_blanks();
        if (!skip_labels()) return reading;
        skip_blanks();
        reading.complete = *at == '\0';
        if (*at != ',' && *at != ';') return reading;
        ++at;
    }
}

// One argument of a command line as ffmpeg took it: an option with its value, or the name of an output.
struct OptionReading {
    std::string written;
    std::string value; // "1" for a switch, "" for an output
    bool operator==(OptionReading const&) const = default;
};

// What the installed ffmpeg says of a command when it is told to be talkative.
inline std::string talk_of_ffmpeg(std::vector<std::string> const& arguments) {
    namespace process = aiselkwin_core::process;
    process::Command command{.program = "ffmpeg", .arguments = {"-loglevel", "debug", "-nostdin"}};
    command.arguments.insert(command.arguments.end(), arguments.begin(), arguments.end());
    command.environment["AV_LOG_FORCE_NOCOLOR"] = "1";
    command.output = process::Stream::Null;
    command.error = process::Stream::Pipe;
    auto child = process::spawn_child(command);
    if (!child) return "";
    std::string log;
    std::byte buffer[65536];
    while (true) {
        auto const size = aiselkwin_core::platform::read_some(child->error, buffer);
        if (!size || *size == 0) break;
        log.append(reinterpret_cast<char const*>(buffer), *size);
    }
    child->wait();
    return log;
}

// The command should name a missing input, so that nothing happens after the reading.
inline std::vector<OptionReading> read_options_as_ffmpeg(std::vector<std::string> const& arguments) {
    auto const log = talk_of_ffmpeg(arguments);
    std::vector<OptionReading> readings;
    constexpr std::string_view start = "Reading option '", name_end = "' ...", matched = " matched as ",
                               value_start = " with argument ";
    for (std::size_t at = log.find(start); at != std::string::npos; at = log.find(start, at + 1)) {
        auto const name = at + start.size();
        auto const end = log.find(name_end, name);
        auto const match = log.find(matched, end); // other messages may come between them
        if (match == std::string::npos) continue;
        OptionReading reading{log.substr(name, end - name), ""};
        auto const line = std::string_view(log).substr(match, log.find('\n', match) - match);
        if (auto const value = line.find(value_start); value != std::string_view::npos) {
            auto text = line.substr(value + value_start.size());
            if (text.starts_with('\'')) text = text.substr(1, text.size() - 3); // 'x'.
            reading.value = text;
        }
        readings.push_back(std::move(reading));
    }
    return readings;
}

// Each parameter that a filter of the command was given, as "scale.w".
inline std::vector<std::string> filter_keys_as_ffmpeg(std::vector<std::string> const& arguments) {
    auto const log = talk_of_ffmpeg(arguments);
    std::vector<std::string> keys;
    constexpr std::string_view filter = "[Parsed_", setting = "] Setting '";
    for (std::size_t at = log.find(filter); at != std::string::npos; at = log.find(filter, at + 1)) {
        auto const line = std::string_view(log).substr(at, log.find('\n', at) - at);
        auto const key = line.find(setting);
        if (key == std::string_view::npos) continue;
        auto const instance = line.substr(filter.size(), line.find(" @ ") - filter.size()); // "scale_0"
        auto const name = instance.substr(0, instance.rfind('_'));
        auto const rest = line.substr(key + setting.size());
        keys.push_back(std::string(name) + "." + std::string(rest.substr(0, rest.find('\''))));
    }
    return keys;
}

} // namespace aiselkwin_tests
