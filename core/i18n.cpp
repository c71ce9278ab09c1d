/*
 * Looks up interface texts by key and fills their placeholders. Each language has one table, built
 * from its embedded JSON on first use and kept for good, so a view returned by tr stays valid. tr
 * tries the asked language, then English, then hands back a kept copy of the key; tr_args puts the
 * arguments into what tr returns. `current` is the language for calls that name none, and is
 * atomic because other threads may read it while set_language writes it.
 */
#include "core/i18n.h"

#include "core/base/json.h"
#include "core/base/numbers.h"
#include "core/base/text.h"

#include <algorithm>
#include <atomic>
#include <core_assets_files.h>
#include <fmt/format.h>
#include <mutex>
#include <nlohmann/json.hpp>
#include <set>
#include <stdexcept>
#include <unordered_map>

namespace aiselkwin_core::i18n {

namespace {

// Together with std::equal_to<>, is_transparent lets find take a string_view without building a
// std::string.
struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
};
using Table = std::unordered_map<std::string, std::string, Hash, std::equal_to<>>;

std::atomic<Lang> current = Lang::En;

Table load_language_table(std::string_view code, std::span<std::byte const> document) {
    auto const parsed =
        json::parse(std::string_view(reinterpret_cast<char const*>(document.data()), document.size()));
    Table table;
    if (parsed && parsed->is_object())
        for (auto const& [key, value] : parsed->items())
            if (auto text = json::as_text(&value)) table.emplace(key, *std::move(text));
    // Values that are no texts were left out above, so a smaller table betrays them: three keys
    // with one number among the values give 2 against 3. The empty table is tested first because
    // `parsed` may hold nothing to dereference.
    if (table.empty() || table.size() != parsed->size())
        throw std::logic_error(fmt::format("locales/{}.json is valid JSON", code));
    return table;
}

// Built when first asked for, and never destroyed: threads may still look texts up while the program leaves.
Table const& table_of(Lang lang) {
    auto const built = [](Lang of, std::span<std::byte const> document) {
        return new Table(load_language_table(facts_of(of).code, document));
    };
    switch (lang) {
    case Lang::En: {
        // A local static is built once even when several threads arrive together; the others wait.
        // If building throws, the next call tries again.
        static auto const& english = *built(lang, core_assets::en_json());
        return english;
    }
    case Lang::Fr: {
        static auto const& french = *built(lang, core_assets::fr_json());
        return french;
    }
    case Lang::Es:
        break;
    }
    static auto const& spanish = *built(Lang::Es, core_assets::es_json());
    return spanish;
}

// A caller may have put the key together in a text that is gone before the answer is shown.
std::string_view kept(std::string_view unknown_key) {
    // A set never moves its elements, so views handed out earlier survive later insertions, and a
    // repeated key gives the string already there.
    static auto& keys = *new std::set<std::string, std::less<>>;
    static std::mutex mutex;
    std::lock_guard const lock(mutex);
    return *keys.emplace(unknown_key).first;
}

// The argument that "1" or "1:N0" names; null when it is no placeholder.
std::string_view const* argument(std::string_view placeholder, std::vector<std::string_view> const& args) {
    auto const [index, format] =
        text::split_once(placeholder, ":").value_or(std::pair(placeholder, std::string_view()));
    if (!format.empty() && format != "N0" && format != "P0") return nullptr;
    // A leading + is dropped, and a format is accepted but not applied: with two arguments,
    // "+1:N0" gives the second as it stands and "2" gives null.
    auto const number = numbers::parse<std::uint64_t>(index.substr(index.starts_with('+') ? 1 : 0));
    return number && *number < args.size() ? &args[*number] : nullptr;
}

} // namespace

Lang lang_of_code(std::string_view code) {
    code = text::trim(code);
    auto const found = std::ranges::find_if(languages, [&](Language const& language) {
        return text::equal_ignoring_ascii_case(code, language.code);
    });
    return found == languages.end() ? Lang::En : static_cast<Lang>(found - languages.begin());
}

void set_language(std::string_view code) {
    Lang const lang = lang_of_code(code);
    if (lang == current) return;
    table_of(lang); // before anybody asks for a text of the new language
    // tr falls back on English. If building either table throws, `current` still has the old
    // language.
    table_of(Lang::En);
    current = lang;
}

Lang language() {
    return current;
}

std::string_view tr(std::string_view key) {
    return tr(current, key);
}

std::string_view tr(Lang lang, std::string_view key) {
    for (Lang const each : {lang, Lang::En}) {
        auto const& table = table_of(each);
        if (auto const found = table.find(key); found != table.end()) return found->second;
    }
    return kept(key);
}

std::string_view tr_for_code(std::string_view code, std::string_view key) {
    return tr(lang_of_code(code), key);
}

std::string tr_args(std::string_view key, std::vector<std::string_view> const& args) {
    return tr_args(current, key, args);
}

std::string tr_args(Lang lang, std::string_view key, std::vector<std::string_view> const& args) {
    std::string_view rest = tr(lang, key);
    std::string result;
    result.reserve(rest.size());
    for (;;) {
        std::size_t const open = rest.find('{');
        result += rest.substr(0, open);
        if (open == std::string_view::npos) return result;
        rest.remove_prefix(open + 1);
        std::size_t const close = rest.find('}');
        auto const* const value =
            close == std::string_view::npos ? nullptr : argument(rest.substr(0, close), args);
        if (value) {
            // The value is not searched again, so an argument with "{1}" in it stays as it is.
            result += *value;
            rest.remove_prefix(close + 1);
        } else {
            // Only the brace is passed, so a placeholder right behind it still counts: "{{0}" with
            // "a" gives "{a".
            result += '{';
        }
    }
}

} // namespace aiselkwin_core::i18n
