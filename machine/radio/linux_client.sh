#!/usr/bin/env bash
# A real Linux finds the networks around the printer, joins "home" and prints there.
. "$(dirname "$0")/../../testing/client.sh"
make_page Hello >page.urf

cat >guest <<'END'
set -e
iwctl station wlan0 scan
sleep 3
iwctl station wlan0 get-networks
if (patience=10; join home wrong-passphrase); then exit 1; fi
join home home-network
ping -c 8 10.0.2.15
ipptool -t -d filetype=image/urf -f /page.urf ipp://10.0.2.15/ipp/print /usr/share/cups/ipptool/print-job.test
END

"$top/scripts/wifi-host" "$AIR_PORT" guest page.urf &>log || fail "$(tail -n 50 log)"
for line in 'home +psk' 'cafe +open' ' 0% packet loss' '\[PASS\]'; do
    grep -qE -- "$line" log || fail "no \"$line\" in: $(cat log)"
done
expect_sheet page.png
