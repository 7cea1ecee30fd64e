#!/usr/bin/env bash
# netpbm_jobs.sh pbmraw|pgmraw|ppmraw [-dLANDSCAPE]: pnmtopclxl's images print like their source.
set -euo pipefail
top=$(dirname "$(readlink -f "$0")")/../../..
sample=$top/interpreter/alone/samples/page.ps
device=$1
shift

# The producer knows no landscape, so the picture is turned for it.
turn=-null
[ $# = 0 ] || turn=-ccw
gs -q -dSAFER -dBATCH -dNOPAUSE -dUseFastColor -sDEVICE="$device" -r600 -sPAPERSIZE=a4 "$@" \
    -sOutputFile=- "$sample" | pamflip $turn | pnmtopclxl -quiet -format=a4 -dpi=600 |
    "$top/scripts/compare-job" "$sample" "$@"
