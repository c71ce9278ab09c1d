/*
 * Reads one JSON object into a map from member name to text, collecting the strings in SecretText.
 * A single Reader eats the input from the front, its methods calling each other as the nesting
 * demands. Values that are not strings are checked, stepped over and entered as none. Any error
 * gives an empty map, just as an empty object does.
 */
#include "core/secret_json.h"

#include "core/base/json.h"
#include "core/base/numbers.h"
#include "core/base/text.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::secret_json {

namespace {

using Members = std::map<std::string, std::optional<SecretText>>;

// Holds only a view, so the text must outlive it. A failed method leaves `rest_` where it stopped;
// nothing backs up, and the failure passes up to whole_object.
class Reader {
public:
    explicit Reader(std::string_view text) : rest_(text) {}

    std::optional<Members> whole_object() {
        Members members;
        skip_space();
        bool const good = object([&](SecretText const& name) {
            skip_space();
            bool const is_text = rest_.starts_with('"');
            auto text = is_text ? string() : std::nullopt;
            // A broken string also leaves `text` empty, so success is kept apart from it.
            bool const read = is_text ? text.has_value() : value(1);
            // Of members with the same name the last one wins, even when it is no string.
            members.insert_or_assign(std::string(name.view()), std::move(text));
            return read;
        });
        skip_space();
        return good && rest_.empty() ? std::optional(std::move(members)) : std::nullopt;
    }

private:
    void skip_space() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size())); }
    bool take(std::string_view what) {
        bool const found = rest_.starts_with(what);
        if (found) rest_.remove_prefix(what.size());
        return found;
    }

    bool value(int depth) {
        skip_space();
        // Bounds the recursion, so deeply nested input cannot exhaust the stack.
        if (depth > json::deepest_nesting) return false;
        if (rest_.starts_with('"')) return string().has_value();
        if (rest_.starts_with('{')) return object([&](SecretText const&) { return value(depth + 1); });
        if (rest_.starts_with('[')) return list('[', ']', [&] { return value(depth + 1); });
        // The token is empty where a value is missing, as after the comma in "[1,]", and accept
        // refuses that.
        auto const token = rest_.substr(0, rest_.find_first_of(" \t\r\n,]}"));
        rest_.remove_prefix(token.size());
        return Json::accept(token); // a number, true, false or null
    }

    template <class Member> bool object(Member const& member) {
        return list('{', '}', [&] {
            skip_space();
            auto const name = string();
            skip_space();
            return name && take(":") && member(*name);
        });
    }

    template <class Element> bool list(char open, char close, Element const& element) {
        if (!take({&open, 1})) return false;
        skip_space();
        // An empty list may close only here; after a comma another element must follow.
        if (take({&close, 1})) return true;
        do {
            if (!element()) return false;
            skip_space();
        } while (take(","));
        return take({&close, 1});
    }

    std::optional<SecretText> string() {
        if (!take("\"")) return std::nullopt;
        SecretText text;
        for (;;) {
            // The cast matters: where char is signed, bytes of multi-byte characters are negative
            // and would pass for control characters. A raw control character or the end of the
            // text stops the run, matches neither case below and fails.
            auto const plain = std::ranges::find_if(
                rest_, [](char c) { return c == '"' || c == '\\' || static_cast<unsigned char>(c) < 0x20; });
            auto const length = static_cast<std::size_t>(plain - rest_.begin());
            text.append(rest_.substr(0, length));
            rest_.remove_prefix(length);
            if (take("\"")) return text;
            if (!take("\\") || !escape(text)) return std::nullopt;
        }
    }

    bool escape(SecretText& text) {
        if (rest_.empty()) return false;
        char const kind = rest_.front();
        rest_.remove_prefix(1);
        constexpr std::string_view kinds = "\"\\/bfnrt";
        constexpr std::string_view meanings = "\"\\/\b\f\n\r\t";
        // The two strings go by the same index: 'n' is at 5, and so is the line feed.
        if (auto const at = kinds.find(kind); at != std::string_view::npos) {
            text.append(meanings.substr(at, 1));
            return true;
        }
        auto unit = kind == 'u' ? utf16_unit() : std::nullopt;
        // The second half of a surrogate pair may not come first.
        if (!unit || (*unit >= 0xDC00 && *unit < 0xE000)) return false;
        if (*unit >= 0xD800 && *unit < 0xDC00) {
            auto const second = take("\\u") ? utf16_unit() : std::nullopt;
            if (!second || *second < 0xDC00 || *second >= 0xE000) return false;
            unit = 0x10000 + ((*unit - 0xD800) << 10) + (*second - 0xDC00);
        }
        std::string character;
        text::append_character(character, *unit);
        text.append(character);
        return true;
    }

    std::optional<char32_t> utf16_unit() {
        auto const digits = rest_.substr(0, 4);
        auto const unit = numbers::parse<std::uint16_t>(digits, 16);
        if (digits.size() < 4 || !unit) return std::nullopt;
        rest_.remove_prefix(4);
        return *unit;
    }

    std::string_view rest_;
};

} // namespace

std::map<std::string, std::optional<SecretText>> members(std::string_view json) {
    // Checked up front because string() copies plain bytes without looking at their encoding.
    if (!text::is_valid_utf8(json)) return {};
    return Reader(json).whole_object().value_or(Members());
}

} // namespace aiselkwin_core::secret_json
