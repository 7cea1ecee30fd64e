#!/usr/bin/python3
"""Scans of real pages arrive in a mailbox and on an FTP server, and what goes wrong is reported.

    scripts/with-printer PRINTER --network nat -- common/scan/to_file/scan_to_file_client.py
"""
import os
import pathlib
import sys
import tempfile
import unittest

from PIL import Image

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[3] / "scripts"))
from client import RunningPrinter, wait_for
from real_servers import FtpFolder, Mailbox, pages_in
from scan_servers import PASSWORD, SMTP_PASSWORD, THIS_COMPUTER, save_address, set_mail_server

TYPES = {"tiff": 0, "jpg": 1, "pdf": 2}
FTP, CONTACT, GROUP = 1, 2, 3
COLOURS = [(200, 40, 40), (40, 160, 60), (50, 60, 180), (128, 128, 128)]

printer = RunningPrinter(os.environ["PRINTER_STATE"])
work = pathlib.Path(tempfile.mkdtemp())


def make_page(number):
    """A4 in four colours, which each page has in another order."""
    page = Image.new("RGB", (827, 1169))
    for quarter in range(4):
        page.paste(COLOURS[(quarter + number) % 4], (quarter % 2 * 413, quarter // 2 * 584, 827, 1169))
    page.save(file := work / f"page{number}.png", dpi=(100, 100))
    return file


def make_noise():
    """A page that no compression makes smaller: over 4 MB at 300 dpi, over 14 MB at 600."""
    Image.frombytes("L", (827, 1169), os.urandom(827 * 1169)).save(file := work / "noise.png", dpi=(100, 100))
    return file


def colours_in(page):
    """Of its quarters."""
    middle = page.convert("RGB").resize((4, 4), Image.BOX)
    return [middle.getpixel((x, y)) for y in (0, 3) for x in (0, 3)]


class ScansToFiles(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.mailbox, cls.folder = Mailbox(), FtpFolder(work / "ftp")
        set_mail_server(printer, cls.mailbox.port)
        printer.command(f"http password {PASSWORD}")
        server = {"server": f"{THIS_COMPUTER}/scans", "port": cls.folder.port, "user": "ann"}
        save_address(printer, "contact", name="Ann", email="ann@example.org")
        save_address(printer, "contact", name="Bob", email="bob@example.org")
        save_address(printer, "group", name="Both", member=["ann@example.org", "bob@example.org"])
        save_address(printer, "ftp", name="Files", password=PASSWORD, **server)
        save_address(printer, "ftp", name="Locked", password="wrong", **server)

    @classmethod
    def tearDownClass(cls):
        cls.mailbox.stop()
        cls.folder.stop()

    def setUp(self):
        self.mailbox.mails.clear()
        self.mailbox.refusal = None

    def scan(self, kind, mode, name, dpi=75, colour="color", end="(email|FTP) send complete"):
        start = f"catch {{s2f /tmp 75 {dpi} {colour} {TYPES[kind]} {mode} {name}}}"
        printer.matched = len(printer.console())
        wait_for(lambda: "Fail to start" not in printer.command(start), "the last job's end")
        printer.expect(end)
        wait_for(lambda: "image_t" not in printer.command("puts [ls /tmp]"), "an empty /tmp")

    def expect_pages(self, files, numbers, dpi=75, mode="RGB"):
        pages = [page for name, data in files for page in pages_in(name, data)]
        self.assertEqual(len(pages), len(numbers))
        for page, number in zip(pages, numbers):
            self.assertEqual(page.mode, mode)
            self.assertAlmostEqual(page.width / dpi, 8.2, delta=0.1)
            self.assertAlmostEqual(page.height / dpi, 11.7, delta=0.1)
            if mode == "RGB":
                for quarter, found in enumerate(colours_in(page)):
                    wanted = COLOURS[(quarter + number) % 4]
                    self.assertTrue(all(abs(a - b) < 40 for a, b in zip(found, wanted)), (found, wanted))

    def test_a_page_from_the_glass_arrives_in_each_format(self):
        printer.order(f"glass {make_page(0)}")
        for kind in TYPES:
            with self.subTest(kind):
                self.scan(kind, FTP, "Files")
                self.expect_pages(self.folder.take_files(), [0])
                self.scan(kind, CONTACT, "Ann")
                self.expect_pages(self.mailbox.files(), [0])
                self.mailbox.mails.clear()
        self.scan("jpg", GROUP, "Both", dpi=300, colour="mono")
        self.assertEqual(self.mailbox.mails[0].rcpt_tos, ["ann@example.org", "bob@example.org"])
        self.expect_pages(self.mailbox.files(), [0], dpi=300, mode="L")

    def test_the_feeders_sheets_arrive_in_their_order(self):
        sheets = " ".join(str(make_page(number)) for number in range(3))
        printer.order("feeder " + sheets)
        self.scan("pdf", CONTACT, "Ann")
        self.expect_pages(self.mailbox.files(), [0, 1, 2])
        printer.order("feeder " + sheets)
        self.scan("jpg", FTP, "Files")
        self.expect_pages(self.folder.take_files(), [0, 1, 2])

    def test_no_mail_is_longer_than_ten_megabytes(self):
        noise = make_noise()
        printer.order(f"feeder {noise} {noise} {noise}")
        self.scan("pdf", CONTACT, "Ann", dpi=300, colour="mono")
        for mail, pages in zip(self.mailbox.mails, ([0, 1], [2]), strict=True):
            self.expect_pages(self.mailbox.files(mail), pages, dpi=300, mode="L")
        self.mailbox.mails.clear()
        printer.order(f"glass {noise}")
        self.scan("jpg", CONTACT, "Ann", dpi=600, colour="mono", end="file size over")
        self.assertEqual(self.mailbox.mails, [])

    def test_refusals_are_reported(self):
        self.mailbox.refusal = "552 Too large"
        self.scan("jpg", CONTACT, "Ann", end=r"server size too small")
        self.mailbox.refusal = "452 Full"
        self.scan("jpg", CONTACT, "Ann", end=r"email send error")
        self.scan("jpg", FTP, "Locked", end=r"FTP send error")
        printer.command(f"oid set {SMTP_PASSWORD:#x} 0 wrong")
        self.addCleanup(set_mail_server, printer, self.mailbox.port)
        self.scan("jpg", CONTACT, "Ann", end=r"user or password")
        self.assertEqual(self.mailbox.mails + self.folder.take_files(), [])


unittest.main()
