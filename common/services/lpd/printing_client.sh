#!/usr/bin/env bash
# Sends one page with each real client of the raw port and of LPD.
. "$(dirname "$0")/../../../testing/client.sh"
backends=$("$top/scripts/unpack" cups)/usr/lib/cups/backend-available
make_page Hello >page.urf

# cups BACKEND URI
cups() {
    DEVICE_URI=$2 "$backends/$1" 1 ada title 1 "" page.urf 2>log 3</dev/null 4</dev/null || fail "$(<log)"
}

nc -N localhost "$RAW_PORT" <page.urf
expect_sheet page.png
[ "$(pngtopnm page.png | pamsumm -min -brief)" = 0 ] || fail "the sheet is blank"
cups socket "socket://127.0.0.1:$RAW_PORT/?snmp=false"
expect_sheet page.png
for order in control,data data,control; do
    cups lpd "lpd://127.0.0.1:$LPD_PORT/any?reserve=none&snmp=false&order=$order"
    expect_sheet page.png
done
rlpr -q -N -H 127.0.0.1 --port="$LPD_PORT" -P any -l -#2 page.urf
expect_sheet page.png
expect_sheet page.png

expect 'no entries' rlpq -N -H 127.0.0.1 --port="$LPD_PORT" -P any
printf '\033%%-12345X@PJL INFO PAGECOUNT\r\n' >question
expect "\b$sheets\b" sh -c "nc -N localhost $RAW_PORT <question"
