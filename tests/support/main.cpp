#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

// Fontconfig keeps its tables, SDL each thread's last error, and Qt its connection to the bus, until the process
// ends.
extern "C" char const* __lsan_default_suppressions();
extern "C" char const* __lsan_default_suppressions() {
    return "leak:libfontconfig\nleak:libSDL2\nleak:libdbus-1\nleak:libQt6DBus";
}

// Threads may outlive the tests, as they may the program: nothing that they still use is destroyed.
int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    int const code = RUN_ALL_TESTS();
#ifdef __SANITIZE_ADDRESS__
    __lsan_do_leak_check(); // ends the process when it finds any
#endif
    std::fflush(nullptr);
    std::_Exit(code);
}
