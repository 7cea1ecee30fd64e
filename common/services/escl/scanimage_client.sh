#!/usr/bin/env bash
# Scans with the driverless client of Linux, over HTTP, HTTPS and Web Services on Devices, and
# fetches a PDF document.
#
#     scripts/with-printer PRINTER -- common/services/escl/scanimage_client.sh
. "$(dirname "$0")/../../../testing/client.sh"

# Without discovery, the client takes the printer from its configuration.
export SANE_CONFIG_DIR=$work/sane
mkdir "$SANE_CONFIG_DIR"
echo airscan >"$SANE_CONFIG_DIR/dll.conf"
cat >"$SANE_CONFIG_DIR/airscan.conf" <<END
[devices]
Plain = http://localhost:$HTTP_PORT/eSCL, eSCL
Secure = https://localhost:$HTTPS_PORT/eSCL, eSCL
Windows = http://localhost:$WSD_PORT/scanner, WSD
[options]
discovery = disable
END

# The made page: its first strips of 16 rows are red, green and blue, the rest is white.
echo "scan config fakescan" >"$PRINTER_STATE/keyboard"

# scan DEVICE MODE RESOLUTION
scan() {
    timeout 60 scanimage -d "airscan:$1" --mode "$2" --resolution "$3" -x 100 -y 100 --format pnm -o page.pnm ||
        fail "no page from $*"
}

# expect_colour X Y COLOUR : around there on the page, where single pixels are noisy
expect_colour() {
    /usr/bin/python3 - "$@" <<'END' || fail "wrong colour at $1, $2"
import sys
from PIL import Image
x, y, *wanted = map(int, sys.argv[1:])
around = Image.open("page.pnm").convert("RGB").crop((x - 4, y - 4, x + 5, y + 5))
found = around.resize((1, 1), Image.BOX).getpixel((0, 0))
sys.exit(any(abs(a - b) > 12 for a, b in zip(found, wanted)) and f"{found} instead of {wanted}")
END
}

for device in e0:Plain e1:Secure; do
    scan $device Color 300
    expect_colour 500 8 255 0 0
    expect_colour 500 24 0 255 0
    expect_colour 500 40 0 0 255
    expect_colour 500 1000 255 255 255
    scan $device Gray 75
    expect_colour 100 200 255 255 255
done

# For Windows, the scanner itself puts blue first, so this page comes from its glass.
/usr/bin/python3 -c 'from PIL import Image; Image.new("RGB", (1200, 1200), "red").save("red.png", dpi=(300, 300))'
order glass "$work/red.png"
echo "scan config none" >"$PRINTER_STATE/keyboard"
scan w2:Windows Color 150
expect_colour 300 300 255 0 0

# An area of 20 mm around a mark has it in its middle. For Windows, the client cuts the area out of a
# scan of the whole glass.
/usr/bin/python3 - <<'END'
from PIL import Image
sheet = Image.new("L", (2100, 2970), 255)
for x, y in (200, 150), (1900, 2820):
    sheet.paste(0, (x - 50, y - 50, x + 50, y + 50))
sheet.save("marks.png", dpi=(254, 254))
END
order glass "$work/marks.png"

# expect_mark DEVICE LEFT TOP
expect_mark() {
    timeout 60 scanimage -d "airscan:$1" --mode Gray --resolution 300 -l "$2" -t "$3" -x 20 -y 20 --format pnm \
        -o mark.pnm || fail "no area from $*"
    /usr/bin/python3 - <<'END' || fail "the wrong area from $*"
import sys
from PIL import Image
left, top, right, bottom = Image.open("mark.pnm").point(lambda light: light < 128 and 255).getbbox()
offsets = [(first + last) / 2 / 300 * 25.4 - 10 for first, last in ((left, right), (top, bottom))]
sys.exit(max(map(abs, offsets)) > 0.5 and f"The mark is {offsets} mm off")
END
}

for device in e0:Plain w2:Windows; do
    expect_mark $device 10 5
    expect_mark $device 180 272
done
echo "scan config fakescan" >"$PRINTER_STATE/keyboard"

# Whoever comes second waits a moment, and gets a page too.
scan e0:Plain Color 600 &
(cd "$(mktemp -d -p "$work")" && scan e1:Secure Gray 300) || fail "the second client got no page"
wait $! || fail "the first client got no page"

cat >settings <<'END'
<scan:ScanSettings xmlns:pwg="http://www.pwg.org/schemas/2010/12/sm" xmlns:scan="http://schemas.hp.com/imaging/escl/2011/05/03">
  <pwg:InputSource>Platen</pwg:InputSource>
  <pwg:DocumentFormat>application/pdf</pwg:DocumentFormat>
</scan:ScanSettings>
END
job=$(curl -sSf --retry 5 -D- --data-binary @settings "http://localhost:$HTTP_PORT/eSCL/ScanJobs" |
    sed -n 's/^Location: *\(.*\)\r$/\1/p')
[[ $job == http://localhost:$HTTP_PORT/eSCL/ScanJobs/* ]] || fail "the job is at \"$job\""
curl -sSf -o page.pdf "$job/NextDocument"
qpdf --check page.pdf >report || fail "$(cat report)"
