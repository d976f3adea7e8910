#!/bin/sh
# Draws what three examples print, for the README:  examples/picture.sh >examples/picture.svg
set -eu
here=$(dirname "$0")
run=$here/../run

# paths ATTRIBUTES [COLOURS]: a path for each line of well-known text, filled in turn.
paths() {
  cut -f1 | sed -E 's/^[A-Z]+ //; s/\(+/M/g; s/\)+,?//g; s/,//g; s/(\.[0-9]{2})[0-9]+/\1/g' |
    awk -v attributes="$1" -v colours="${2-none}" '
      BEGIN { count = split(colours, colour) }
      { printf "<path %s fill=\"%s\" d=\"%s\"/>\n", attributes, colour[(NR - 1) % count + 1], $0 }'
}

# panel X TITLE: frames the paths, with north up.
panel() {
  echo "<text x=\"$(($1 + 40))\" y=\"88\">$2</text><g transform=\"translate($1 66) scale(1 -1)\">"
  cat
  echo '</g>'
}

solid='stroke="#223" stroke-width=".4"'
dashed='stroke="#223" stroke-width=".4" stroke-dasharray="1.5 1"'
echo '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 340 94" width="1020" fill-rule="evenodd"'
echo ' font-family="sans-serif" font-size="5" fill="#223" text-anchor="middle" stroke-linejoin="round">'
echo '<rect width="340" height="94" rx="3" fill="white"/>'
"$run" example overlay |
  paths "$solid" '#f6e3a1 #f2d27c #f8ecc4 #a9cfe8 #8dbbdd #a8d5a2 #86c28b #c3e2b5 #6fb286' |
  panel 15 'overlay: the union of fields and soils'
{
  "$run" example buffer "$here/data/roads.txt" 4 | paths "$solid" '#f0b9a0'
  paths "$dashed" <"$here/data/roads.txt"
} | panel 130 'buffer: the land beside three roads'
{
  "$run" example dissolve | paths "$solid" '#cdbfe6'
  paths 'stroke="white" stroke-width=".4"' <"$here/data/fields.txt"
  "$run" example dissolve | paths "$solid"
} | panel 245 'dissolve: three fields as one'
echo '</svg>'
