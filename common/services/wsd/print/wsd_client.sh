#!/usr/bin/env bash
# Prints over Web Services on Devices as Windows does, with testing/wsd_peer.py, and waits for the
# events.
#
#     scripts/with-printer PRINTER --network nat -- common/services/wsd/print/wsd_client.sh
. "$(dirname "$0")/../../../../testing/client.sh"

peer() {
    timeout 120 /usr/bin/python3 "$top/testing/wsd_peer.py" "http://localhost:$WSD_PORT" --address 10.0.2.2 "$@"
}

for page in 1 2 3; do
    make_page "Page $page" >"$page.urf"
done
expect 'FriendlyName>.*\(KS' peer describe
expect "PresentationUrl>http://localhost:$HTTP_PORT/" peer describe
expect 'PrinterState>Idle<' peer elements printer PrinterStatus
peer print 1.urf 2.urf 3.urf >report
[ "$(grep -c 'Completed JobCompletedSuccessfully 1$' report)" = 3 ] || fail "$(cat report)"
for page in 1 2 3; do
    expect_sheet "$page.png"
done

# The same document through the raw port gives the same dots.
nc -N localhost "$RAW_PORT" <2.urf
expect_sheet 2.png

# Without paper the job waits, and then prints once.
order unload
peer print 1.urf >report &
expect 'PrinterPrimaryStateReason>MediaEmpty<' peer elements printer PrinterStatus
order load auto
wait $! || fail "the job didn't go on"
expect_sheet 1.png
order wait
[ "$(ls "$PRINTER_STATE/sheets" | wc -l)" = "$sheets" ] || fail "a job was printed twice"
