"""The person who stands at the scanner: scans and copies one document after another, by every way.

Some documents meet a mishap: somebody cancels, or the feeder jams or is opened.
"""
import contextlib
import functools
import io
import random
import tempfile
import threading
import time
from http.client import HTTPException

import wsd_peer
from PIL import Image

from client import PATIENCE, comes_true, wait_for, without_notices
from real_servers import FtpFolder, Mailbox, pages_in
from scan_host import COLOUR_DATA, GREY_DATA, ScanFailed, ScanHost, TcpChannel, UsbChannel
from scan_servers import PASSWORD, THIS_COMPUTER, save_address, set_mail_server
from soak_pages import Document, Pictures, find_bar_code

SOURCES = {"glass": ("Platen", "Platen", 1 << 8), "feeder": ("Feeder", "ADF", 2 << 8)}  # eSCL, WSD, program
COPY_OF_PICTURES = "copy of pictures"
LOST = OSError, HTTPException, wsd_peer.Fault, ScanFailed  # how a client notices that its scan has ended


class ScannerUser:
    def __init__(self, printer, usb_cable):
        self.printer, self.usb_cable = printer, usb_cable
        self.documents = []
        # Each begins a scan, and returns what cancels it and what waits for its end.
        self.ways = {
            "eSCL": self.scan_by_escl, "WSD scan": self.scan_by_wsd, "copy": self.copy,
            COPY_OF_PICTURES: self.copy_pictures,
            "scan over TCP": functools.partial(self.scan_by_program, TcpChannel),
            "scan over USB": functools.partial(self.scan_by_program, UsbChannel),
        }
        self.add_destinations()

    def add_destinations(self):
        mailbox, folder = Mailbox(), FtpFolder(self.printer.state / "ftp")
        set_mail_server(self.printer, mailbox.port)
        self.printer.command(f"http password {PASSWORD}")
        save_address(self.printer, "contact", name="Ann", email="ann@example.org")
        save_address(self.printer, "ftp", name="Files", server=f"{THIS_COMPUTER}/scans", port=folder.port, user="ann",
                     password=PASSWORD)
        self.ways |= {"e-mail": functools.partial(self.send, mailbox, 2, "Ann"),
                      "FTP": functools.partial(self.send, folder, 1, "Files")}

    def copies(self):
        return [document for document in self.documents if document.port.startswith("copy")]

    def scans(self):
        return [document for document in self.documents if not document.port.startswith("copy")]

    def use(self):
        document = self.place(random.choice([*self.ways]), is_whole=random.random() > 0.3)
        try:
            self.scan(document)
        finally:
            self.tidy_up()

    def scan(self, document):
        cancel, finish = self.ways[document.port](document)
        if document.is_whole:
            return finish()
        mishap = threading.Timer(random.random() * 3, self.choose_mishap(document, cancel))
        mishap.start()
        with contextlib.suppress(*LOST):
            finish()
        mishap.join()

    def place(self, way, is_whole=True):
        document = Pictures(way) if way == COPY_OF_PICTURES else Document(way, random.choice([*SOURCES]))
        document.is_whole = is_whole or document.sets > 1
        self.documents.append(document)
        # After a cancelled scan, the feeder first throws out all that lies in it.
        self.wait_for_scanner(b">Idle<", "the scanner to rest")
        with tempfile.TemporaryDirectory() as folder:
            self.printer.order(" ".join([document.format, *document.draw(folder)]))
        if document.format == "feeder":
            self.wait_for_scanner(b"ScannerAdfLoaded", "the feeder to feel its paper")
        return document

    def wait_for_scanner(self, status, what):
        wait_for(lambda: status in self.printer.escl_request("GET", "/eSCL/ScannerStatus")[2], what, PATIENCE)

    def choose_mishap(self, document, cancel):
        def try_to_cancel():
            with contextlib.suppress(*LOST):  # the scan may be over
                cancel()
        mishaps = [try_to_cancel]
        if document.format == "feeder":
            mishaps += [functools.partial(self.printer.order, "jam feeder"), self.open_feeder]
        return random.choice(mishaps)

    def open_feeder(self):
        self.printer.order("open feeder")
        time.sleep(random.random())
        self.printer.order("close feeder")

    def take_page(self, document, picture):
        document.found.append(code := find_bar_code(picture))
        if not code:
            picture.save(self.printer.state / f"unreadable-{document.number}-{len(document.found)}.png")

    def tidy_up(self):
        self.printer.order("feeder empty")
        self.printer.order("clear")

    # --- the ways

    def scan_by_escl(self, document):
        job = self.printer.escl_job(SOURCES[document.format][0], random.random() < 0.5,
                                    random.choice([150, 200, 300]))

        def finish():
            for page in self.printer.escl_pages(job):
                self.take_page(document, Image.open(io.BytesIO(page)))
        return lambda: self.printer.escl_request("DELETE", job), finish

    def scan_by_wsd(self, document):
        device = wsd_peer.Device(f"http://localhost:{self.printer.ports['wsd']}")

        def begin():
            with contextlib.suppress(wsd_peer.Fault):  # others have the scanner
                return device.create_scan_job("scan", SOURCES[document.format][1], random.choice([75, 150, 300]),
                                              random.choice(["RGB24", "Grayscale8"]))
        job, token = wait_for(begin, "the scanner", PATIENCE)

        def finish():
            with contextlib.suppress(wsd_peer.Fault):  # says that there are no more
                for page in device.scanned_pages(job, token):
                    self.take_page(document, Image.open(io.BytesIO(page)))
        return lambda: device.cancel_job("scanner", job), finish

    def scan_by_program(self, kind_of_channel, document):
        def lock():
            with contextlib.suppress(ScanFailed):
                host.lock()
                return True

        with contextlib.ExitStack() as connection:
            if kind_of_channel is UsbChannel:
                connection.enter_context(self.usb_cable)
            host = ScanHost(connection.enter_context(kind_of_channel(self.printer)))
            wait_for(lock, "the scanner", PATIENCE)
            connection = connection.pop_all()  # finish() ends it
        is_grey = random.random() < 0.5

        def finish():
            with connection:
                for page in host.scan(resolution=random.choice([75, 150, 300]), flags=SOURCES[document.format][2],
                                      scan_type=not is_grey, data_type=GREY_DATA if is_grey else COLOUR_DATA,
                                      remote_scan=random.random() < 0.3):
                    self.take_page(document, page.image)
                host.release()
        return host.cancel, finish

    def send(self, server, mode, name, document):
        kind, colour = random.choice([0, 1, 2]), random.choice(["color", "mono"])
        start = f"catch {{s2f /tmp 75 {random.choice([75, 150, 300])} {colour} {kind} {mode} {name}}}"
        wait_for(lambda: "Fail to start" not in self.printer.command(start), "the scanner", PATIENCE)

        def finish():
            comes_true(self.is_sending, 20)
            wait_for(lambda: not self.is_sending(), f"the end of {document}", PATIENCE)
            for name, data in server.take_files():
                for page in pages_in(name, data):
                    self.take_page(document, page)
        return lambda: self.printer.command("s2f_c"), finish

    def is_sending(self):
        # Another thread's line may cut the name in two, but hardly twice.
        return any("ScanToMemCard" in self.printer.command("sjm list") for _ in range(2))

    def copy(self, document):
        seen = len(self.printer.console())
        wait_for(lambda: "copy job started" in self.printer.command("catch {copy job}"), "the copier", PATIENCE)
        return lambda: self.printer.command("copy cancel"), lambda: self.wait_for_copy(document, seen)

    def copy_pictures(self, document):
        for setting in "quality picture", "collate on", f"numcopies {document.sets}":
            self.printer.command(f"copy {setting}")
        cancel, wait = self.copy(document)

        def finish():
            try:
                wait()
            finally:
                self.printer.command("copy nvram reset")
        return cancel, finish

    def wait_for_copy(self, document, seen):
        wait_for(lambda: without_notices(self.printer.console()[seen:], "copy job ended"), f"the end of {document}",
                 PATIENCE)

    def copy_at_panel(self):
        """Nobody may print, or the panel is taken. Return what waits for the end of the copy."""
        document = self.place("copy by the panel")
        self.go_to_copy_home()
        seen = len(self.printer.console())
        self.printer.order("press stop start")  # STOP takes back the number of copies

        def finish():
            self.wait_for_copy(document, seen)
            self.tidy_up()
        return finish

    def go_to_copy_home(self):
        if "Job cancel!" in self.printer.panel():  # behind which the question about paper may wait
            self.printer.order("press ok")
        if "Reset paper?" in self.printer.panel():
            self.printer.order("press ok 3")
        self.printer.order("press copy")
