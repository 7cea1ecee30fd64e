"""Makes the resident outline fonts from the fonts of Debian's packages:  make_fonts.py FOLDER

It writes the two font files and the catalogue that describes their fonts (see
resident_fonts.h), and the list of the bitmap font's characters. docs/fonts.md says which face
stands in for which typeface.
"""
import pathlib
import re
import struct
import sys

sys.path.append(str(pathlib.Path(__file__).parent.parent / "symbol_sets"))
import symbol_set_sources as sources

URW = pathlib.Path("/usr/share/fonts/opentype/urw-base35")
URW_METRICS = pathlib.Path("/usr/share/fonts/type1/urw-base35")
DEJAVU = pathlib.Path("/usr/share/fonts/truetype/dejavu")
EM = 2048
GROFF_EM = 26458  # devlj4's advances are those of this size, in 1/1200 inch; FRS_ADVANCE_EM
SHORT_POINT_EM = 26346  # the same size where a point is 1/72.307 inch
SHORT_POINT_TYPEFACES = {4099, 4101, 4102, 4113, 4116, 4140, 4148, 4168, 4197, 4297, 4362}
PICTURE_SETS = {16686: "19M", 45358: "19M", 31402: "579L", 45101: "14L"}
END = 0x100

# The faces of each file, in the order of their first use.
files = {"PCL_FFi.pfr": [], "plugin.pfr": []}


def face(name):
    """The initialiser of an FRSfaceID."""
    is_plugin = name.startswith("DejaVu")
    faces = files["plugin.pfr" if is_plugin else "PCL_FFi.pfr"]
    path = DEJAVU / f"{name}.ttf" if is_plugin else URW / f"{name}.otf"
    if path not in faces:
        faces.append(path)
    return f"{{{int(is_plugin)}, {faces.index(path)}}}"


def face_metrics(name):
    """Advance of the space, cap height and underline position, in thousandths of the em."""
    if name.startswith("DejaVu"):
        return 602 if "Mono" in name else 318, 729, -100
    text = (URW_METRICS / f"{name}.afm").read_text("latin-1")
    patterns = r"C 32 ; WX (\d+)", r"CapHeight (\d+)", r"UnderlinePosition (-?\d+)"
    return [int(found[1]) if (found := re.search(p, text)) else 0 for p in patterns]


def true_advances(groff_font):
    """By Unicode value. CG Times also has the characters of groff's special font."""
    sets, advances = sources.symbol_sets(), {}
    for font in [groff_font, "S"] if groff_font == "TR" else [groff_font]:
        for name, code, advance, value in sources.groff_glyphs(font):
            if value := sets.get(name, {}).get(code, value):
                advances.setdefault(value, advance)
    return advances


def picture_codes(typeface):
    """Where the face has the characters of a picture font."""
    if PICTURE_SETS[typeface] != "579L":
        return {value: code for code, value in sources.PICTURES.items()}
    text = (sources.DEVLJ4 / "generate/wingdings.map").read_text("latin-1")
    named = re.findall(r"^-1\s+(F0\w\w)\s+u([0-9A-F]{4})\b", text, re.M)
    return {int(code, 16): int(value, 16) for code, value in named} | WINGDINGS


# What groff has no Unicode value for, as far as DejaVu has something like it.
WINGDINGS = {0xf000 + code: value for code, value in sources.cells(
    0x28, "☎✆✉✉", 0x36, "⌛⌨", 0x3e, "✇✍✍✌", 0x45, "☜☞☝☟", 0x4a, "☺ ☹", 0x4e, "☠⚐⚑✈☼ ❄✝✞✝✠✡☪☯ ☸",
    0x6c, "●❍■□❑❑❒◆◆◆❖◆⌧ ⌘❀✿❝❞", 0x81, "①②③④⑤⑥⑦⑧⑨⑩ ❶❷❸❹❺❻❼❽❾❿", 0x9e, "·•▪○○○◉◎❍▪◻ ✦★✶✴✹✵",
    0xd5, "⌫⌦ ➢", 0xdf, "←→↑↓↖↗↙↘←➔↑↓↖↗↙↘⇦⇨⇧⇩⬄⇳⬁⬀⬃⬂▭▫✗✓☒☑").items()}


