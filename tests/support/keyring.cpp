#include "tests/support/keyring.h"

#include <cstdlib>
#include <stdexcept>
#include <string>

namespace aiselkwin_tests {

namespace {

void run(std::string const& command) {
    if (std::system((command + " >/dev/null 2>&1").c_str()) != 0) throw std::runtime_error(command);
}

void signal_daemon(char const* signal) {
    run(std::string("kill -") + signal +
        " $(gdbus call --session -d org.freedesktop.DBus -o /org/freedesktop/DBus -m "
        "org.freedesktop.DBus.GetConnectionUnixProcessID org.freedesktop.secrets | "
        "sed 's/.*uint32 //; s/,.*//')");
}

} // namespace

LockedKeyring::LockedKeyring() {
    run("gdbus call --session -d org.freedesktop.secrets -o /org/freedesktop/secrets -m "
        "org.freedesktop.Secret.Service.Lock \"['/org/freedesktop/secrets/collection/login']\"");
}

LockedKeyring::~LockedKeyring() {
    // Only a new service takes the password without a dialog.
    run("printf pw | gnome-keyring-daemon --replace --unlock --components=secrets");
}

SilentKeyring::SilentKeyring() {
    signal_daemon("STOP");
}

SilentKeyring::~SilentKeyring() {
    signal_daemon("CONT");
}

} // namespace aiselkwin_tests
