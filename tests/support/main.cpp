#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <string_view>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

// Fontconfig keeps its tables, SDL each thread's last error, and Qt its connection to the bus, until the process
// ends.
extern "C" char const* __lsan_default_suppressions();
extern "C" char const* __lsan_default_suppressions() {
    return "leak:libfontconfig\nleak:libSDL2\nleak:libdbus-1\nleak:libQt6DBus";
}

// Tests change settings, delete keys and replace the keyring's daemon.
static bool has_private_home() {
    char const* const home = std::getenv("HOME");
    char const* const given = std::getenv("AISELKWIN_TEST_HOME");
    return home && given && std::string_view(home) == given;
}

// Threads may outlive the tests, as they may the program: nothing that they still use is destroyed.
int main(int argc, char** argv) {
    if (!has_private_home()) {
        std::fprintf(stderr,
                     "These tests would change your own settings and keys. In a home of their own:\n"
                     "tests/support/session.sh %s\n",
                     argv[0]);
        return 1;
    }
    testing::InitGoogleTest(&argc, argv);
    int const code = RUN_ALL_TESTS();
#ifdef __SANITIZE_ADDRESS__
    __lsan_do_leak_check(); // ends the process when it finds any
#endif
    std::fflush(nullptr);
    std::_Exit(code);
}
