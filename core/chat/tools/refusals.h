#pragma once

// Which models turned out not to take tools. Turns with them are sent without, instead of being refused first
// each time. Nothing of it is stored: models change behind their names.

#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <utility>

namespace aiselkwin_core::chat::tools {

class ToolRefusalSet {
public:
    void remember_without_tools(std::string_view provider_id, std::string_view model);
    [[nodiscard]] bool known_without_tools(std::string_view provider_id, std::string_view model) const;

private:
    mutable std::mutex mutex_;
    std::set<std::pair<std::string, std::string>> models_;
};

} // namespace aiselkwin_core::chat::tools
