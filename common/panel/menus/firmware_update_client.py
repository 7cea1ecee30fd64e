#!/usr/bin/python3
"""The panel finds newer firmware on a local HTTPS server and stores it, and refuses all else.

    scripts/with-printer PRINTER --network nat -- common/panel/menus/firmware_update_client.py
"""
import base64
import hashlib
import http.server
import json
import os
import pathlib
import ssl
import struct
import subprocess
import sys
import tempfile
import threading
import unittest

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[3] / "scripts"))
from client import RunningPrinter, wait_for

THIS_COMPUTER = "10.0.2.2"  # as the printer sees it
NO_SERVER, LATEST, NEWER = "Check NW connect", "Latest FW alrdy", "Download new FW?"

printer = RunningPrinter(os.environ["PRINTER_STATE"])


def make_image(version, payload=bytes(range(256)) * 800):
    head = struct.pack(">4sI24s", b"BRFW", len(payload), version.encode())
    return head + hashlib.sha256(head + payload).digest() + payload


def make_key(folder):
    """Return a file with a key and its certificate, and the key's pin."""
    file = f"{folder}/key"
    subprocess.run(f"openssl req -x509 -newkey rsa:2048 -nodes -keyout {file} -out {file}.cert -days 2 "
                   f"-subj /CN={THIS_COMPUTER} -addext subjectAltName=IP:{THIS_COMPUTER} && cat {file}.cert >>{file}",
                   shell=True, check=True, stderr=subprocess.DEVNULL)
    public = subprocess.check_output(f"openssl pkey -in {file} -pubout -outform der", shell=True)
    return file, "sha256//" + base64.b64encode(hashlib.sha256(public).digest()).decode()


class Requests(http.server.BaseHTTPRequestHandler):
    files = {}
    lost = 0  # bytes at the end that never come

    def do_GET(self):
        data = self.files.get(self.path)
        self.send_response(200 if data else 404)
        self.send_header("Content-Length", len(data or b""))
        self.end_headers()
        self.wfile.write((data or b"")[:len(data or b"") - self.lost * (self.path == "/firmware.bin")])

    def log_message(self, *_):
        pass


class Updates(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = tempfile.TemporaryDirectory()
        key, cls.pin = make_key(cls.folder.name)
        cls.server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Requests)
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(key)
        cls.server.handle_error = lambda *_: None  # the printer hangs up on those whom it doesn't trust
        cls.server.socket = context.wrap_socket(cls.server.socket, server_side=True,
                                                do_handshake_on_connect=False)
        threading.Thread(target=cls.server.serve_forever, daemon=True).start()

    @classmethod
    def tearDownClass(cls):
        cls.server.shutdown()
        cls.folder.cleanup()

    def setUp(self):
        Requests.lost = 0

    def offer(self, version="3.9.10.0", image=None, **changes):
        image = image or make_image(version)
        offer = {"version": version, "url": "firmware.bin", "sha256": hashlib.sha256(image).hexdigest()}
        Requests.files = {"/offer.json": json.dumps(offer | changes).encode(), "/firmware.bin": image}

    def look_for_update(self, pin=None):
        """Return what the panel says in the end."""
        url = f"https://{THIS_COMPUTER}:{self.server.server_port}/offer.json"
        printer.command(f"httpc server {url} {pin or self.pin}")
        printer.order("press copy")
        printer.order("press menu")
        printer.choose("System set", "FW update")
        return self.wait_for_panel(NO_SERVER, LATEST, NEWER)

    def wait_for_panel(self, *texts):
        return wait_for(lambda: next((text for text in texts if text in printer.panel()), None),
                        f"{texts} on the panel")

    def test_a_wrong_key_or_certificate_is_refused(self):
        self.offer()
        for pin in "sha256//" + base64.b64encode(bytes(32)).decode(), " ":
            self.assertEqual(self.look_for_update(pin), NO_SERVER)

    def test_a_damaged_offer_is_refused(self):
        for changes in {"sha256": "12"}, {"url": "http://example.org/firmware.bin"}, {"version": ""}:
            self.offer(**changes)
            self.assertEqual(self.look_for_update(), NO_SERVER)

    def test_an_older_version_is_not_offered(self):
        self.offer("3.2.4.1")
        self.assertEqual(self.look_for_update(), LATEST)

    def test_an_image_that_was_not_offered_is_refused(self):
        self.offer()
        image = Requests.files["/firmware.bin"]
        for image, lost in (image[:-1] + b"?", 0), (image, 1000):
            Requests.files["/firmware.bin"], Requests.lost = image, lost
            self.assertEqual(self.look_for_update(), NEWER)
            printer.order("press start")
            self.wait_for_panel("FW Dload failed")

    def test_newer_firmware_is_stored(self):
        self.offer("3.10.0.0")
        self.assertEqual(self.look_for_update(), NEWER)
        printer.order("press start")
        self.wait_for_panel("Update done")
        self.wait_for_panel("100%")  # it restarts by itself
        self.assertEqual(self.look_for_update(), LATEST)


unittest.main(warnings="ignore")
