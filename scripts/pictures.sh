#!/usr/bin/env bash
# Compares whole requests with what they gave before. With "accept" as the first argument, what they give now is what
# is expected from then on. Other arguments go to the test program: --gtest_filter='Hdr*'.
set -euo pipefail
cd "$(dirname "$0")/.."
if [[ ${1:-} == accept ]]; then
  export TOV_ACCEPT=1
  shift
fi
cmake --preset release >/dev/null
cmake --build build/release --target test_pictures
build/release/bin/test_pictures --gtest_brief=1 "$@"
git --no-pager diff --stat tests/pictures/expected
