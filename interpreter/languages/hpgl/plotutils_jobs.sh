#!/usr/bin/env bash
# plotutils_jobs.sh portrait|landscape [arial]: a graph in HP-GL/2 prints like the same one in
# PostScript. Its text is drawn as strokes, or with "arial" as labels in a resident font.
set -euo pipefail
top=$(dirname "$(readlink -f "$0")")/../../..
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT

curves() {
    awk 'BEGIN { for (k = 1; k <= 4; ++k) { for (x = 0; x <= 6; x += 0.25) print x, sin(x + k) / k; print "" } }'
}

# draw FORMAT FONT PAGE [OPTION...]
draw() {
    curves | graph -T "$1" -F "$2" --page-size "$3" "${@:4}" -L "Four waves" -X time -Y level \
        -S 4 -W 0.003 --frame-line-width 0.002 -g 1
}

# This PostScript finds the baseline from the bottom of the font's bounding box, which plotutils
# takes to be at -225. In Ghostscript's Helvetica it is at -299, which lifts a title by 15 dots.
draw_postscript() {
    draw ps "$postscript_font" letter "$@" | sed 's|/FontBBox load 1 get|-225|' >"$folder/source.ps"
}

postscript_font=HersheySerif pcl_font=HersheySerif
[ "${2:-}" != arial ] || postscript_font=Helvetica pcl_font=Arial-Roman

# plotutils knows only portrait pages. In landscape its square viewport is moved by hand, to lie
# where that of the turned PostScript does.
if [ "$1" = portrait ]; then
    draw_postscript
    setup= page=letter
else
    draw_postscript --rotation 90
    setup='\033&l1O' page=letter,xoffset=1.3in,yoffset=-1.25in
fi
{
    printf "\033&l2A$setup"
    draw pcl "$pcl_font" "$page"
} | "$top/scripts/compare-job" "$folder/source.ps" ${KEEP:+--keep "$KEEP"} -sPAPERSIZE=letter
