#!/usr/bin/env bash
# Does what the README suggests to a newcomer.
. "$(dirname "$0")/../testing/client.sh"
web() { curl -sf "http://localhost:$HTTP_PORT/$1"; }

gs -q -sPAPERSIZE=a4 -sDEVICE=pdfwrite -o page.pdf "$top/interpreter/alone/samples/page.ps"
"$top/scripts/print" page.pdf >/dev/null
expect_sheet page.png
expect 'sheet-000001.png' cat "$PRINTER_STATE/console"
expect '<title>' web ''

echo 'ipage config' >"$PRINTER_STATE/keyboard"
expect_sheet report-1.png
expect_sheet report-2.png

order unload
"$top/scripts/print" page.pdf >/dev/null
expect 'media-(empty|needed)' web printer_status.html
expect 'Paper out. To go on: !load' cat "$PRINTER_STATE/console"
order load a4 20
expect_sheet page.png
expect 'Total<dd><b>4<' web printer_status.html

# The panel asks which paper was loaded.
order press ok 3
"$top/scripts/compare-copy" chart chart.png
order glass "$work/chart.png"
"$top/scripts/scan" scan.png >/dev/null
"$top/scripts/compare-copy" chart.png scan.png >/dev/null
SANE_CONFIG_DIR=$PRINTER_STATE/sane scanimage -o scan.png
"$top/scripts/compare-copy" chart.png scan.png >/dev/null
# A scan that has lost its greys isn't true to the chart.
/usr/bin/python3 -c 'from PIL import Image
chart = Image.open("chart.png")
chart.paste(255, (0, 2950, *chart.size))
chart.save("white.png", dpi=chart.info["dpi"])'
! "$top/scripts/compare-copy" chart.png white.png &>/dev/null || fail 'a scan without greys is called true'
order press copy start
order wait 5
"$top/scripts/compare-copy" chart.png "$PRINTER_STATE/sheets/sheet-000005.png" >/dev/null

# The most likely mistake: the file itself, without a driver.
! grep 'unknown format' "$PRINTER_STATE/console" || fail 'good jobs were called unknown'
nc -N localhost "$RAW_PORT" <page.pdf
expect 'unknown format' cat "$PRINTER_STATE/console"
