/*
 * Parsing runs through the library's callback, which sees each event as it is read and can so
 * refuse nesting and repeated keys before the tree is complete. Refusals thrown there and the
 * library's own exceptions are both caught in parse() and come out as a ParseError. The readers
 * are made to be chained: member() takes and returns null, and the as_ functions turn null or a
 * wrong type into nullopt, so as_text(member(member(root, "a"), "b")) needs no check in between.
 */
#include "core/base/json.h"

#include <nlohmann/json.hpp>
#include <set>
#include <vector>

namespace aiselkwin_core::json {

namespace {

template <class Tree> std::string write(Tree const& value, int indent) {
    // Without the replace handler, dump() throws on invalid UTF-8. The false leaves valid
    // characters beyond ASCII as they are instead of escaping them.
    return value.dump(indent, ' ', false, Tree::error_handler_t::replace);
}

} // namespace

std::expected<Json, ParseError> parse(std::string_view text, AllowsRepeat const& allows_repeat) {
    if (text.starts_with("\xEF\xBB\xBF"))
        return std::unexpected(ParseError{"the text begins with a byte-order mark"});
    // Both stacks grow and shrink together, one entry for each open object; arrays add none. In
    // {"a":{"b":1,"b":2}} the second "b" finds keys holding "a", "b".
    std::vector<std::set<std::string>> seen; // for each open object
    std::vector<std::string> keys;           // the latest of each
    auto const check = [&](int depth, Json::parse_event_t event, Json& value) {
        if (depth > deepest_nesting) throw ParseError{"nested too deeply"};
        if (event == Json::parse_event_t::object_start) {
            seen.emplace_back();
            keys.emplace_back();
        }
        if (event == Json::parse_event_t::object_end) {
            seen.pop_back();
            keys.pop_back();
        }
        if (event == Json::parse_event_t::key) {
            // The key is stored before the test, since allows_repeat must see the path that ends
            // in the repeated key. It is asked only when the insertion fails.
            keys.back() = value.get_ref<std::string const&>();
            if (!seen.back().insert(keys.back()).second && !allows_repeat(keys))
                throw ParseError{"the key \"" + keys.back() + "\" stands twice"};
        }
        // False would make the library drop the element from the result.
        return true;
    };
    try {
        return Json::parse(text, check);
    } catch (ParseError const& error) {
        return std::unexpected(error);
    } catch (nlohmann::json::exception const& error) {
        // What was read last may be a message or a key, and the detail goes into the log.
        std::string_view const fault = error.what();
        // Without that marker find() gives npos, and the whole message is kept.
        return std::unexpected(ParseError{std::string(fault.substr(0, fault.find("; last read: ")))});
    }
}

std::expected<Json, ParseError> parse(std::string_view text, DuplicateKeys duplicates) {
    return parse(text, [duplicates](auto) { return duplicates == DuplicateKeys::LastWins; });
}

std::string to_text(Json const& value, int indent) {
    return write(value, indent);
}

std::string to_text(OrderedJson const& value, int indent) {
    return write(value, indent);
}

// The result points into the given tree and lasts no longer than it does. A member whose value is
// JSON null is found and gives a pointer; only a missing key or a value that is no object gives
// nullptr.
Json const* member(Json const& object, std::string_view key) {
    if (!object.is_object()) return nullptr;
    auto const found = object.find(key);
    return found == object.end() ? nullptr : &*found;
}

Json const* member(Json const* object, std::string_view key) {
    return object ? member(*object, key) : nullptr;
}

std::optional<std::string> as_text(Json const* value) {
    if (!value || !value->is_string()) return std::nullopt;
    return value->get<std::string>();
}

std::optional<double> as_number(Json const* value) {
    if (!value || !value->is_number()) return std::nullopt;
    return value->get<double>();
}

std::optional<std::int64_t> as_integer(Json const* value) {
    if (!value || !value->is_number_integer()) return std::nullopt;
    // The library keeps integers above the signed range as unsigned, and reading
    // 9223372036854775808 as signed would turn it negative.
    if (value->is_number_unsigned() && value->get<std::uint64_t>() > INT64_MAX) return std::nullopt;
    return value->get<std::int64_t>();
}

std::optional<std::uint64_t> as_unsigned(Json const* value) {
    if (!value || !value->is_number_integer()) return std::nullopt;
    // A stored -1 would otherwise come out as 18446744073709551615. Signed storage alone is no
    // reason to refuse, as it can hold positive values too.
    if (!value->is_number_unsigned() && value->get<std::int64_t>() < 0) return std::nullopt;
    return value->get<std::uint64_t>();
}

std::optional<bool> as_boolean(Json const* value) {
    if (!value || !value->is_boolean()) return std::nullopt;
    return value->get<bool>();
}

} // namespace aiselkwin_core::json
