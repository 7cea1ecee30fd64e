#!/usr/bin/env bash
# Copies a chart from the glass and from the feeder, and compares the sheets with it.
#
#     scripts/with-printer PRINTER -- common/copy/application/copy_client.sh
. "$(dirname "$0")/../../../testing/client.sh"

compare=$top/scripts/compare-copy

type_line() {
    echo "$1" >"$PRINTER_STATE/keyboard"
}

# expect_copy CHART PERCENT : one more sheet comes out, and is a copy of the chart.
expect_copy() {
    order wait $((++sheets))
    "$compare" "$1" "$PRINTER_STATE/sheets/$(printf 'sheet-%06d.png' $sheets)" "$2" ||
        fail "sheet $sheets isn't like $1"
}

for number in 1 2; do
    "$compare" chart $number.png $number
done

order "glass $PWD/1.png"
type_line "copy job"
expect_copy 1.png 100
type_line "copy quality text"
type_line "copy resize 50"
type_line "copy job"
expect_copy 1.png 50
type_line "copy quality mixed"
type_line "copy resize 150"
type_line "copy job"
expect_copy 1.png 150

order "feeder $PWD/1.png $PWD/2.png"
type_line "copy nvram reset"
type_line "copy numcopies 2"
type_line "copy collate on"
type_line "copy job"
for number in 1 2 1 2; do
    expect_copy $number.png 100
done
