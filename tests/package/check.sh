#!/bin/sh
# check.sh BUILD_FOLDER: installs the package, holds its exports against its headers, and builds
# and runs the README's host on it. A project that holds the engine as a folder must configure too.
set -eu
top=$(cd "$(dirname "$0")/../.." && pwd)
scratch=$(mktemp -d)
trap 'rm -r "$scratch"' EXIT
cmake --install "$1" --prefix "$scratch"
cd "$scratch"

nm -DC --defined-only lib*/libglenvor.so | cut -c20- | grep -v ' for KN_Feature$' | sort >exported
for header in include/glenvor/*.h; do
  g++ -std=c++17 -Wall -Wextra -Wpedantic -Werror -fsyntax-only -Iinclude -include "$header" \
    -x c++ /dev/null
done
g++ -std=c++17 -E -P -Iinclude -x c++ include/glenvor/glenvor.h | tr '\n' ' ' |
  grep -oE 'extern "C" __attribute__\(\(visibility\("default"\)\)\)[^(]*' |
  grep -oE '\w+$' | sort >declared
diff declared exported

mkdir host
cp "$top/tests/package/CMakeLists.txt" "$top"/examples/memory_host.* "$top"/examples/shapes.* host
sed -n '/^```cpp$/,/^```$/{//!p}' "$top/README.md" >host/main.cpp
cmake -S host -B build -G Ninja -DCMAKE_PREFIX_PATH="$scratch"
cmake --build build
build/overlay
cmake -S host -B inside -G Ninja -DENGINE_FOLDER="$top"
