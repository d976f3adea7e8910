#!/bin/sh
# check.sh PROGRAM EXPECTED: runs an example without arguments in an empty folder, and compares
# what it prints.
set -eu
scratch=$(mktemp -d)
trap 'rm -r "$scratch"' EXIT
cd "$scratch"
"$1" >printed
diff "$2" printed
