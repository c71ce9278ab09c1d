/*
 * Judges one line of a stream and appends at most one result, so a bad line is recorded among the
 * good ones and does not stop the caller.
 */
#include "core/net/json_line.h"

#include "core/base/text.h"

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::net::client {

namespace {

// "[json.exception...] parse error at line 1, column 5: what is wrong" with the position moved to its end.
std::string readable(std::string_view fault) {
    auto const position = text::split_once(fault, "at line ");
    auto const description = position ? text::split_once(position->second, ": ") : std::nullopt;
    if (!description) return std::string(fault);
    return fmt::format("{} at line {}", description->second, text::replace_all(description->first, ",", ""));
}

} // namespace

void parse_json_line(std::string_view line, std::vector<JsonLine>& results) {
    if (!text::is_valid_utf8(line)) {
        results.emplace_back(NotUtf8{});
        return;
    }
    auto const trimmed = text::trim(line);
    if (trimmed.empty()) return;
    if (auto value = json::parse(trimmed, json::DuplicateKeys::LastWins))
        results.emplace_back(*std::move(value));
    else
        results.emplace_back(NotJson{readable(value.error().detail)});
}

} // namespace aiselkwin_core::net::client
