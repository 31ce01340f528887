#!/usr/bin/env bash
# Builds and runs the tests of one preset (release, debug, asan, tsan, aarch64, aarch64-clang, clang). Arguments
# after it go to ctest; with a label (-L quick) only the library and the tests that have it are built.
set -euo pipefail
cd "$(dirname "$0")/.."
preset=${1:-release}
shift || true

scripts/setup.sh "$preset"
cmake --preset "$preset" ${CI:+-DTOV_WERROR=ON -DTOV_TEST_HEADERS=ON} >/dev/null
targets=()
[[ ${1:-} == -L ]] && targets=(--target "tests_$2" tovalin_zorvane_image)
cmake --build "build/$preset" "${targets[@]}"
ctest --preset "$preset" -j "$(nproc)" "$@"
