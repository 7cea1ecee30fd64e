#!/usr/bin/env bash
# Runs ipptool's conformance suites for IPP 1.1 and 2.0, over ipp and ipps.
#
#     scripts/with-printer PRINTER -- common/services/ipp/ipptool_client.sh
set -euo pipefail
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT
cd "$work"

# One white page of A6 at 300 dpi.
python3 - >page.urf <<'END'
import struct, sys
header = b"UNIRAST\0" + struct.pack(">I4B8x3I8x", 1, 8, 0, 1, 4, 1240, 1748, 300)
sys.stdout.buffer.write(header + b"".join(bytes([rows - 1, 128]) for rows in [256] * 6 + [212]))
END

# Debian has none of the suites' sample documents, and ipptool stops at the first that is missing.
# The tests with PDF and PostScript are skipped anyway, since the printer takes neither.
cp /usr/share/cups/ipptool/ipp-{1.1,2.0}.test .
touch document-{a4,letter}.{pdf,ps}
ppmmake orange 8 64 | cjpeg >color.jpg
ppmmake orange 8 64 | cjpeg -grayscale >gray.jpg

for uri in "ipp://localhost:$IPP_PORT/ipp/print" "ipps://localhost:$HTTPS_PORT/ipp/print"; do
    for version in 1.1 2.0; do
        if ! HOME=$work LC_ALL=C timeout 300 ipptool -t -T 60 -V $version -d filetype=image/urf -f page.urf "$uri" \
            ./ipp-$version.test >report || grep -q '\[FAIL\]' report; then
            cat report >&2
            exit 1
        fi
        echo "$uri, IPP $version: $(grep -c '\[PASS\]' report) tests passed"
    done
done
