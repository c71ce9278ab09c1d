#include "app/start.h"
#include "core/platform/child.h"

#include <cstdio>
#include <unistd.h>

int main(int argc, char** argv) {
    auto const started = std::chrono::steady_clock::now();
    aiselkwin_core::platform::open_missing_streams();
    auto const code = AiSelkwin::start::run(argc, argv, started);
    // Threads may still run, and they use what the end of main() would destroy.
    std::fflush(nullptr);
    _Exit(static_cast<int>(code));
}
