#!/usr/bin/env bash
# text_jobs.sh plain|groff [landscape]: text prints like Ghostscript's picture of the same text.
set -euo pipefail
top=$(dirname "$(readlink -f "$0")")/../../..
sample=$top/interpreter/alone/samples/text.roff
landscape=${2:+yes}
source=$(mktemp)
trap 'rm -f "$source"' EXIT

groff_job() {
    groff -Tps -P-pa4 ${landscape:+-P-l} "$sample" >"$source"
    groff -Tlj4 -P-pa4 ${landscape:+-P-l} "$sample"
}

# The sample's own lines, as a line printer sets them: 10 characters and 6 lines an inch, from the
# edge of the logical page and 5/8 inch below the top.
plain_job() {
    local lines
    lines=$(head -n 40 "$sample" | expand | cut -c 1-75 | tr "'\`" '""')
    {
        echo '%!'
        echo '/Courier 12 selectfont /y -45 def'
        [ "$landscape" ] && echo '90 rotate 14.16 0 translate' || echo '17.04 841.89 translate'
        sed 's/[()\\]/\\&/g; s/.*/0 y moveto (&) show \/y y 12 sub def/' <<<"$lines"
        echo showpage
    } >"$source"
    printf '\e%%-12345X@PJL SET PAPER=A4\n@PJL SET ORIENTATION=%s\n@PJL ENTER LANGUAGE=PCL\n' \
        "$([ "$landscape" ] && echo LANDSCAPE || echo PORTRAIT)"
    sed 's/$/\r/' <<<"$lines"
}

"$1_job" | "$top/scripts/compare-job" "$source" ${KEEP:+--keep "$KEEP"}
