"""Collects the PCL symbol sets from iconv, xfonts-encodings, groff's devlj4 and the tables below.

As a program it writes the C++ tables:  symbol_set_sources.py OUTPUT
"""
import functools
import gzip
import pathlib
import re
import subprocess
import sys

DEVLJ4 = pathlib.Path("/usr/share/groff/current/font/devlj4")
ENCODINGS = pathlib.Path("/usr/share/fonts/X11/encodings")
UNDEFINED, BLANK = 0x10000, 0x10020
INTERNAL_SIZE = 419


def iconv(charset, codes=range(32, 256)):
    """Code to Unicode, without control characters. Each code gets a line of its own."""
    text = subprocess.run(["iconv", "-c", "-f", charset, "-t", "UTF-8"], capture_output=True,
                          input=b"\n".join(bytes([code]) for code in codes)).stdout.decode()
    lines = text.split("\n")
    if len(lines) != len(codes):
        sys.exit(f"iconv doesn't know {charset}")
    return {code: ord(line) for code, line in zip(codes, lines)
            if len(line) == 1 and not 0x7f <= ord(line) < 0xa0 and line >= " "}


def x11(name):
    text = gzip.decompress((ENCODINGS / f"{name}.enc.gz").read_bytes()).decode("latin-1")
    pairs = re.findall(r"^0x(\w+)\s+0x(\w+)", text.split("STARTMAPPING unicode")[1], re.M)
    return {int(code, 16): int(value, 16) for code, value in reversed(pairs)}


def cells(*runs):
    """From first codes, each followed by its characters. A blank leaves a code out."""
    return {first + i: ord(c) for first, text in zip(runs[::2], runs[1::2])
            for i, c in enumerate(text) if c != " "}


@functools.cache
def msl_to_unicode():
    numbers = {0: 0x20}
    for name in ("text.map", "special.map"):
        text = (DEVLJ4 / "generate" / name).read_text("latin-1")
        for number, value in re.findall(r"^(\d+)\s+([0-9A-F]{4})\b", text, re.M):
            numbers.setdefault(int(number), int(value, 16))
    return numbers


@functools.cache
def groff_glyphs(font):
    """The glyphs of a devlj4 font: symbol set, code, advance, and Unicode value or None."""
    glyphs = []
    line = r"^\S+\t(\d+)\S*\t\d\t(\d+)\t-- (?:MSL +(\d+)|(?:HP PUA )?U\+(\w+))"
    for advance, code, msl, value in re.findall(line, (DEVLJ4 / font).read_text("latin-1"), re.M):
        value = int(value, 16) if value else msl_to_unicode().get(int(msl))
        symbol_set, code = divmod(int(code), 256)
        glyphs.append((f"{symbol_set // 32}{chr(symbol_set % 32 + 64)}", code, int(advance), value))
    return glyphs


def groff(symbol_set):
    """The cells that groff uses, except those with a private-use value."""
    return {code: value for font in ("TR", "S", "AR") for name, code, _, value in groff_glyphs(font)
            if name == symbol_set and value and not 0xe000 <= value < 0xf900}


ASCII = {code: code for code in range(32, 127)}
QUOTES = cells(39, "’", 96, "‘")
SHADE = cells(127, "▒")
PC_CONTROLS = cells(1, "☺☻♥♦♣♠●◘○◙♂♀♪♫☼►◄↕‼¶§▬↨↑↓→←∟↔▲▼", 127, "⌂")
HEBREW = "".join(map(chr, range(0x5d0, 0x5eb)))
PICTURES = {code: 0xf000 + code for code in [*range(33, 127), *range(128, 256)]}

DESKTOP = cells(161, "¶§†‡©®™℅¢–—…ﬁﬂ “”µ‰•●◦○▪■▫□'¬¦‗−±×÷°′″¼½¾¹²³∕",
                208, "‹›«»‚„·¡¿₧ℓ£¥¤ƒßªºæÆðÐĳĲłŁœŒøØþÞ´`ˆ¨˜ˇ˘˝˚˙¯¸˛·ı")
PUBLISHING = cells(33, "¹″³", 39, "′", 44, "„", 64, "²", 77, "—–Œ", 83, "Š™", 89, "ŸŽ", 95, "‗",
                   111, "œ", 115, "š", 122, "ž", 169, "ﬁﬂ")
MATH = cells(33, "√′″", 39, "′()", 44, ",", 46, "./0123456789", 59, "ϵ<", 62, ">", 95, "_",
             175, "⏐‾", 203, "•", 206, "†‡", 208, "¯", 224, "⎡⎣⎧⎨⎩", 230, "⎮", 232, "⎷", 236, "∠",
             240, "⎤⎦⎫⎬⎭⎪", 247, "‾")
