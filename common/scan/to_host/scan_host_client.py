#!/usr/bin/python3
"""A computer's program scans the running printer's glass and feeder, over TCP and USB.

    scripts/with-printer PRINTER -- common/scan/to_host/scan_host_client.py
"""
import os
import pathlib
import sys
import tempfile
import unittest

from PIL import Image

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[3] / "scripts"))
from client import RunningPrinter, comes_true
from scan_host import COLOUR_DATA, GREY_DATA, ScanFailed, ScanHost, TcpChannel, UsbChannel

GLASS, FEEDER = 1 << 8, 2 << 8  # in a job's flags
DPI = 75
COLOURS = [(200, 40, 40), (40, 160, 60), (50, 60, 200), (230, 200, 40)]  # a quarter of a sheet each


def make_sheet(path, colours):
    sheet = Image.new("RGB", (638, 825))
    for i, colour in enumerate(colours):
        sheet.paste(colour, (319 * (i % 2), 412 * (i // 2), 638, 825))
    sheet.save(path, dpi=(DPI, DPI))
    return str(path)


class ScanHostTest(unittest.TestCase):
    def setUp(self):
        self.printer = RunningPrinter(os.environ["PRINTER_STATE"])
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = pathlib.Path(folder.name)

    def scan(self, channel, **settings):
        with channel(self.printer) as connection:
            host = ScanHost(connection)
            host.lock()
            chosen = {"resolution": DPI, "remote_scan": 0, "scan_type": 1, "data_type": COLOUR_DATA, "flags": GLASS}
            try:
                return [page.image for page in host.scan(**chosen | settings)]
            finally:
                host.release()

    def assert_shows(self, page, colours):
        for i, colour in enumerate(colours):
            seen = page.getpixel((160 + 319 * (i % 2), 206 + 412 * (i // 2)))
            if page.mode == "L":
                seen, colour = [seen], colour[1:2]  # the scanner's light is green then
            self.assertLess(max(abs(a - b) for a, b in zip(seen, colour)), 25, f"{seen} is not {colour}")

    def test_glass(self):
        self.printer.order("glass " + make_sheet(self.folder / "glass.png", COLOURS))
        for channel in TcpChannel, UsbChannel:
            for settings in {}, {"remote_scan": 1}, {"scan_type": 0, "data_type": GREY_DATA}:
                with self.subTest(channel=channel.__name__, **settings):
                    [page] = self.scan(channel, **settings)
                    self.assert_shows(page, COLOURS)

    def test_feeder(self):
        turned = [COLOURS[i:] + COLOURS[:i] for i in range(3)]
        sheets = [make_sheet(self.folder / f"{i}.png", colours) for i, colours in enumerate(turned)]
        self.printer.order("feeder " + " ".join(sheets))
        pages = []

        def takes_paper():  # the printer notices it after a moment
            try:
                pages.extend(self.scan(TcpChannel, flags=FEEDER))
            except ScanFailed:
                pass
            return pages

        self.assertTrue(comes_true(takes_paper))
        self.assertEqual(len(pages), len(turned))
        for page, colours in zip(pages, turned):
            self.assert_shows(page, colours)

    def test_empty_feeder(self):
        self.printer.order("feeder empty")
        with self.assertRaisesRegex(ScanFailed, "the feeder took no sheet"):
            self.scan(TcpChannel, flags=FEEDER)


unittest.main()
