#!/usr/bin/env bash
# raster_jobs.sh ljet4|pcl3|ppmtolj [-dLANDSCAPE]: the producer's rasters print like their source.
set -euo pipefail
top=$(dirname "$(readlink -f "$0")")/../../../..
sample=$top/interpreter/alone/samples/page.ps
producer=$1
shift

convert() {
    gs -q -dSAFER -dBATCH -dNOPAUSE -dUseFastColor -sPAPERSIZE=a4 "$@" -sOutputFile=- "$sample"
}

# It knows nothing of pages, so its first three commands give way to some that put the picture in
# its place. The logical page begins 71 dots from the left edge, or 59 in landscape.
with_ppmtolj() {
    local orientation=0 left=71
    [ $# = 0 ] || orientation=1 left=59
    printf '\eE\e&l26a%do0E\e*r0F\e*p0x0Y' $orientation
    convert -sDEVICE=ppmraw -r300 -dTextAlphaBits=4 "$@" | pamcut -left $left |
        ppmtolj -delta -resolution 300 | tail -c +13
}

# From 10.08 on, Ghostscript has no pcl3.
if [ "$producer" = pcl3 ] && ! gs -h | grep -w pcl3 >/dev/null; then exit 0; fi

# Ghostscript shifts its rasters for the margins of particular printers. The registration is changed
# to take that back.
case $producer in
ljet4) convert -sDEVICE=ljet4 -r600 "$@" | LC_ALL=C sed '1s/-180u36Z/-170u0Z/' ;;
pcl3) convert -sDEVICE=pcl3 -sSubdevice=unspec -r600 "$@" | LC_ALL=C sed '1s/0o0L/0o0l-73u-331Z/' ;;
ppmtolj) with_ppmtolj "$@" ;;
esac | "$top/scripts/compare-job" "$sample" "$@"
