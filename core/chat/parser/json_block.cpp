#include "core/chat/parser/json_block.h"

#include "core/base/json.h"
#include "core/base/text.h"

#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::parser {

std::string fenced_json_block(Json const& value) {
    return "```json\n" + text::replace_all(json::to_text(value), "`", "\\u0060") + "\n```";
}

std::optional<Json> read_arguments(std::string_view arguments) {
    auto const written = text::trim(arguments);
    if (written.empty()) return Json::object();
    auto value = json::parse(written, json::DuplicateKeys::LastWins);
    if (!value || !value->is_object()) return std::nullopt;
    return *std::move(value);
}

} // namespace aiselkwin_core::chat::parser
