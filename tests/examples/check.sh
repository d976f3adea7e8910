#!/bin/sh
# check.sh PROGRAM EXPECTED: runs an example in an empty folder. Without arguments it must print what
# is expected; on files of a user's it must do its work, or fail and say why.
set -eu
program=$1
data=$(cd "$(dirname "$0")/../../examples/data" && pwd)
scratch=$(mktemp -d)
trap 'rm -r "$scratch"' EXIT
cd "$scratch"
"$program" >printed
diff "$2" printed

printf '\n\nPOLYGON ((0 0, 0 9, 9 9, 9 0, 0 0))\n' >land.txt
printf '\nPOLYGON ((0 0, 0 9, 9 9, 9 0))\n' >open.txt
echo 'POINT (0 95)' >point.txt
echo 'SRID=4326;POINT (1 1)' >numbered.txt
printf '\357\273\277LINESTRING (1 1, 8 1)\n' >marked.txt
cp "$data"/fields.* .
{ # a shapefile of lines, without any
  printf '\0\0\047\012'
  head -c 20 /dev/zero
  printf '\0\0\0\062\350\003\0\0\003\0\0\0'
  head -c 64 /dev/zero
} >lines.shp
cp lines.shp lines.shx

# gives OUTCOME WORDS EXAMPLE ARGUMENTS...: for other examples than this one nothing is run.
gives() {
  outcome=$1 words=$2
  [ "$3" = "$(basename "$program")" ] || return 0
  shift 3
  answer=$("$program" "$@" 2>&1) && answer="success: $answer" || answer="failure: $answer"
  case $answer in
    "$outcome: "*"$words"*) ;;
    *) echo "$*: \"$answer\" where \"$words\" should stand" && return 1 ;;
  esac
}
refuses() { gives failure "$@"; }

gives success 'LINESTRING (1 1, 8 1)	1	3' overlay identity marked.txt land.txt
refuses 'none.txt cannot be read' dissolve none.txt
refuses '. cannot be read' dissolve .
refuses 'open.txt, line 2: a ring is not closed' dissolve open.txt
refuses 'numbered.txt, line 1: no well-known text of a point, line or polygon' dissolve numbered.txt
refuses 'polygons are needed' dissolve point.txt
refuses 'polygons or lines are needed' simplify point.txt
refuses 'exceeds a fifth of the extent' overlay union land.txt land.txt 5
refuses 'lies off the globe' buffer point.txt 5 geodesic
refuses 'none.shp cannot be read' shapefiles none.shp none.shp both
refuses 'cannot be opened or made' shapefiles fields.shp fields.shp none/both
refuses 'would replace fields.shp' shapefiles lines.shp fields.shp ./fields
refuses 'holds lines where polygons are needed' shapefiles lines.shp fields.shp both
