# For the scripts of client_test(), which get a running printer from scripts/with-printer.
set -euo pipefail
top=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"

fail() {
    echo "FAILED: $*" >&2
    exit 1
}

order() {
    "$PRINTER" --state "$PRINTER_STATE" --do "$*" >/dev/null
}

# expect PATTERN COMMAND... : its output must match, at the latest after some tries. It is left
# in $answer.
expect() {
    local pattern=$1
    shift
    for _ in $(seq 40); do
        answer=$("$@" 2>&1) || true
        ! grep -qE -- "$pattern" <<<"$answer" || return 0
        sleep 0.5
    done
    fail "$* doesn't say \"$pattern\", but: $answer"
}

# make_page TEXT : one page of A6 with that text, as URF.
make_page() {
    gs -q -r300 -sPAPERSIZE=a6 -sDEVICE=appleraster -dcupsColorSpace=18 -dcupsBitsPerColor=8 \
        -o "$work/page.tmp" -c "/Helvetica 24 selectfont 40 300 moveto ($1) show showpage" &>/dev/null
    cat "$work/page.tmp"
}

# expect_sheet FILE : one more sheet comes out, and equals the one in FILE, which the first call makes.
sheets=0
expect_sheet() {
    order wait $((++sheets))
    local sheet
    sheet=$PRINTER_STATE/sheets/$(printf 'sheet-%06d.png' "$sheets")
    [ -e "$1" ] || cp "$sheet" "$1"
    cmp "$1" "$sheet" || fail "sheet $sheets differs"
}
