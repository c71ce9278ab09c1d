#pragma once

// JSON as the program's records and peers need it: reading is strict about what the library lets pass (a
// byte-order mark, duplicate keys, endless nesting) and gives a result instead of throwing; writing keeps the
// order of keys and never fails on broken text.

#include <cstdint>
#include <expected>
#include <functional>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace aiselkwin_core {

using Json = nlohmann::json;                // keys sorted
using OrderedJson = nlohmann::ordered_json; // keys in the order they were added: for stored records

namespace json {

struct ParseError {
    std::string detail;
};

enum class DuplicateKeys { Refused, LastWins };
constexpr int deepest_nesting = 128;

[[nodiscard]] std::expected<Json, ParseError> parse(std::string_view text,
                                                    DuplicateKeys duplicates = DuplicateKeys::Refused);

// For records that are strict about their own keys only. Asked about a key that its object already holds: the
// keys that lead to it, from the outermost object's to the repeated one.
using AllowsRepeat = std::function<bool(std::span<std::string const> keys)>;
[[nodiscard]] std::expected<Json, ParseError> parse(std::string_view text, AllowsRepeat const& allows);

// Compact, or with so many spaces for each level. Invalid UTF-8 becomes replacement characters.
std::string to_text(Json const& value, int indent = -1);
std::string to_text(OrderedJson const& value, int indent = -1);

// Reading without exceptions. Each takes what member() found, also nothing.
Json const* member(Json const& object, std::string_view key);
Json const* member(Json const* object, std::string_view key);
std::optional<std::string> as_text(Json const* value);
std::optional<double> as_number(Json const* value);
std::optional<std::int64_t> as_integer(Json const* value); // 30.0 is no integer
std::optional<std::uint64_t> as_unsigned(Json const* value);
std::optional<bool> as_boolean(Json const* value);

} // namespace json
} // namespace aiselkwin_core
