#!/usr/bin/env bash
# Builds and runs the benchmarks: all, or the folders named, as in "scripts/bench.sh mat stereo".
set -euo pipefail
cd "$(dirname "$0")/.."
scripts/setup.sh bench
cmake --preset bench >/dev/null
cmake --build build/bench
if [ $# -eq 0 ]; then
  set -- $(cd build/bench/bin && ls bench_* | sed 's/^bench_//')
fi
for folder in "$@"; do
  "build/bench/bin/bench_$folder"
done
