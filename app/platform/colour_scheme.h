#pragma once

// Whether the desktop prefers dark windows. Its settings portal knows, and tells of each change.

#include "core/base/wake.h"

#include <memory>

namespace AiSelkwin::platform {

class ColourScheme {
public:
    explicit ColourScheme(aiselkwin_core::Wake wake); // asks at once, and wakes with each answer
    ~ColourScheme();
    [[nodiscard]] bool prefers_dark() const; // false until the desktop says otherwise

private:
    struct Portal;
    std::unique_ptr<Portal> portal_;
};

} // namespace AiSelkwin::platform
