#!/usr/bin/env bash
# Builds and runs the tests of one preset (release, asan, tsan, aarch64). Arguments after it go to ctest.
set -euo pipefail
cd "$(dirname "$0")/.."
preset=${1:-release}
shift || true

scripts/setup.sh
cmake --preset "$preset" ${CI:+-DTOV_WERROR=ON} >/dev/null
cmake --build "build/$preset"
ctest --preset "$preset" -j "$(nproc)" "$@"
