#!/usr/bin/env bash
# The printer joins the protected network of a real Linux, prints over it, and comes back when that
# was gone for a while.
. "$(dirname "$0")/../../../../../testing/client.sh"
make_page Hello >page.urf

cat >guest <<'END'
set -e
printer=192.168.250.20
is_there() { ping -c 1 -W 1 $printer >/dev/null; }
print() { ipptool -t -d filetype=image/urf -f /page.urf ipp://$printer/ipp/print /usr/share/cups/ipptool/print-job.test; }
network office office-passphrase
wait_for is_there
echo "== the printer is there after $(now) s"
print
# It dozes between the pings, and the network holds each back until the printer asks for it.
quick=$(ping -c 10 -i 2 $printer | grep -cE 'time=1?[0-9]{1,2}\.')
echo "== $quick of 10 answers came within 0.2 s"
[ "$quick" -ge 7 ]
iwctl ap wlan0 stop
sleep 5
iwctl ap wlan0 start-profile office
echo "== the network is back after $(now) s"
wait_for is_there
echo "== the printer is back after $(now) s"
print
END

order unplug
printf 'wifi sta ssid office\nwifi sta wpa_passphrase office-passphrase\n' >"$PRINTER_STATE/keyboard"
"$top/scripts/wifi-host" "$AIR_PORT" guest page.urf &>log || fail "$(tail -n 50 log)"
grep -q "the printer is back" log || fail "$(cat log)"
expect_sheet page.png
expect_sheet page.png
