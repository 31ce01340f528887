#!/usr/bin/env bash
# Builds the example host program and runs it: a picture, its depth, and three pictures focused afterwards, in
# out/. Takes the program's arguments: width, folder.
set -euo pipefail
cd "$(dirname "$0")/.."
scripts/setup.sh
cmake --preset release >/dev/null
cmake --build build/release --target refocus
build/release/bin/refocus "$@"
