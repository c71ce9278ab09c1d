#pragma once

// Reads JSON that holds API keys. A general parser leaves copies of every text behind in freed memory; this
// one keeps texts only where they are wiped.

#include "core/base/secret_text.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace aiselkwin_core::secret_json {

// The members of the object that the whole text must be, in byte order of their names; one that is no text
// has no value. Empty for anything else.
std::map<std::string, std::optional<SecretText>> members(std::string_view json);

} // namespace aiselkwin_core::secret_json
