#!/usr/bin/env bash
# A real Linux joins the printer's own network, and gets its web site there.
. "$(dirname "$0")/../../../../../testing/client.sh"

cat >guest <<'END'
set -e
wait_for is_seen DIRECT-
join "$(iwctl station wlan0 get-networks | grep -o 'DIRECT-.*Series')" 60718293
ping -c 20 -i 0.2 -s 1400 192.168.223.1
curl -sf -m 10 -o /dev/null http://192.168.223.1/
END

"$top/scripts/wifi-host" "$AIR_PORT" guest &>log || fail "$(tail -n 50 log)"
grep -q ' 0% packet loss' log || fail "$(cat log)"
