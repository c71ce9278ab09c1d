/*
 * Checks that the embedded translations match the English texts, that a language code selects the
 * right language, and that numbered placeholders are filled. The chosen language is shared state:
 * set_language changes what later calls of tr return when they name no language.
 */
#include "core/i18n.h"

#include "core/base/json.h"

#include <core_assets_files.h>
#include <gmock/gmock.h>
#include <nlohmann/json.hpp>
#include <regex>
#include <set>

namespace {

using namespace aiselkwin_core;
using i18n::Lang;

OrderedJson document(std::span<std::byte const> bytes) {
    return OrderedJson::parse(std::string_view(reinterpret_cast<char const*>(bytes.data()), bytes.size()));
}

// A set, so a translation may reorder or repeat its placeholders. The format is part of the match:
// "{0:N0}" in one language and "{0}" in another count as different.
std::set<std::string> placeholders(std::string const& text) {
    static std::regex const pattern("\\{[0-9]+[^}]*\\}");
    return {std::sregex_token_iterator(text.begin(), text.end(), pattern), {}};
}

TEST(InterfaceTexts, TheThreeLanguagesSayTheSameThings) {
    auto const english = document(core_assets::en_json());
    for (auto const& translation : {document(core_assets::fr_json()), document(core_assets::es_json())}) {
        // This has to stop the test: the loop below watches only the end of the English texts and
        // would run past the end of a shorter translation.
        ASSERT_EQ(translation.size(), english.size());
        for (auto one = english.begin(), other = translation.begin(); one != english.end(); ++one, ++other) {
            ASSERT_EQ(one.key(), other.key());
            EXPECT_EQ(placeholders(*one), placeholders(*other)) << one.key();
            EXPECT_FALSE(other->get<std::string>().empty()) << one.key();
        }
    }
}

TEST(InterfaceTexts, TheLanguageFollowsItsCode) {
    auto const french = i18n::tr(Lang::Fr, "Nav.Settings");
    EXPECT_NE(french, i18n::tr(Lang::En, "Nav.Settings"));
    EXPECT_EQ(i18n::tr_for_code(" FR ", "Nav.Settings"), french);
    i18n::set_language(" FR ");
    EXPECT_EQ(i18n::tr("Nav.Settings"), french);
    for (auto const* code : {"fr-FR", "", "de", "en"}) {
        // Starting from Spanish shows that an unknown code really goes back to English and doesn't
        // just leave the language as it was. The last code leaves English set for the tests that
        // follow.
        i18n::set_language("es");
        i18n::set_language(code);
        EXPECT_EQ(i18n::language(), Lang::En) << code;
    }
}

TEST(InterfaceTexts, PlaceholdersAreFilledAndTheRestIsLeftAlone) {
    // An unknown key is its own text.
    struct {
        char const *text, *result;
    } const cases[] = {
        {"{1}-{0}-{1}", "b-a-b"},
        {"{2}", "{2}"},
        {"{}", "{}"},
        {"{x}", "{x}"},
        {"{-1}", "{-1}"},
        {"{+1}", "b"},
        {"{+}", "{+}"},
        {"{++1}", "{++1}"},
        {"{00}", "a"},
        {"{0:N0}", "a"},
        {"{0:n0}", "{0:n0}"},
        {"{0:}", "a"},
        {"{0:N0:x}", "{0:N0:x}"},
        {"{{0}}", "{a}"},
        {"x}y{", "x}y{"},
        {"{0", "{0"},
        {"{ 0}", "{ 0}"},
        {"{99999999999999999999}", "{99999999999999999999}"},
    };
    // Two arguments are given, so "{2}" has nothing to take and stays. In "{{0}}" only the inner
    // pair is a placeholder, which gives "{a}", and an index too long for an integer is left as
    // text.
    for (auto const& c : cases)
        EXPECT_EQ(i18n::tr_args(c.text, {"a", "b"}), c.result);
    EXPECT_EQ(i18n::tr_args("Update.Available", {"2.1"}), "AI Selkwin 2.1 is available");
}

} // namespace
