#!/usr/bin/env bash
# Installs what is missing, builds the library and its small host program, plays a sound through a plug-in and leaves the
# result in out/demo.wav.
set -euo pipefail
cd "$(dirname "$0")"
scripts/install-packages
options=()
if [ ! -e build ]; then
  options=(-DVXDSP_GROUPS=ON) # quicker from nothing
fi
cmake -S . -B build -G Ninja "${options[@]}"
scripts/build build vxhost
mkdir -p out
build/bin/vxhost list
scripts/make-test-sound out/input.wav
build/bin/vxhost render out/input.wav out/demo.wav --plugin compressor --set "Threshold=-30" --time
echo "played out/input.wav through the compressor into out/demo.wav"
