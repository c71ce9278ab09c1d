#include <gtest/gtest.h>

// Fontconfig keeps its tables, SDL each thread's last error, and Qt its connection to the bus, until the process
// ends.
extern "C" char const* __lsan_default_suppressions();
extern "C" char const* __lsan_default_suppressions() {
    return "leak:libfontconfig\nleak:libSDL2\nleak:libdbus-1\nleak:libQt6DBus";
}

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
