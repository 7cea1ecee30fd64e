#!/usr/bin/env bash
# ghostscript_jobs.sh SAMPLE DEVICE [OPTION...]: Ghostscript's PCL XL prints like its own picture.
set -euo pipefail
top=$(dirname "$(readlink -f "$0")")/../../..
sample=$top/interpreter/alone/samples/$1.ps
device=$2
shift 2

gs -q -dSAFER -dBATCH -dNOPAUSE -dUseFastColor -sDEVICE="$device" -r600 -sPAPERSIZE=a4 "$@" \
    -sOutputFile=- "$sample" |
    "$top/scripts/compare-job" "$sample" "$@"
