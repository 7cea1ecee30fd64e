#!/usr/bin/env bash
# gnuplot_jobs.sh portrait|landscape: a plot of gnuplot's pcl5 terminal prints like its PostScript.
set -euo pipefail
top=$(dirname "$(readlink -f "$0")")/../../..
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT

# draw TERMINAL. Each terminal has its own margins, tics, symbols and dashes, so the plot sets them.
draw() {
    gnuplot <<END
set terminal $1
set margins at screen 0.1, at screen 0.9, at screen 0.1, at screen 0.9
unset key
unset tics
set for [i = 0:4] label sprintf("%d s", 2 * i) at 2 * i, -1.3 center
set label "Damped waves" at 4, 1.3 center
set label "level" at -0.4, 0 center rotate by 90
set label "slanted" at 6, 0.6 rotate by 30
set object circle at 6, -0.7 size 0.5 fillcolor rgb "gray" fillstyle solid border rgb "black"
plot [0:8] [-1.2:1.2] for [k = 1:3] sin(k * x) * exp(-x / 4) linecolor rgb "black" linewidth $2, \
    x < 3 ? -1 + cos(5 * x) / 10 : NaN with filledcurves y = -1.2 fillcolor rgb "black"
END
}

# The PostScript goes where the picture frame is, in points.
if [ "$1" = portrait ]; then
    size=7in,9in place='18 36 translate'
else
    size=9in,7in place='576 14.4 translate 90 rotate'
fi
{
    echo "%!"
    echo "$place -50 -50 translate"
    draw "postscript eps color size $size font 'Helvetica,28'" 5.67 | tail -n +2
} >"$folder/source.ps"
{
    printf '\033%%-12345X@PJL SET PAPER=LETTER\n@PJL ENTER LANGUAGE=PCL\n'
    draw "pcl5 $1 size 9in,7in font 'helvetica,14'" 2
} | "$top/scripts/compare-job" "$folder/source.ps" ${KEEP:+--keep "$KEEP"} -sPAPERSIZE=letter
