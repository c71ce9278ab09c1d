/*
 * Keeps pairs of provider id and model in a set, with a mutex around each access so that threads
 * can share it; remembering a pair twice changes nothing.
 */
#include "core/chat/tools/refusals.h"

namespace aiselkwin_core::chat::tools {

void ToolRefusalSet::remember_without_tools(std::string_view provider_id, std::string_view model) {
    std::lock_guard const lock(mutex_);
    models_.emplace(provider_id, model);
}

bool ToolRefusalSet::known_without_tools(std::string_view provider_id, std::string_view model) const {
    std::lock_guard const lock(mutex_);
    return models_.contains({std::string(provider_id), std::string(model)});
}

} // namespace aiselkwin_core::chat::tools
