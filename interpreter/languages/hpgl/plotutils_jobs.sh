#!/usr/bin/env bash
# plotutils_jobs.sh portrait|landscape: a graph in HP-GL/2 prints like the same one in PostScript.
set -euo pipefail
top=$(dirname "$(readlink -f "$0")")/../../..
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT

curves() {
    awk 'BEGIN { for (k = 1; k <= 4; ++k) { for (x = 0; x <= 6; x += 0.25) print x, sin(x + k) / k; print "" } }'
}

# draw FORMAT PAGE [OPTION...] Its PCL and PostScript fonts differ, so the text is in strokes.
draw() {
    curves | graph -T "$1" --page-size "$2" "${@:3}" -F HersheySerif -L "Four waves" -X time -Y level \
        -S 4 -W 0.003 --frame-line-width 0.002 -g 1
}

# plotutils knows only portrait pages. In landscape its square viewport is moved by hand, to lie
# where that of the turned PostScript does.
if [ "$1" = portrait ]; then
    draw ps letter >"$folder/source.ps"
    setup= page=letter
else
    draw ps letter --rotation 90 >"$folder/source.ps"
    setup='\033&l1O' page=letter,xoffset=1.3in,yoffset=-1.25in
fi
{
    printf "\033&l2A$setup"
    draw pcl "$page"
} | "$top/scripts/compare-job" "$folder/source.ps" ${KEEP:+--keep "$KEEP"} -sPAPERSIZE=letter
