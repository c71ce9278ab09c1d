/*
 * Multiplies the number of physical pages by the page size, both from sysconf.
 */
#include "core/platform/memory.h"

#include <unistd.h>

namespace aiselkwin_core::platform {

std::uint64_t memory_size() {
    return static_cast<std::uint64_t>(sysconf(_SC_PHYS_PAGES)) *
           static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}

} // namespace aiselkwin_core::platform
