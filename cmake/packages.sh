#!/bin/sh
# packages.sh [test]: installs the Debian packages of packages.txt that are missing, those marked "test" only if asked.
cd "$(dirname "$0")/.." || exit 1
if [ "$1" = test ]; then marked='s/^test //'; else marked='/^test /d'; fi
missing=
for package in $(sed -e '/^#/d' -e "$marked" packages.txt); do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing="$missing $package"
done
[ -z "$missing" ] && exit 0
echo "Installing:$missing"
[ "$(id -u)" = 0 ] && as_root= || as_root=sudo
$as_root apt-get update -q &&
    $as_root env DEBIAN_FRONTEND=noninteractive apt-get install -q -y --no-install-recommends $missing && exit 0
echo "These packages could not be installed. Install them as root, then start this again:
apt-get install --no-install-recommends$missing" >&2
exit 1
