#!/bin/sh
# format.sh: names each source file, and its lines, that `clang-format -i FILE` would change.
cd "$(dirname "$0")/.." || exit 1
find app bench cmake core fuzz tests '(' -name '*.cpp' -o -name '*.h' ')' -print0 |
    xargs -0 -n 50 -P 4 clang-format --dry-run --Werror
