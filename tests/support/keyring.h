#pragma once

// Brings the private session's keyring into the states that desktops know. Each change ends with the test.

#include <string>

namespace aiselkwin_tests {

struct LockedKeyring {
    LockedKeyring();
    ~LockedKeyring();
};

struct SilentKeyring { // there, but it does not answer
    SilentKeyring();
    ~SilentKeyring();
};

// Locked, with a person in front of it: plays the dialog in which the desktop asks for the password.
struct KeyringDialog {
    KeyringDialog();
    ~KeyringDialog();
    void lock();
    void forget_keyring(); // as on a desktop that never had one
    void answer_next(std::string const& password);
    void dismiss_next();
    bool was_shown(); // since the last answer was prepared

private:
    void* library_;
};

} // namespace aiselkwin_tests
