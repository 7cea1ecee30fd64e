#!/usr/bin/env bash
# A real Linux joins the printer's own network at the push of a button, and then with a PIN. Both
# times it gets the web site there.
. "$(dirname "$0")/../../../testing/client.sh"

cat >guest <<'END'
set -e
is_joined() { iwctl station wlan0 show | grep -q ' connected'; }
join_by() {
    iwctl wsc wlan0 "$@"
    wait_for is_joined
    ip addr replace 192.168.223.9/24 dev wlan0
    curl -sf -m 10 -o /dev/null http://192.168.223.1/
    echo "== joined by $1"
}
PATIENCE=110
join_by push-button
iwctl station wlan0 disconnect
iwctl known-networks "$(iwctl known-networks list | grep -o 'DIRECT-.*Series')" forget
join_by start-user-pin 12345670
END

# The network is on the air first, and then for 120 s the button is pressed, or the PIN is valid.
sleep 10
echo 'wifi uap wps start' >"$PRINTER_STATE/keyboard"
stdbuf -oL "$top/scripts/wifi-host" "$AIR_PORT" guest &>log &
guest=$!
until grep -q 'joined by push-button' log; do
    kill -0 $guest || fail "$(tail -n 50 log)"
    sleep 0.5
done
echo 'wifi uap wps start pin 12345670' >"$PRINTER_STATE/keyboard"
wait $guest || fail "$(tail -n 50 log)"
