#pragma once

// Brings the private session's keyring into the states that desktops know. Each change ends with the test.

namespace aiselkwin_tests {

struct LockedKeyring {
    LockedKeyring();
    ~LockedKeyring();
};

struct SilentKeyring { // there, but it does not answer
    SilentKeyring();
    ~SilentKeyring();
};

} // namespace aiselkwin_tests
