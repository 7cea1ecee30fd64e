"""Makes HP-GL/2's two stroke fonts from Hershey's simplex font:  make_stick_fonts.py FOLDER

languages/hpgl/labels/stick_fonts.cpp describes the files. Both hold Roman-8. A glyph is a list of
strokes here, in Hershey's units: x from the middle, y up from the baseline, capitals 21 high.
"""
import pathlib
import struct
import sys
import unicodedata

HERSHEY = pathlib.Path("/usr/share/hershey-fonts/futural.jhf")
CAP_HEIGHT, X_HEIGHT = 21, 14


def strokes(text):
    """Reads "x,y x,y / x,y x,y"."""
    return [[tuple(map(float, p.split(","))) for p in part.split()] for part in text.split("/")]


def placed(glyph, x=0, y=0, wide=1, high=1):
    return [[(px * wide + x, py * high + y) for px, py in stroke] for stroke in glyph]


def read_hershey():
    for code, line in enumerate(HERSHEY.read_text().splitlines()[:95], start=32):
        yield chr(code), [
            [(ord(x) - ord("R"), ord("[") - ord(y)) for x, y in zip(part[::2], part[1::2])]
            for part in line[10:].split(" R")
            if part
        ]


G = dict(read_hershey())
RING = strokes("0,0 -2,1 -2,3 0,4 2,3 2,1 0,0")
DOT = strokes("0,0 -1,1 0,2 1,1 0,0")

# They stand on a small letter.
ACCENTS = {
    "\u0300": strokes("-3,21 2,17"),
    "\u0301": strokes("3,21 -2,17"),
    "\u0302": strokes("-4,17 0,21 4,17"),
    "\u0303": strokes("-5,17 -3,20 -1,20 1,18 3,18 5,21"),
    "\u0308": placed(DOT, -3, 18) + placed(DOT, 3, 18),
    "\u030a": placed(RING, y=17),
    "\u030c": strokes("-4,21 0,17 4,21"),
    "\u0327": strokes("0,0 0,-2 2,-3 2,-5 -2,-6"),
}
POUND = strokes("6,18 4,21 0,21 -2,18 -2,5 -6,0 7,0")
CHEVRONS = strokes("-1,13 -6,8 -1,3 / 6,13 1,8 6,3")
HALF_S = strokes("4,19 2,21 -2,21 -4,19 -4,17 4,11 5,9 4,6 2,5")


def fraction(above, below):
    small = dict(wide=0.4, high=0.45)
    return placed(G[above], -5, 11.5, **small) + strokes("-6,0 6,21") + placed(G[below], 5, **small)


def ordinal(letter):
    return placed(G[letter], y=12, wide=0.65, high=0.65) + strokes("-4,8 4,8")


G |= {
    "ı": strokes("0,14 0,0"),
    "_": strokes("-8,-5 8,-5"),
    "[": strokes("4,25 -3,25 -3,-7 4,-7"),
    "]": strokes("-4,25 3,25 3,-7 -4,-7"),
    "^": strokes("-6,14 0,21 6,14"),
    "~": strokes("-8,8 -6,11 -3,12 3,8 6,9 8,12"),
    "´": ACCENTS["\u0301"],
    "ˋ": ACCENTS["\u0300"],
    "ˆ": ACCENTS["\u0302"],
    "¨": ACCENTS["\u0308"],
    "˜": ACCENTS["\u0303"],
    "¯": strokes("-8,24 8,24"),
    "—": strokes("-10,9 10,9"),
    "°": placed(RING, y=15, wide=1.5, high=1.5),
    "·": placed(DOT, y=9),
    "¡": placed(G["!"], y=X_HEIGHT, high=-1),
    "¿": placed(G["?"], y=X_HEIGHT, wide=-1, high=-1),
    "£": POUND + strokes("-6,11 3,11"),
    "₤": POUND + strokes("-6,13 3,13 / -6,9 3,9"),
    "¤": placed(G["o"], y=5, wide=0.75, high=0.75)
    + strokes("-7,17 -4,14 / 7,17 4,14 / -7,3 -4,6 / 7,3 4,6"),
    "¥": G["Y"] + strokes("-5,10 5,10 / -5,6 5,6"),
    "¢": G["c"] + strokes("1,18 1,-4"),
    "§": HALF_S + placed(HALF_S, y=18, wide=-1, high=-1),
    "ƒ": strokes("6,21 3,21 1,18 -1,-4 -3,-7 -6,-7 / -4,13 5,13"),
    "Ø": G["O"] + strokes("-8,-1 8,22"),
    "ø": G["o"] + strokes("-6,-1 7,15"),
    "Æ": strokes("-10,0 0,21 10,21 / 0,21 0,0 10,0 / 0,11 7,11 / -7,7 0,7"),
    "æ": placed(G["a"], -5, wide=0.8) + placed(G["e"], 5, wide=0.8),
    "ß": strokes("-6,0 -6,17 -4,20 0,21 3,20 4,17 3,14 -1,12 4,10 6,7 6,3 3,0 -1,0"),
    "Ð": G["D"] + strokes("-9,11 -1,11"),
    "ð": G["o"] + strokes("7,8 5,15 -1,21 / -1,16 6,20"),
    "Þ": strokes("-7,21 -7,0 / -7,16 3,16 6,14 7,11 6,7 3,5 -7,5"),
    "þ": G["p"] + strokes("-6,21 -6,14"),
    "µ": G["u"] + strokes("-5,4 -5,-7"),
    "¶": strokes("5,0 5,21 -2,21 -5,19 -6,16 -5,13 -2,11 1,11 / 1,21 1,0"),
    "¼": fraction("1", "4"),
    "½": fraction("1", "2"),
    "¾": fraction("3", "4"),
    "ª": ordinal("a"),
    "º": ordinal("o"),
    "«": CHEVRONS,
    "»": placed(CHEVRONS, wide=-1),
    "■": strokes("-5,5 5,5 5,15 -5,15 -5,5") + [[(x, 5), (x, 15)] for x in range(-4, 5)],
    "±": strokes("0,19 0,5 / -7,12 7,12 / -7,1 7,1"),
}


