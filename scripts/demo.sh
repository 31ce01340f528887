#!/usr/bin/env bash
# Builds the example host program and runs it: a portrait, its depth, and what can be made of them, in out/.
# Takes the program's arguments: width, folder.
set -euo pipefail
cd "$(dirname "$0")/.."
scripts/setup.sh demo
cmake --preset demo >/dev/null
cmake --build build/demo --target portrait
build/demo/bin/portrait "$@"
