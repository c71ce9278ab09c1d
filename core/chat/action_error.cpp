/*
 * Puts each kind of ActionError into one line of text that names what is wrong; a variant added to
 * ActionError needs its own branch here.
 */
#include "core/chat/action_error.h"

#include "core/base/result.h"
#include "core/i18n.h"

#include <fmt/format.h>

namespace aiselkwin_core::chat::parser {

std::string text_of(ActionError const& error) {
    return match(
        error, [](NoActionKey const&) { return std::string("not an action: no \"action\" key"); },
        [](NoSuchAction const& e) { return fmt::format("unknown action \"{}\"", e.name); },
        [](MissingField const& e) {
            return fmt::format("action \"{}\": missing field \"{}\"", e.action, e.field);
        },
        [](WrongKind const& e) {
            // With assemble, size_percent and "an integer" this gives: action "assemble": field
            // "size_percent" must be an integer.
            return fmt::format("action \"{}\": field \"{}\" must be {}", e.action, e.field, e.expected);
        },
        [](Invalid const& e) {
            // The reason alone goes through i18n::tr, as it may be a text key.
            return fmt::format("action \"{}\": field \"{}\": {}", e.action, e.field, i18n::tr(e.reason));
        });
}

} // namespace aiselkwin_core::chat::parser
