#!/bin/sh
# packages.sh [test]: installs the Debian packages of packages.txt that are missing, those marked "test" only if asked.
cd "$(dirname "$0")/.." || exit 1
if [ "$1" = test ]; then marked='s/^test //'; else marked='/^test /d'; fi
missing=
for package in $(sed -e '/^#/d' -e "$marked" packages.txt); do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing="$missing $package"
done
[ -z "$missing" ] && exit 0
[ "$(id -u)" = 0 ] && as_root= || as_root=sudo
if [ -z "$as_root" ] || command -v sudo >/dev/null; then
    echo "Installing:$missing"
    $as_root apt-get update -q &&
        $as_root env DEBIAN_FRONTEND=noninteractive apt-get install -q -y --no-install-recommends $missing && exit 0
fi
echo "Some packages are missing. Run this as root, then start again:
apt-get update && apt-get install --no-install-recommends$missing" >&2
exit 1
