#!/bin/sh
# check.sh PROGRAM EXPECTED: runs an example in an empty folder. Without arguments it must print what
# is expected; on input that a user may get wrong it must fail and say why.
set -eu
program=$1
fields=$(cd "$(dirname "$0")/../../examples/data" && pwd)/fields.shp
scratch=$(mktemp -d)
trap 'rm -r "$scratch"' EXIT
cd "$scratch"
"$program" >printed
diff "$2" printed

printf '\n\nPOLYGON ((0 0, 0 9, 9 9, 9 0, 0 0))\n' >land.txt
printf '\nPOLYGON ((0 0, 0 9, 9 9, 9 0))\n' >open.txt
echo 'POINT (0 95)' >point.txt
echo 'Fields and soils' >letter.txt

# refuses WORDS EXAMPLE ARGUMENTS...: for other examples than this one nothing is run.
refuses() {
  words=$1
  [ "$2" = "$(basename "$program")" ] || return 0
  shift 2
  answer=$("$program" "$@" 2>&1) && answer="no failure"
  case $answer in
    *"$words"*) ;;
    *) echo "$*: \"$answer\" where \"$words\" should stand" && return 1 ;;
  esac
}
refuses 'none.txt cannot be read' dissolve none.txt
refuses '. cannot be read' dissolve .
refuses 'open.txt, line 2: a ring is not closed' dissolve open.txt
refuses 'letter.txt, line 1: neither a point, a line nor a polygon' dissolve letter.txt
refuses 'polygons are needed' dissolve point.txt
refuses 'polygons or lines are needed' simplify point.txt
refuses 'exceeds a fifth of the extent' overlay union land.txt land.txt 5
refuses 'lies off the globe' buffer point.txt 5 geodesic
refuses 'none.shp cannot be read' shapefiles none.shp none.shp both
refuses 'cannot be opened or made' shapefiles "$fields" "$fields" none/both
