#pragma once

// The parameters of the model's tools and actions, as tables. One table tells the model what it may write, as
// a JSON Schema, and tells the program what to check in what comes back.

#include <nlohmann/json_fwd.hpp>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::chat::schema {

struct ParamSpec;

enum class Plain { Text, Integer, Number, Texts };
struct OneOf {
    std::vector<std::string_view> choices;
};
struct Objects { // a list of them
    std::vector<ParamSpec> fields;
};
using ParamKind = std::variant<Plain, OneOf, Objects>;

enum class Need { Optional, Required };

struct ParamSpec {
    std::string_view name;
    ParamKind kind;
    Need need;
    std::string description; // for the model
};

nlohmann::json parameters_schema(std::span<ParamSpec const> parameters);
nlohmann::json tool_definition(std::string_view name, std::string_view description,
                               std::span<ParamSpec const> parameters);

} // namespace aiselkwin_core::chat::schema
