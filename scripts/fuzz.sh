#!/usr/bin/env bash
# Builds the fuzzers and runs them side by side, for a minute or the seconds given; with 0 it only builds them.
# What they learn stays in build/fuzz/corpus; an input that breaks something is left in build/fuzz/found.
set -euo pipefail
cd "$(dirname "$0")/.."
seconds=${1:-60}

scripts/setup.sh
cmake --preset fuzz >/dev/null
cmake --build --preset fuzz
[ "$seconds" != 0 ] || exit 0
cd build/fuzz
mkdir -p found log

export UBSAN_OPTIONS=print_stacktrace=1
declare -A running
for program in bin/fuzz_*; do
  name=${program#bin/fuzz_}
  mkdir -p "corpus/$name" "../../fuzz/corpus/$name"
  "$program" -max_total_time="$seconds" -max_len=4400 -len_control=0 -timeout=20 -artifact_prefix="found/$name-" \
    "corpus/$name" "../../fuzz/corpus/$name" >"log/$name" 2>&1 &
  running[$name]=$!
done

failed=0
for name in "${!running[@]}"; do
  if wait "${running[$name]}"; then
    echo "$name: $(tail -n 1 "log/$name")"
  else
    failed=1
    grep -vE '^#[0-9]+\s' "log/$name" | tail -n 60
    echo "$name failed. Again: build/fuzz/bin/fuzz_$name build/fuzz/found/$name-..."
  fi
done
exit $failed