def glyph_table(number, typeface, groff_font):
    advances = true_advances(groff_font) if groff_font else {}
    codes = picture_codes(typeface) if typeface in PICTURE_SETS else {}
    rows = [f"{{{value}, {codes.get(value, value)}, {advances.get(value, 0)}}}"
            for value in sorted(advances | codes)]
    if not rows:
        return "", "{}"
    return f"constexpr FRSresidentGlyph glyphs_{number}[] = {{{', '.join(rows)}}};", f"glyphs_{number}"


def pitch(typeface, face_name, groff_font):
    """The advance of the space. The font store scales it with the typeface's own point."""
    if typeface == 4099:
        return 1229
    if not groff_font:
        return round(face_metrics(face_name)[0] * EM / 1000)
    space = int(re.search(r"spacewidth (\d+)", (sources.DEVLJ4 / groff_font).read_text("latin-1"))[1])
    return round(space * EM / (SHORT_POINT_EM if typeface in SHORT_POINT_TYPEFACES else GROFF_EM))


def describe(number, row):
    """The glyph table and the initialiser of an FRSresidentFont."""
    pcl_name, xl_name, typeface, style, weight, face_name, groff_font, traits, search = row
    typeface, weight, traits = int(typeface), int(weight), traits.split()
    table, glyphs = glyph_table(number, typeface, groff_font)
    _, cap_height, underline = (round(v * EM / 1000) for v in face_metrics(face_name))
    fallback = "DejaVuSansMono" if "fixed" in traits else "DejaVuSans"
    fallback += "-Bold" if weight > 1 else ""
    symbol_set = f'PDIparseSymbolSet("{PICTURE_SETS[typeface]}")' if typeface in PICTURE_SETS else 0
    flags = {"monospaced": "fixed" in traits, "serif": "serif" in traits,
             "points72": typeface not in SHORT_POINT_TYPEFACES, "slanted": "slanted" in traits,
             "scriptOnly": "script" in traits}
    faces = ", ".join(map(face, [face_name, fallback, "DejaVuSans"]))
    return table, (
        f'{{.pclName = "{pcl_name:16}", .xlName = "{xl_name or pcl_name:16}", .faceName = "{face_name}", '
        f".typeface = {typeface}, .style = {style}, .weight = {weight}, .symbolSet = {symbol_set}, "
        f".pitch = {pitch(typeface, face_name, groff_font)}, .capHeight = {cap_height}, "
        f".underline = {underline}, "
        + "".join(f".{name} = {str(value).lower()}, " for name, value in flags.items())
        + f".nextSearch = {search or END}, .faces = {{{{{faces}}}}}, .glyphs = {glyphs}}}")


def catalogue():
    text = (pathlib.Path(__file__).parent / "catalogue.txt").read_text()
    tables, arrays, number = [], [], 0
    for name, part in zip(("resident_fonts", "search_fonts"), text.split("\n---\n")):
        fonts = []
        for line in part.splitlines():
            if line and not line.startswith("#"):
                table, font = describe(number, [cell.strip() for cell in line.split("|")])
                tables.append(table)
                fonts.append(font)
                number += 1
        arrays.append(f"constexpr FRSresidentFont {name}[] = {{\n" + ",\n".join(fonts) + "};")
    return "\n".join(tables + arrays) + "\n"


def font_file(paths):
    faces = [path.read_bytes() for path in paths]
    head = b"PFRc" + struct.pack(">H", len(faces)) + b"\r\n"
    offset = len(head) + 8 * len(faces)
    for data in faces:
        head += struct.pack(">II", offset, len(data))
        offset += len(data)
    return head + b"".join(faces) + (offset + 8).to_bytes(3, "big") + b"$PFR$"


def main(folder):
    (folder / "catalogue.inc").write_text(catalogue())
    (folder / "bitmap_characters.txt").write_text(" ".join(map(str, sources.internal_set())))
    for name, paths in files.items():
        (folder / name).write_bytes(font_file(paths))


main(pathlib.Path(sys.argv[1]))
