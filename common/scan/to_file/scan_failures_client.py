#!/usr/bin/python3
"""Scans are started at the panel, and their server refuses them or falls silent. The panel says so.

    scripts/with-printer PRINTER --network nat -- common/scan/to_file/scan_failures_client.py

A silent mail server is given a minute, so that is tried once. With PRINTER_SOAK=1 in the environment
each server falls silent at each step.
"""
import os
import pathlib
import sys
import tempfile
import unittest

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[3] / "scripts"))
from client import RunningPrinter, wait_for
from scan_servers import SILENCE, FileServer, MailServer, set_up

PATIENCE = {MailServer: 75, FileServer: 15}  # seconds until the panel tells of a silent one
# From the scan home: "Scan to", then the first address under "Scan to Email", "Email Add." or under "Scan to FTP".
KEYS = {MailServer: "ok ok down ok ok ok start", FileServer: "ok ok down down ok ok start"}
HOME, NO_LOGIN, TOO_LARGE, FAILED = "1.Single page", "User ID/pass.Err", "Mail size exceed", "File trans. fail"

printer = RunningPrinter(os.environ["PRINTER_STATE"])


class ScansThatFail(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        with tempfile.TemporaryDirectory() as folder:
            cls.mail, cls.files = MailServer(folder), FileServer()
        set_up(printer, cls.mail, cls.files)

    def start_scan(self, server):
        wait_for(lambda: HOME in printer.panel() or printer.order("press scan"), "the panel's scan home")
        printer.order(f"press {KEYS[type(server)]}")

    def expect_failure(self, server, step, answer, text):
        with self.subTest(server=type(server).__name__, step=step, answer=answer):
            server.fault = {step: answer}
            self.start_scan(server)
            wait_for(lambda: text in printer.panel(), text, PATIENCE[type(server)])
            if text == TOO_LARGE:
                printer.order("press ok")
            wait_for(lambda: "image_t" not in printer.command("puts [ls /tmp]"), "an empty /tmp")
            self.assertEqual(server.stored, 0)

    def expect_success(self, server):
        server.fault = {}
        self.start_scan(server)
        wait_for(lambda: server.stored, "a scan")
        server.stored = 0

    def test_mail(self):
        for fault in (("password", "535 No", NO_LOGIN),
                      ("EHLO", "250-Hello\r\n250 STARTTLS", FAILED),  # its certificate is unknown
                      ("MAIL", "552 Too large", TOO_LARGE),
                      ("RCPT", "452 The mailbox is full", FAILED),
                      ("end", "452 The mailbox is full", FAILED)):
            self.expect_failure(self.mail, *fault)
        self.expect_success(self.mail)

    def test_a_mail_server_that_offers_tls_and_refuses_it(self):
        self.addCleanup(delattr, self.mail, "answers")
        self.mail.answers = MailServer.answers | {"EHLO": "250-STARTTLS\r\n250 AUTH PLAIN"}
        self.expect_failure(self.mail, "STARTTLS", "454 Not now", FAILED)

    def test_ftp(self):
        for fault in (("PASS", "530 No", NO_LOGIN), ("STOR", "452 The disk is full", FAILED),
                      ("end", "452 The disk is full", FAILED)):
            self.expect_failure(self.files, *fault)
        self.expect_success(self.files)

    def test_silence(self):
        steps = {self.mail: ["end"], self.files: ["PASV", "end"]}
        if "PRINTER_SOAK" in os.environ:
            steps = {server: [step for step in server.answers if step not in ("STARTTLS", "DELE", "QUIT")]
                     for server in steps}
        for server in steps:
            for step in steps[server]:
                self.expect_failure(server, step, SILENCE, FAILED)
            self.expect_success(server)


unittest.main()
