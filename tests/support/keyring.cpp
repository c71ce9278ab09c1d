/*
 * Puts the session's keyring service into a wanted state from a constructor and back into an
 * unlocked one from the destructor. Most steps are shell commands: gdbus calls the service or
 * looks up its process, and a new gnome-keyring-daemon replaces the old one when it must be
 * unlocked or must use another dialog. The dialogs are played by the mock prompter of libgcr,
 * whose functions are looked up by name at each use.
 */
#include "tests/support/keyring.h"

#include <cstdlib>
#include <dlfcn.h>
#include <stdexcept>
#include <string>

namespace aiselkwin_tests {

namespace {

void run(std::string const& command) {
    if (std::system((command + " >/dev/null 2>&1").c_str()) != 0) throw std::runtime_error(command);
}

// The bus itself is asked, not the service, so this works on a stopped daemon too. A reply like
// "(uint32 1234,)" is cut to "1234,)" by the first sed expression and to "1234" by the second.
void signal_daemon(char const* signal) {
    run(std::string("kill -") + signal +
        " $(gdbus call --session -d org.freedesktop.DBus -o /org/freedesktop/DBus -m "
        "org.freedesktop.DBus.GetConnectionUnixProcessID org.freedesktop.secrets | "
        "sed 's/.*uint32 //; s/,.*//')");
}

void call_service(std::string const& method_and_arguments) {
    run("gdbus call --session -d org.freedesktop.secrets -o /org/freedesktop/secrets -m "
        "org.freedesktop.Secret.Service." +
        method_and_arguments);
}

void lock_keyring() {
    call_service("Lock \"['/org/freedesktop/secrets/collection/login']\"");
}

// Only a new service takes the password without a dialog. It is on the bus a moment after its command ends.
void start_unlocked(std::string const& environment = "") {
    run("printf pw | " + environment + " gnome-keyring-daemon --replace --unlock --components=secrets");
    run("gdbus wait --session --timeout 60 org.freedesktop.secrets");
}

// The library behind the keyring's own dialogs can play them; its headers come with no package of ours.
template <class Function> Function* function_in(void* library, char const* name) {
    auto* const found = library ? dlsym(library, name) : nullptr;
    if (!found) throw std::runtime_error(name);
    return reinterpret_cast<Function*>(found);
}

} // namespace

LockedKeyring::LockedKeyring() {
    lock_keyring();
}

LockedKeyring::~LockedKeyring() {
    start_unlocked();
}

SilentKeyring::SilentKeyring() {
    // A stopped process keeps its name on the bus, so callers wait for a reply instead of hearing
    // that there is no such service.
    signal_daemon("STOP");
}

SilentKeyring::~SilentKeyring() {
    signal_daemon("CONT");
}

// The prompter starts first, because the new daemon needs its bus name in the environment. Locking
// comes last, since the daemon starts unlocked. If the library did not load, the first lookup
// throws.
KeyringDialog::KeyringDialog() : library_(dlopen("libgcr-base-3.so.1", RTLD_NOW)) {
    std::string const name = function_in<char const*()>(library_, "gcr_mock_prompter_start")();
    start_unlocked("GNOME_KEYRING_TEST_PROMPTER=" + name);
    lock();
}

KeyringDialog::~KeyringDialog() {
    function_in<void()>(library_, "gcr_mock_prompter_stop")();
    // forget_keyring() may have removed the default alias.
    call_service("SetAlias default /org/freedesktop/secrets/collection/login");
    start_unlocked();
}

void KeyringDialog::lock() {
    lock_keyring();
}

void KeyringDialog::forget_keyring() {
    // The path "/" stands for no collection, so the alias "default" then leads nowhere.
    call_service("SetAlias default /");
}

void KeyringDialog::answer_next(std::string const& password) {
    // The null ends the variable list of dialog properties to compare, so none is checked.
    function_in<void(char const*, char const*, ...)>(library_, "gcr_mock_prompter_expect_password_ok")(
        password.c_str(), nullptr);
}

void KeyringDialog::dismiss_next() {
    function_in<void()>(library_, "gcr_mock_prompter_expect_password_cancel")();
}

bool KeyringDialog::was_shown() {
    return function_in<int()>(library_, "gcr_mock_prompter_is_expecting")() == 0;
}

} // namespace aiselkwin_tests
