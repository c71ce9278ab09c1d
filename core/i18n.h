#pragma once

// The texts that people see, by key, in three languages that are built into the program. No look-up fails: a
// key missing in one language gives its English text, an unknown key gives itself.

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::i18n {

enum class Lang : std::uint8_t { En, Fr, Es };

// The languages of the interface, in the order of `Lang` and of every choice between them.
struct Language {
    std::string_view code;     // as the settings name it
    std::string_view name_key; // of its interface text
};
inline constexpr std::array<Language, 3> languages{
    {{"en", "Language.English"}, {"fr", "Language.French"}, {"es", "Language.Spanish"}}};

// In any letter case; a code that is none of these means English.
Lang lang_of_code(std::string_view code);

// The language of the whole interface. Any thread may ask; the window sets it.
void set_language(std::string_view code);
Lang language();
constexpr Language const& facts_of(Lang lang) {
    return languages.at(static_cast<std::size_t>(lang));
}

// These stay valid for the rest of the run.
std::string_view tr(std::string_view key); // in the interface's language
std::string_view tr(Lang lang, std::string_view key);
std::string_view tr_for_code(std::string_view code, std::string_view key);

// The text in the interface's language with {0}, {1}... replaced. What is no placeholder stays as it stands.
std::string tr_args(std::string_view key, std::vector<std::string_view> const& args);
std::string tr_args(Lang lang, std::string_view key, std::vector<std::string_view> const& args);

} // namespace aiselkwin_core::i18n
