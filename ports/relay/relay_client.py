#!/usr/bin/python3
"""Others on this computer connect to the sockets through which a mail or iperf3 reaches the printer's network.

    scripts/with-printer PRINTER --network nat -- ports/relay/relay_client.py
"""
import contextlib
import os
import pathlib
import socket
import sys
import unittest

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[2] / "scripts"))
from client import RunningPrinter, wait_for
from scan_servers import set_mail_server

TEST_MAIL = 0x01FE0300
PATIENCE = 30
STRANGERS = 100

printer = RunningPrinter(os.environ["PRINTER_STATE"])


def listening(table, state, inode_column, name_column):
    """The names of the sockets at which the printer listens, from the kernel's table."""
    own = set()
    for descriptor in pathlib.Path("/proc", os.environ["PRINTER_PID"], "fd").iterdir():
        with contextlib.suppress(OSError):
            own.add(os.readlink(descriptor))
    rows = map(str.split, pathlib.Path("/proc/net", table).read_text().splitlines()[1:])
    return {row[name_column] for row in rows if row[3] == state and f"socket:[{row[inode_column]}]" in own}


def unix_names():
    return listening("unix", "00010000", 6, -1)


def tcp_names():
    return listening("tcp", "0A", 9, 1)


class Relay(unittest.TestCase):
    def count_connections(self, command, names, connect):
        """How many reach the server, while many others connect to the printer's new socket."""
        with socket.create_server(("127.0.0.1", 0)) as server, contextlib.ExitStack() as held:
            before = names()
            command(server.getsockname()[1])
            wait_for(lambda: names() - before, "the relay")
            (name,) = names() - before
            for _ in range(STRANGERS):
                with contextlib.suppress(OSError):
                    held.enter_context(connect(name))
            server.settimeout(PATIENCE)
            for count in range(STRANGERS):
                try:
                    held.enter_context(server.accept()[0])
                    server.settimeout(1)
                except TimeoutError:
                    return count

    def test_a_mail_goes_alone(self):
        def send(port):
            set_mail_server(printer, port)
            printer.type(f"oid set {TEST_MAIL:#x} 0 {{{{}}}}")

        def connect(name):
            stranger = socket.socket(socket.AF_UNIX)
            stranger.connect("\0" + name[1:])
            return stranger
        self.assertEqual(self.count_connections(send, unix_names, connect), 1)

    def test_iperf3_has_few_companions(self):
        count = self.count_connections(
            lambda port: printer.type(f"iperf3 -c 10.0.2.2 -p {port}"), tcp_names,
            lambda name: socket.create_connection(("127.0.0.1", int(name.partition(":")[2], 16)), PATIENCE))
        self.assertLessEqual(count, 4)
        self.assertIn("version", printer.command("help"))


unittest.main()
