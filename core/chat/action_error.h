#pragma once

// Why the fields of an action are refused, in words that the model can act on.

#include <string>
#include <string_view>
#include <variant>

namespace aiselkwin_core::chat::parser {

struct NoActionKey {};
struct NoSuchAction {
    std::string name;
};
struct MissingField {
    std::string_view action;
    std::string_view field;
};
struct WrongKind {
    std::string_view action;
    std::string_view field;
    std::string_view expected; // "an integer"
};
struct Invalid {
    std::string_view action;
    std::string_view field;
    std::string_view reason; // plain words, or the key of an interface text
};
using ActionError = std::variant<NoActionKey, NoSuchAction, MissingField, WrongKind, Invalid>;
std::string text_of(ActionError const& error);

} // namespace aiselkwin_core::chat::parser
