#include <gtest/gtest.h>

// Fontconfig keeps its tables, SDL each thread's last error, and Qt its connection to the bus, until the process
// ends.
extern "C" char const* __lsan_default_suppressions();
extern "C" char const* __lsan_default_suppressions() {
    return "leak:libfontconfig\nleak:libSDL2\nleak:libdbus-1\nleak:libQt6DBus";
}

#if defined(__SANITIZE_THREAD__)
// The desktop's libraries are not built for the thread sanitizer: it sees none of their locks.
extern "C" char const* __tsan_default_suppressions() {
    return "race:libglib-2.0\nrace:libgobject-2.0\nrace:libgio-2.0\nrace:libdbus-1\ndeadlock:libdbus-1\n"
           "race:libQt6Core\nrace:libQt6Gui\n";
}
#endif

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
