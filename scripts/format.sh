#!/usr/bin/env bash
# Formats every source file; with --check only says which ones differ.
set -euo pipefail
cd "$(dirname "$0")/.."
mode=-i
[ "${1:-}" != --check ] || mode='--dry-run --Werror'
# shellcheck disable=SC2086
git ls-files -co --exclude-standard '*.h' '*.cpp' '*.c' | xargs -r clang-format-14 $mode
