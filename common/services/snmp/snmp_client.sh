#!/usr/bin/env bash
# Reads the printer's state with Net-SNMP's clients.
. "$(dirname "$0")/../../../testing/client.sh"
export MIBS= SNMP_PERSISTENT_DIR=$work
agent=(-c public -On -t 10 "127.0.0.1:$SNMP_PORT")
printer=1.3.6.1.2.1.43
alerts() { snmpwalk -v2c "${agent[@]}" $printer.18.1.1.8; }
names() { grep -vE 'No more variables|End of MIB|\.2\.1\.(4\.22|6\.13)\.' | cut -d' ' -f1; }

walks_agree() {
    snmpwalk -v1 "${agent[@]}" .1 2>/dev/null | names >walked
    snmpbulkwalk -v2c "${agent[@]}" .1 | names >bulk
    [ "$(wc -l <walked)" -gt 150 ] && diff walked bulk
}
# The Wi-Fi module may come up between two walks.
walks_agree || walks_agree || walks_agree || fail "the walks differ"

expect 'INTEGER: 100' snmpget -v1 "${agent[@]}" $printer.11.1.1.9.1.1
expect 'No Such Instance' snmpget -v2c "${agent[@]}" 1.3.6.1.2.1.1.5.1
expect 'notWritable' snmpset -v2c "${agent[@]}" 1.3.6.1.2.1.1.5.0 s attic

order unload
order cartridge low
expect 'Tray empty' alerts
expect 'Toner low' alerts
expect 'INTEGER: 10$' snmpget -v1 "${agent[@]}" $printer.11.1.1.9.1.1
make_page Hello | nc -N localhost "$RAW_PORT"
expect 'Paper out' alerts
# hrPrinterDetectedErrorState: no paper, low toner; input tray empty.
expect '60 04' snmpget -v2c -Ox "${agent[@]}" 1.3.6.1.2.1.25.3.5.1.2.1

order load auto
expect 'Counter32: 1$' snmpget -v2c "${agent[@]}" $printer.10.2.1.4.1.1