def parts_of(code):
    """The glyph of a Roman-8 code: a character, and its accent if it has one."""
    character = bytes([code]).decode("hp_roman8", "ignore")
    if character in G:
        return [G[character]]
    letter, *accent = unicodedata.normalize("NFD", character) or " "
    if not accent:
        return []
    rises = letter.isupper() and accent != ["\u0327"]
    return [G[letter.replace("i", "ı")], placed(ACCENTS[accent[0]], y=6 * rises)]


def x_range(glyph):
    xs = [x for stroke in glyph for x, _ in stroke] or [0]
    return min(xs), max(xs)


def fixed_font():
    cell = 32
    call, move, line, center, last = 0, 1, 2, 3, 0x100
    words, known = [], {}

    def word(kind, x, y):
        return kind | round(x + 12) << 2 | round(y + 12) << 9

    def index_of(glyph_words):
        key = tuple(glyph_words or [word(center, cell / 2, cell / 2)])
        if key not in known:
            known[key] = len(words)
            words.extend([*key[:-1], key[-1] | last])
        return known[key]

    # Wide characters are squeezed into the cell.
    def index_of_part(glyph):
        left, right = x_range(glyph)
        wide = cell / max(right - left, 16)
        fitted = placed(glyph, (cell - (left + right) * wide) / 2, 0, wide, cell / CAP_HEIGHT)
        return index_of([word(line if i else move, *p) for s in fitted for i, p in enumerate(s)])

    def index_of_code(code):
        parts = [index_of_part(part) for part in parts_of(code)]
        calls = [call | index // 128 << 2 | index % 128 << 9 for index in parts]
        return parts[0] if len(parts) == 1 else index_of(calls)

    table = [index_of_code(code) for code in range(256)]
    indexes = table[128:] + [0] * 128 + table[:128] + [0] * 128 + table
    return struct.pack(f"<3i{len(indexes) + len(words)}H", 4, cell, cell, *indexes, *words)


def proportional_font():
    pen_up_to, narrowest = 128, 4
    widths, offsets, programs = [], [0], b""
    for code in range(256):
        glyph = placed(sum(parts_of(code), []), wide=30 / 16, high=36 / CAP_HEIGHT)
        left, right = x_range(glyph)
        width = max(right - left, narrowest)
        widths.append(round(width) if glyph else 0)
        x = y = 0
        for n, stroke in enumerate(placed(glyph, (width - left - right) / 2)):
            programs += bytes([pen_up_to] if n else [])
            for to in stroke:
                programs += struct.pack("2b", round(to[0]) - x, round(to[1]) - y)
                x, y = map(round, to)
        offsets.append(len(programs))
    return bytes(512) + bytes(widths) + struct.pack("<257H", *offsets) + programs


folder = pathlib.Path(sys.argv[1])
(folder / "stkfont.fnt").write_bytes(fixed_font())
(folder / "pstkfnt.fnt").write_bytes(proportional_font())
