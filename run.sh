#!/bin/sh
# run.sh [video]: builds the program if it has changed, and starts it.
root=$(cd "$(dirname "$0")" && pwd) || exit 1
"$root/cmake/packages.sh" || exit 1
(cd "$root" && cmake --preset release >/dev/null && cmake --build --preset release --target AiSelkwin) || exit 1
exec "$root/build/release/AiSelkwin" "$@"
