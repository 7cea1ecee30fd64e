#!/usr/bin/env bash
# A real Linux joins the printer's own network at the push of a button, and gets its web site there.
. "$(dirname "$0")/../../../testing/client.sh"

cat >guest <<'END'
set -e
iwctl wsc wlan0 push-button
until iwctl station wlan0 show | grep -q ' connected'; do sleep 0.5; done
ip addr add 192.168.223.9/24 dev wlan0
curl -sf -m 10 -o /dev/null http://192.168.223.1/
END

# The network is on the air first, and then for 120 s the button is pressed.
sleep 10
echo 'wifi uap wps start' >"$PRINTER_STATE/keyboard"
"$top/scripts/wifi-host" "$AIR_PORT" guest &>log || fail "$(tail -n 50 log)"
