#!/usr/bin/env bash
# Prints a JPEG file over IPP, plain and compressed, and sees a damaged one aborted.
#
#     scripts/with-printer PRINTER -- common/print/parsers/jpeg/ipp_photo_client.sh
set -euo pipefail
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT
cd "$work"

pgmramp -diagonal 320 240 | cjpeg >whole.jpg
head -c 1000 whole.jpg >damaged.jpg

# print FILE COMPRESSION FINAL-JOB-STATE
print() {
    local target='ATTR charset attributes-charset utf-8
                  ATTR language attributes-natural-language en
                  ATTR uri printer-uri $uri'
    cat >print.test <<END
{
    OPERATION Print-Job GROUP operation-attributes-tag $target
    ATTR mimeMediaType document-format image/jpeg
    ATTR keyword compression $2
    COMPRESSION $2 FILE $1
    EXPECT job-id
}
{
    OPERATION Get-Job-Attributes GROUP operation-attributes-tag $target
    ATTR integer job-id \$job-id
    DELAY "0,0.2"
    EXPECT job-state WITH-VALUE >6 REPEAT-NO-MATCH REPEAT-LIMIT 300
    EXPECT job-state WITH-VALUE $3
}
END
    ipptool -t -T 60 "ipp://localhost:$IPP_PORT/ipp/print" ./print.test
}

completed=9 aborted=8
print whole.jpg none $completed
print damaged.jpg none $aborted
print whole.jpg gzip $completed
"$PRINTER" --state "$PRINTER_STATE" --do wait
[ "$(ls "$PRINTER_STATE"/sheets/*.png | wc -l)" = 2 ]
