#!/usr/bin/env bash
# Fetches the published portrait network (Apache-2.0).
set -euo pipefail
cd "$(dirname "$0")"
archive=$(npm pack --silent @mediapipe/selfie_segmentation@0.1.1675465747)
tar xzf "$archive" --strip-components=1 package/selfie_segmentation.tflite
rm "$archive"
