#!/usr/bin/env bash
# Installs the Debian packages that aren't there: those that the examples need with "demo", else all that building
# and testing takes. With "bench" those of the comparisons too, with "aarch64-clang" the compiler of that preset.
set -euo pipefail

packages=(g++ cmake make ninja-build glslang-tools libpng-dev)
if [ "${1:-}" != demo ]; then
  packages+=(
    ccache git googletest
    clang clang-format libclang-rt-14-dev    # formatting and fuzzing
    clang-16 lld-16 libc++-16-dev libc++abi-16-dev  # the library as Android builds it
    pkg-config                               # one way in which hosts find it
    ocl-icd-libopencl1 pocl-opencl-icd       # an OpenCL device for the tests: the processor
    g++-aarch64-linux-gnu qemu-user          # the Arm build and its tests
    libvulkan1 mesa-vulkan-drivers           # a Vulkan device on the processor
  )
fi
[ "${1:-}" != bench ] || packages+=(libbenchmark-dev libopencv-dev libopencv-contrib-dev libdnnl-dev opencv-data)
[ "${1:-}" != aarch64-clang ] || packages+=(clang-19 lld-19)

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
