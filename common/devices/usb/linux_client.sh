#!/usr/bin/env bash
# A real Linux host uses the printer over USB: through usblp, CUPS's usb backend, and ipp-usb.
. "$(dirname "$0")/../../../testing/client.sh"
make_page Hello >page.urf
mkdir share
tools=$("$top/scripts/unpack" cups ipp-usb libavahi-client3 libavahi-common3)
cp -a "$tools"/{usr/lib/cups/backend-available/usb,sbin/ipp-usb,usr/lib/*/libavahi*} share/

cat >guest <<'END'
set -e
export LD_LIBRARY_PATH=/tools:/share
exec 3<>/dev/usb/lp0
printf '\033%%-12345X@PJL INFO ID\r\n\033%%-12345X' >&3
until grep -q INFO /tmp/id; do timeout 20 dd bs=512 count=1 <&3 >>/tmp/id; done 2>/dev/null
exec 3<&-

uri=$(/share/usb 2>/dev/null | cut -d' ' -f2)
DEVICE_URI=$uri /share/usb 1 ada title 1 "" /job 2>/dev/null 3>/dev/null 4</dev/null

mkdir -p /etc/ipp-usb /var/log /var/ipp-usb
printf '[network]\ndns-sd = disable\nipv6 = disable\n' >/etc/ipp-usb/ipp-usb.conf
echo 127.0.0.1 localhost >/etc/hosts
/share/ipp-usb standalone &
until wget -q -O /share/index.html http://localhost:60000/; do sleep 0.5; done 2>/dev/null
ipptool -t -d filetype=image/urf -f /job ipp://localhost:60000/ipp/print /usr/share/cups/ipptool/print-job.test
END

nc -N localhost "$RAW_PORT" <page.urf
SHARE=$work/share "$top/scripts/usb-host" "$USBIP_PORT" page.urf guest >log || fail "$(tail -n 50 log)"
expect '1284 id: MFG:Brivan' cat log
expect '<title>' cat share/index.html
for _ in raw usblp cups ipp-usb; do
    expect_sheet page.png
done
