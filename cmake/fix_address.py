"""Fix a library to the address that it was linked for: the loader then needn't write its pointers.

The sanitizers alone bring a million of them, which would take each test program 0.3 s.
"""
import struct
import sys

DYNAMIC = 2  # a segment's type
RELA, RELA_SIZE, RELA_COUNT = 7, 8, 0x6FFFFFF9  # its entries for the table of what the loader writes
RECORD_SIZE = 24

with open(sys.argv[1], "r+b") as library:
    header = library.read(64)
    segments, = struct.unpack_from("<Q", header, 32)
    segment_size, segment_count = struct.unpack_from("<HH", header, 54)
    for at in range(segment_count):
        library.seek(segments + at * segment_size)
        kind, _, start, _, _, size = struct.unpack("<IIQQQQ", library.read(40))
        if kind == DYNAMIC:
            break
    library.seek(start)
    entries = list(struct.iter_unpack("<QQ", library.read(size)))
    count = dict(entries)[RELA_COUNT]  # of plain pointers, which stand first
    changes = {RELA: count * RECORD_SIZE, RELA_SIZE: -count * RECORD_SIZE, RELA_COUNT: -count}
    library.seek(start)
    library.write(b"".join(struct.pack("<QQ", tag, value + changes.get(tag, 0)) for tag, value in entries))
