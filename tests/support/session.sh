#!/bin/sh
# session.sh <command...>: runs a command with a private home, desktop bus and unlocked keyring, so that no test
# reads or changes what belongs to the person who runs it. Nor do tests that run at the same time meet in one folder for
# temporary files, and whatever they leave there goes with the home.
home=$(mktemp -d) || exit 1
export AISELKWIN_TEST_HOME="$home"   # without it no test program runs
export HOME="$home" XDG_DATA_HOME="$home/data" XDG_CONFIG_HOME="$home/config" XDG_CACHE_HOME="$home/cache" XDG_RUNTIME_DIR="$home/run"
export TMPDIR="$home/tmp"
mkdir -m 700 "$XDG_RUNTIME_DIR" "$XDG_DATA_HOME" "$TMPDIR"
unset DISPLAY WAYLAND_DISPLAY DBUS_SESSION_BUS_ADDRESS
# The daemon goes to the background before it is on the bus. Who asks too early has the bus start a second one.
dbus-run-session -- sh -c '
  printf "pw" | gnome-keyring-daemon --unlock --components=secrets >/dev/null 2>&1 || exit 1
  gdbus wait --session --timeout 60 org.freedesktop.secrets || exit 1
  "$@"' sh "$@"
code=$?
rm -rf "$home"
exit $code
