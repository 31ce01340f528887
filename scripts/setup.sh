#!/usr/bin/env bash
# Installs the Debian packages that the build needs and doesn't find. Pass "bench" for the comparisons too.
set -euo pipefail

packages=(
  g++ cmake ninja-build ccache git
  googletest libpng-dev
  clang clang-format libclang-rt-14-dev    # formatting and fuzzing
  g++-aarch64-linux-gnu qemu-user          # the Arm build and its tests
)
[ "${1:-}" != bench ] || packages+=(libbenchmark-dev libopencv-dev libopencv-contrib-dev libdnnl-dev opencv-data)

missing=()
for p in "${packages[@]}"; do
  dpkg-query -W -f='${Status}' "$p" 2>/dev/null | grep -q 'ok installed' || missing+=("$p")
done
[ ${#missing[@]} -gt 0 ] || exit 0

as_root=()
[ "$(id -u)" = 0 ] || as_root=(sudo)
echo "Installing: ${missing[*]}"
"${as_root[@]}" apt-get update -qq
DEBIAN_FRONTEND=noninteractive "${as_root[@]}" apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
