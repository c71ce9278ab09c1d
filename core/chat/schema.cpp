/*
 * Turns parameter tables into the JSON Schema that describes a tool to the model.
 * parameters_schema makes an object out of a list of fields and asks property for the schema of
 * each. For a field that is a list of objects, property calls parameters_schema again on the inner
 * fields, so nested tables come out as nested schemas.
 */
#include "core/chat/schema.h"

#include "core/base/json.h"
#include "core/base/result.h"

#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::schema {

namespace {

Json property(ParamKind const& kind) {
    return match(
        kind,
        [](Plain plain) -> Json {
            switch (plain) {
            case Plain::Text:
                return {{"type", "string"}};
            case Plain::Integer:
                return {{"type", "integer"}};
            case Plain::Number:
                return {{"type", "number"}};
            case Plain::Texts:
                // Leaves the switch for the array form below, so every path ends in a return.
                break;
            }
            return {{"type", "array"}, {"items", {{"type", "string"}}}};
        },
        [](OneOf const& one) -> Json {
            return {{"type", "string"}, {"enum", one.choices}};
        },
        [](Objects const& objects) -> Json {
            return {{"type", "array"}, {"items", parameters_schema(objects.fields)}};
        });
}

} // namespace

Json parameters_schema(std::span<ParamSpec const> parameters) {
    Json properties = Json::object();
    Json required = Json::array();
    for (ParamSpec const& parameter : parameters) {
        // The reference points into properties and is used only until the next field is inserted.
        Json& described = properties[std::string(parameter.name)] = property(parameter.kind);
        described["description"] = parameter.description;
        // Names keep the table's order; with no required field the array is still sent, empty.
        if (parameter.need == Need::Required) required.push_back(parameter.name);
    }
    return {{"type", "object"}, {"properties", std::move(properties)}, {"required", std::move(required)}};
}

Json tool_definition(std::string_view name, std::string_view description,
                     std::span<ParamSpec const> parameters) {
    return {{"name", name}, {"description", description}, {"parameters", parameters_schema(parameters)}};
}

} // namespace aiselkwin_core::chat::schema
