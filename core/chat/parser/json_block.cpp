/*
 * Writes a JSON value as a fenced block; the escape still reads back as a backtick.
 */
#include "core/chat/parser/json_block.h"

#include "core/base/json.h"
#include "core/base/text.h"

#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::parser {

std::string fenced_json_block(Json const& value) {
    return "```json\n" + text::replace_all(json::to_text(value), "`", "\\u0060") + "\n```";
}

} // namespace aiselkwin_core::chat::parser
