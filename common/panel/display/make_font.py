#!/usr/bin/env python3
"""Make the display's font from Debian's unifont.

The file has the number of letters; their codes in rising order, each with bit 31 set when the letter
takes two cells; and 32 bytes for each: the 16 rows of the left cell, then those of the right one.
"""
import struct
import sys

SCRIPTS = [(0x20, 0x6FF), (0x2010, 0x27BF), (0x3000, 0x30FF), (0x4E00, 0x9FFF), (0xFB50, 0xFDFF),
           (0xFE70, 0xFEFE), (0xFF01, 0xFFEF)]
ROWS = 16


def read_font(path):
    for line in open(path):
        code, rows = line.strip().split(":")
        code, rows = int(code, 16), bytes.fromhex(rows)
        if any(first <= code <= last for first, last in SCRIPTS):
            yield code, rows


def cells(rows):
    return rows + bytes(ROWS) if len(rows) == ROWS else rows[0::2] + rows[1::2]


def main():
    letters = sorted(read_font(sys.argv[1]))
    with open(sys.argv[2], "wb") as font:
        font.write(struct.pack("<I", len(letters)))
        font.write(b"".join(struct.pack("<I", code | (len(rows) > ROWS) << 31) for code, rows in letters))
        font.write(b"".join(cells(rows) for _, rows in letters))


if __name__ == "__main__":
    main()
