#!/usr/bin/python3
"""The running printer sends its e-mails to a real SMTP server, and reports what goes wrong.

    scripts/with-printer PRINTER --network nat -- common/services/alerts/alerts_client.py
"""
import email
import logging
import os
import pathlib
import re
import socket
import sys
import unittest

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[3] / "scripts"))
from client import RunningPrinter, wait_for
from real_servers import Mailbox
from scan_servers import ACCOUNT, SMTP_PASSWORD, SMTP_PORT, set_mail_server

printer = RunningPrinter(os.environ["PRINTER_STATE"])
ADDRESS = [0x01045000, 0x01045100, 0x01045200, 0x01045300]
ADDRESS_ENABLED = [0x01045B01, 0x01045C01, 0x01045D01, 0x01045E01]
ALERT_PAPER_EMPTY = 0x01045401
TEST_MAIL = 0x01FE0300
UNUSED_PORT = 9

# What a test mail reports: see common/network/email/email.h.
NOT_CONNECTED, STRANGE_REPLY, LOGIN_REFUSED, TOO_LARGE = 7, 8, 67, 89


def set_value(oid, value):
    printer.type(f"oid set {oid:#x} 0 {value}")


def read_value(oid, field):
    return re.search(rf'"{field}":(-?\w+)', printer.command(f"oid get {oid:#x}"))[1]


class Emails(unittest.TestCase):
    def setUp(self):
        self.mailbox = Mailbox()
        self.addCleanup(self.mailbox.stop)
        set_mail_server(printer, self.mailbox.port)

    def try_account(self):
        """Send a test mail, and return the result that the printer reports."""
        set_value(TEST_MAIL, "{{}}")
        wait_for(lambda: read_value(TEST_MAIL, "testing") == "false",
                 "the end of the test mail")
        return int(read_value(TEST_MAIL, "result"))

    def test_a_test_mail_arrives(self):
        self.assertEqual(self.try_account(), 0)
        mail, = self.mailbox.mails
        self.assertEqual((mail.mail_from, mail.rcpt_tos), (ACCOUNT, [ACCOUNT]))
        message = email.message_from_bytes(mail.content)
        self.assertRegex(message["Subject"], "Test mail from .")
        text = message.get_payload()[0].get_payload(decode=True)
        self.assertIn(b"while testing your SMTP setting.", text)

    def test_refusals_are_reported(self):
        for refusal, result in (("552 Too large", TOO_LARGE), ("554 No", STRANGE_REPLY)):
            self.mailbox.refusal = refusal
            self.assertEqual(self.try_account(), result)
        set_value(SMTP_PASSWORD, "wrong")
        self.assertEqual(self.try_account(), LOGIN_REFUSED)
        set_value(SMTP_PORT, UNUSED_PORT)
        self.assertEqual(self.try_account(), NOT_CONNECTED)

    def test_a_corrected_account_is_tried_at_once(self):
        with socket.create_server(("127.0.0.1", 0)) as silent:
            set_value(SMTP_PORT, silent.getsockname()[1])
            set_value(TEST_MAIL, "{{}}")
            with silent.accept()[0]:
                set_value(SMTP_PORT, self.mailbox.port)
                self.assertEqual(self.try_account(), 0)
        self.assertEqual(len(self.mailbox.mails), 1)

    def test_an_empty_tray_sends_a_mail_to_each_enabled_address(self):
        set_value(ALERT_PAPER_EMPTY, 1)
        for number, (address, enabled) in enumerate(zip(ADDRESS, ADDRESS_ENABLED)):
            set_value(address, f"reader{number}@example.org")
            set_value(enabled, int(number != 1))
        printer.order("unload")
        printer.type("ipage config")
        wait_for(lambda: len(self.mailbox.mails) == 3, "the alerts")
        printer.order("load a4 20")
        self.assertEqual([mail.rcpt_tos[0][:7] for mail in self.mailbox.mails],
                         ["reader0", "reader2", "reader3"])
        self.assertIn("Paper Empty", email.message_from_bytes(self.mailbox.mails[0].content)["Subject"])


logging.disable()  # the server finds a login without TLS worth a warning
unittest.main(warnings="ignore")