SYMBOL_PIECES = cells(96, "‾", 189, "│─", 210, "®©™", 226, "®©™", 230, "⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪", 244, "⎮",
                      246, "⎞⎟⎠⎤⎥⎦⎫⎬⎭")

ISO = {"0N": 1, "2N": 2, "4N": 4, "10N": 5, "11N": 6, "12N": 7, "7H": 8, "5N": 9, "6N": 10, "9N": 15}
NATIONAL = {"1E": "GB", "0S": "SE2", "0I": "IT", "2S": "ES", "1G": "DE", "0D": "NO", "1F": "FR"}
PC = {"10U": 437, "12U": 850, "17U": 852, "26U": 775, "13U": 858, "3R": 866, "14R": 1125,
      "12G": 737, "10G": 851, "15H": 862, "15Q": 862, "10V": 864}
WINDOWS = {"9E": 1250, "9R": 1251, "19U": 1252, "9G": 1253, "5T": 1254, "9V": 1256, "19L": 1257}


@functools.cache
def symbol_sets():
    """For each set, such as "8U", the Unicode values of its codes."""
    sets = {name: iconv(f"ISO-8859-{part}") | SHADE for name, part in ISO.items()}
    sets |= {name: iconv(f"ISO646-{land}") | SHADE for name, land in NATIONAL.items()}
    sets |= {name: iconv(f"CP{page}") | PC_CONTROLS for name, page in PC.items()}
    sets |= {name: iconv(f"CP{page}") | SHADE for name, page in WINDOWS.items()}
    minus = cells(246, "−")  # iconv has an em dash, but plotutils signs its numbers with it
    roman8 = iconv("HP-ROMAN8") | QUOTES | SHADE | minus
    return sets | {
        "8U": roman8,
        "4U": iconv("HP-ROMAN9") | QUOTES | SHADE | cells(186, "€"),  # iconv has the ECU sign
        "0E": {code - 128: value for code, value in roman8.items() if code > 160},
        "0U": ASCII | QUOTES | SHADE,
        "1U": ASCII | SHADE | cells(34, "″", 39, "′", 60, "‗", 62, "¢", 92, "®", 94, "©", 96, "°",
                                    123, "§¶†™"),
        "9U": sets["0N"] | cells(145, "‘’"),
        "11U": sets["10U"] | cells(155, "ø ØĿŀ", 166, "õÕ ãÃℓŉ ³¤"),
        "9T": sets["10U"] | cells(141, "ı", 152, "İ", 158, "Şş", 166, "Ğğ"),
        "9J": iconv("IBM1004"),
        "12J": iconv("MACINTOSH"),
        "10J": ASCII | x11("adobe-standard") | QUOTES | cells(169, "'"),
        "7J": ASCII | QUOTES | DESKTOP | groff("7J"),
        "6J": PUBLISHING | groff("6J"),
        "8M": groff("8M") | MATH,
        "5M": x11("adobe-symbol") | SYMBOL_PIECES | groff("5M"),
        "15U": groff("15U"),
        "8G": iconv("HP-GREEK8"),
        "0H": ASCII | cells(96, HEBREW),
        "8H": ASCII | cells(224, HEBREW),
        "8V": sets["11N"],
        "18N": iconv("ISO-8859-1"),
        "19M": PICTURES,
        "14L": PICTURES,
        "579L": PICTURES,
    }


def translation(name):
    """All 256 codes. An empty cell is a blank, unless its code is a control code."""
    table = symbol_sets()[name]
    prints_c1 = any(code in table for code in range(128, 160))
    controls = [*range(32), *([] if prints_c1 else range(128, 160))]
    values = [table.get(code, UNDEFINED if code in controls else BLANK) for code in range(256)]
    return [BLANK if value in (0x20, 0xa0) else 0x2d if value == 0xad else value for value in values]


def internal_set():
    """The blank, and as many characters of the bitmap font's sets as fit, the common ones first."""
    order = "8U 0N 10U 11U 12U 1U 9N 4U 13U 2N 5N 6N 4N".split() + list(NATIONAL) + ["10N"]
    values = dict.fromkeys(v for name in order for v in translation(name) if v < UNDEFINED)
    return [0x20] + sorted(list(values)[:INTERNAL_SIZE - 1])


def main(output):
    def numbers(values):
        return "{" + ", ".join(map(hex, values)) + "}"

    lines = [f"constexpr PDItranslation set_{name} = {numbers(translation(name))};"
             for name in symbol_sets()]
    lines.append(f"constexpr std::array<std::uint16_t, CsetSize> internal_set = "
                 f"{numbers(internal_set())};")
    pairs = ", ".join(map(numbers, sorted(msl_to_unicode().items())))
    lines.append(f"constexpr msl_character msl_characters[] = {{{pairs}}};")
    pathlib.Path(output).write_text("\n".join(lines) + "\n")


if __name__ == "__main__":
    main(sys.argv[1])
