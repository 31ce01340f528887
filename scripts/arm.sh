#!/usr/bin/env bash
# How many instructions each kind of request executes on 64-bit Arm, built by clang: a table by file, in millions.
# With a part of a file's name, as in "scripts/arm.sh stereo/sgm": by its functions. Counted under emulation, so a
# busy machine changes nothing; what isn't the library's own code, libc and libm for example, is left out.
set -euo pipefail
cd "$(dirname "$0")/.."
scripts/setup.sh aarch64-clang
cmake --preset aarch64-clang >/dev/null
build=build/aarch64-clang
cmake --build $build --target count_request
cc -O2 -shared -fPIC bench/count/count.c -o $build/lib/libcount.so

# To the program, this folder lies above the system's: a machine with one processor.
cpus=$build/one_processor/sys/devices/system/cpu
mkdir -p $cpus
echo 0 | tee $cpus/online $cpus/possible >/dev/null
qemu-aarch64 -L $build/one_processor -plugin \
  $build/lib/libcount.so,map=$build/bin/count_request.map,out=$build/counts $build/bin/count_request 2000 1 >/dev/null

echo "| millions of instructions | all | depth | refocus | faces | bodies | mask | 2 exposures | 3 exposures |"
echo "|---|---:|---:|---:|---:|---:|---:|---:|---:|"
awk -F'\t' -v part="${1:-}" '
  function row(order, title, key,   i) {
    printf "%.0f\t| %s | %.0f |", order, title, sum[key] / 1e6
    for (i = 1; i <= 7; ++i) printf (count[key, i] < 5e5 ? " |" : " %.0f |"), count[key, i] / 1e6
    print ""
  }
  function add(key, request, instructions) {
    count[key, request] += instructions
    sum[key] += instructions
  }
  {
    file = $3
    gsub(/^src\/|CMakeFiles\/[^\/]*\/|\.cpp$/, "", file)
    if (!index(file, part)) next
    add(part ? $4 : file, $1, $2)
    add("", $1, $2)
  }
  END {
    row(sum[""], "**all**", "")
    for (key in sum) {
      if (key == "" || key == "rest") continue
      if (sum[key] >= sum[""] / 100) row(sum[key], key, key)
      else for (i = 1; i <= 7; ++i) add("rest", i, count[key, i])
    }
    row(0, "what takes less than one percent", "rest")
  }' $build/counts | sort -s -rn | cut -f2-
