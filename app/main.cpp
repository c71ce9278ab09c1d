#include "app/start.h"
#include "core/platform/child.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <malloc.h>
#include <unistd.h>

int main(int argc, char** argv) {
    auto const started = std::chrono::steady_clock::now();
    // The memory of a film's pictures goes back to the system with them. Left to itself, the allocator puts them
    // among everything else after a while, and the program grows with each film.
    mallopt(M_MMAP_THRESHOLD, 1 << 20);
    aiselkwin_core::platform::open_missing_streams();
    // A login session's own folder of temporary files may be gone, and whoever asks for it expects one.
    if (std::error_code gone; std::filesystem::temp_directory_path(gone).empty()) setenv("TMPDIR", "/tmp", 1);
    auto const code = AiSelkwin::start::run(argc, argv, started);
    // Threads may still run, and they use what the end of main() would destroy.
    std::fflush(stdout);
    _Exit(static_cast<int>(code));
}
