#!/usr/bin/env bash
# Installs what is missing, builds everything and runs the tests.
#   ./test.sh                      all tests
#   ./test.sh --sanitize address   the same under the address and undefined-behaviour sanitizers (or: thread)
# Further arguments go to ctest, e.g. ./test.sh -R filters
set -euo pipefail
cd "$(dirname "$0")"
build=build
options=()
if [ "${1:-}" = "--sanitize" ]; then
  case "${2:-}" in
    address|thread) build=build-$2; options=("-DVXDSP_SANITIZE=$2"); shift 2 ;;
    *) echo "test.sh: --sanitize takes address or thread" >&2; exit 2 ;;
  esac
fi
scripts/install-packages
cmake -S . -B "$build" -G Ninja "${options[@]}"
scripts/build "$build" all
if [ "$build" = build-address ]; then
  export LSAN_OPTIONS="suppressions=\"$PWD/scripts/leak-suppressions\" ${LSAN_OPTIONS:-}"
elif [ "$build" = build-thread ]; then
  # The script engine's library isn't made for this sanitizer, which sees races in it and holds back the signals by
  # which its collector stops other threads
  export TSAN_OPTIONS="suppressions=\"$PWD/scripts/thread-suppressions\" ${TSAN_OPTIONS:-}" JSC_useConcurrentGC=0
fi
ctest --test-dir "$build" --output-on-failure -j "$(nproc)" "$@"
