#!/usr/bin/env bash
# Without arguments: one table of where a whole request spends its time. With names of folders, as in
# "scripts/bench.sh mat stereo": their benchmarks, beside OpenCV where it has the same function.
set -euo pipefail
cd "$(dirname "$0")/.."
scripts/setup.sh bench
cmake --preset bench >/dev/null
if [ $# -eq 0 ]; then
  cmake --build build/bench --target bench_request
  exec build/bench/bin/bench_request
fi
for folder in "$@"; do
  cmake --build build/bench --target "bench_$folder"
  "build/bench/bin/bench_$folder"
done
