#!/usr/bin/env bash
# Follows a service from its type to the printer's address, as an ordinary resolver would.
. "$(dirname "$0")/../../../../testing/client.sh"
ask() { dig +short +time=1 +tries=1 -p "$MDNS_PORT" @127.0.0.1 "$@"; }

expect '\._ipp\._tcp\.local\.$' ask _ipp._tcp.local PTR
instance=$answer
expect '"rp=ipp/print"' ask "$instance" TXT
expect '^0 0 631 ' ask "$instance" SRV
expect '^10\.0\.2\.15$' ask "${answer##* }" A
