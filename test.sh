#!/bin/sh
# test.sh: builds everything with sanitizers and runs every test.
cd "$(dirname "$0")" || exit 1
cmake/packages.sh test || exit 1
cmake --preset test >/dev/null && cmake --build --preset test && ctest --preset test
