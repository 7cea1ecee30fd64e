"""Jobs whose pages show who they are, so that every sheet and every scan can be accounted for.

A page has a bar code with the job's number and its own. On paper, the bars go from left to right.
"""
import itertools
import pathlib
import random
import subprocess
import tempfile

from PIL import Image, ImageDraw, ImageOps

BITS = 32  # of a bar code: a black bar, job (16), page (4), their remainder by 251 (10), a black bar
PHOTOS = "photographs"  # a long document, which needs much memory
GHOSTSCRIPT = {
    "URF": "-r300 -sDEVICE=appleraster -dcupsColorSpace=18 -dcupsBitsPerColor=8",
    "RGB URF": "-r300 -sDEVICE=appleraster -dcupsColorSpace=19 -dcupsBitsPerColor=8",
    "PWG": "-r600 -sDEVICE=pwgraster -dcupsColorSpace=18 -dcupsBitsPerColor=8",
    "CUPS": "-r300 -sDEVICE=cups -dcupsColorSpace=3 -dcupsBitsPerColor=1",
    "JPEG": "-r150 -sDEVICE=jpeg",
}
FORMATS = [*GHOSTSCRIPT, "ZjStream"]
GHOSTSCRIPT[PHOTOS] = GHOSTSCRIPT["URF"]


def bar_code(job, page):
    value = job << 4 | page
    return f"1{value:020b}{value % 251:010b}1"


def read_bar_code(file):
    """Return (job, page), or None for a sheet without a code."""
    with Image.open(file) as picture:
        return find_bar_code(picture)


def find_bar_code(picture):
    column = picture.crop((picture.width // 2, 0, picture.width // 2 + 8, picture.height))
    ink = ImageOps.invert(column.convert("L")).reduce(8).point(lambda level: 255 * (level > 127))
    _, top, _, bottom = ink.getbbox() or (0, 0, 0, 1)
    bits = "".join("1" if ink.getpixel((0, int(top + (bit + 0.5) * (bottom - top) / BITS))) else "0"
                   for bit in range(BITS))
    found = divmod(int(bits[1:21], 2), 16)
    return found if bar_code(*found) == bits else None


def draw_page(job, page):
    """A sheet of A4 with its bar code, at 150 dpi."""
    left, right, top, bar = 240, 1000, 350, 32
    paper = Image.new("L", (1240, 1754), 255)
    for at, bit in enumerate(bar_code(job, page)):
        start = top + at * bar
        ImageDraw.Draw(paper).rectangle((left, start, right, start + bar - 1), 255 * (bit == "0"))
    return paper


def draw_photograph(job, page):
    """The same, with pictures that don't compress on both sides."""
    paper, size = draw_page(job, page), (540, 1754)
    for left in 0, paper.width - size[0]:
        paper.paste(Image.effect_noise((size[0] // 2, size[1] // 2), 60).resize(size), (left, 0))
    return paper


class Job:
    numbers = itertools.count(1)

    def __init__(self, port, formats=FORMATS):
        self.number, self.port, self.format = next(self.numbers), port, random.choice(formats)
        self.pages = {"JPEG": 1, PHOTOS: 15}.get(self.format) or random.randint(1, 4)
        self.sets = 1
        self.is_whole = True  # neither cancelled nor cut off
        self.met_outage = False  # so it may have been cut off

    def must_be_whole(self):
        return self.is_whole and not self.met_outage

    def data(self):
        if self.format == PHOTOS:
            first, *others = [draw_photograph(self.number, page) for page in range(self.pages)]
            with tempfile.NamedTemporaryFile(suffix=".pdf") as file:
                first.save(file.name, save_all=True, append_images=others, resolution=150)
                return self.make_raster(file.name)
        source = "%!PS\n<< /PageSize [420 595] >> setpagedevice\n"
        for page in range(self.pages):
            source += "".join(f"60 {530 - 15 * at} 300 15 rectfill\n" for at, bit in
                              enumerate(bar_code(self.number, page)) if bit == "1") + "showpage\n"
        if self.format == "ZjStream":
            return subprocess.check_output("foo2zjs-wrapper -z2 -P -L0 -p11".split(),
                                           input=source.encode())
        return self.make_raster("-", source.encode())

    def make_raster(self, source, typed=None):
        with tempfile.NamedTemporaryFile() as file:
            subprocess.run(["gs", "-q", *GHOSTSCRIPT[self.format].split(), "-o", file.name, source],
                           input=typed, capture_output=True, check=True)
            return pathlib.Path(file.name).read_bytes()

    def __repr__(self):
        return f"job {self.number} ({self.format} over {self.port}, {self.pages} pages)"


class Document(Job):
    """A job whose pages are pictures on paper, to be scanned or copied."""

    def __init__(self, port, source):
        super().__init__(port, [source])
        self.pages = 1 if source == "glass" else random.randint(1, 4)
        self.found = []  # the bar codes of its scans

    draw_page = staticmethod(draw_page)

    def draw(self, folder):
        """Return the files of the pages."""
        files = []
        for page in range(self.pages):
            files.append(f"{folder}/{self.number}-{page}.png")
            self.draw_page(self.number, page).save(files[-1], dpi=(150, 150), compress_level=1)
        return files


class Pictures(Document):
    """Copied in two sets, these fill half of the memory that pages can have."""
    draw_page = staticmethod(draw_photograph)

    def __init__(self, port):
        super().__init__(port, "feeder")
        self.pages, self.sets = 15, 2
