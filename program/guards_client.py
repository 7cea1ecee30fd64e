#!/usr/bin/env python3
"""What protects the printer from others on this computer, against the running program."""
import os
import pathlib
import select
import socket
import sys
import time
import unittest

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[1] / "scripts"))
from client import UEL, RunningPrinter, UsbHost, wait_for

STATE = pathlib.Path(os.environ["PRINTER_STATE"])
PATIENCE = 60
NOBODY = 65534


printer = RunningPrinter(STATE)


def is_closed(connection, patience=PATIENCE):
    try:
        return select.select([connection], [], [], patience)[0] != [] and connection.recv(1) == b""
    except ConnectionResetError:
        return True


def list_usb_devices():
    """What `usbip list` asks. The answer is empty when the port serves somebody else only."""
    try:
        with printer.connect("usbip") as connection:
            connection.sendall(b"\x01\x11\x80\x05\0\0\0\0")
            return connection.makefile("rb").read()
    except ConnectionResetError:
        return b""


def wait_for_usb_devices():
    # A client sees the end of its connection a moment before the printer has its place free again.
    wait_for(lambda: b"/printer/usb" in list_usb_devices(), "the list of USB devices", PATIENCE)


def is_true_for_nobody(condition):
    """Tests the condition in a process of another user."""
    child = os.fork()
    if child == 0:
        os.setgroups([])
        os.setgid(NOBODY)
        os.setuid(NOBODY)
        os._exit(0 if condition() else 1)
    return os.waitpid(child, 0)[1] == 0


class Guards(unittest.TestCase):
    def connect(self, port):
        connection = printer.connect(port)
        self.addCleanup(connection.close)
        return connection

    def test_only_the_owner_reads_flash_and_eeprom_and_locks_the_folder(self):
        for name in "flash.bin", "eeprom.bin", "lock":
            self.assertEqual((STATE / name).stat().st_mode & 0o777, 0o600)

    def test_the_usb_cable_is_the_owners(self):
        wait_for_usb_devices()
        if os.getuid() != 0:
            self.skipTest("only root can act as another user")
        self.assertTrue(is_true_for_nobody(lambda: list_usb_devices() == b""))

    def test_nobody_else_gets_what_is_sent_to_localhost(self):
        for name, port in printer.ports.items():
            kind = socket.SOCK_DGRAM if name in ("snmp", "mdns") else socket.SOCK_STREAM
            for family, address in (socket.AF_INET, "127.0.0.1"), (socket.AF_INET6, "::1"):
                with self.assertRaises(OSError, msg=name), socket.socket(family, kind) as other:
                    other.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
                    other.bind((address, port))
                    if kind == socket.SOCK_STREAM:
                        other.listen()

    def test_silent_clients_of_the_usb_port_neither_pile_up_nor_stay(self):
        silent = [self.connect("usbip") for _ in range(20)]
        time.sleep(1)
        still_open = [each for each in silent if not is_closed(each, 0)]
        self.assertLessEqual(len(still_open), 8)
        self.assertTrue(all(is_closed(each) for each in still_open))
        wait_for_usb_devices()

    def test_a_firmware_reset_ends_all_connections_and_keeps_new_ones(self):
        clients = [self.connect(port) for port in ("http", "raw", "ipp")]
        (STATE / "ports").unlink()
        with UsbHost(printer) as host:
            host.write(UEL + b"@PJL ENTER LANGUAGE=ACL\n\0\xac\xff\x1a" + bytes(12))
        self.assertTrue(all(map(is_closed, clients)))
        with printer.connect("http") as client:
            client.sendall(b"GET / HTTP/1.0\r\n\r\n")
            self.assertEqual(client.makefile("rb").read(5), b"HTTP/")
        wait_for((STATE / "ports").exists, "the restart")


unittest.main()
