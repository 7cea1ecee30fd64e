#!/usr/bin/env python3
"""Real sockets against the running program: its forwards, its ports file and what it may reach."""
import contextlib
import os
import pathlib
import resource
import select
import socket
import subprocess
import sys
import tempfile
import unittest

SCRIPTS = pathlib.Path(__file__).resolve().parents[2] / "scripts"
sys.path.insert(0, str(SCRIPTS))
from client import ports_in, wait_for

PRINTER = os.environ["PRINTER"]
STATE = pathlib.Path(os.environ["PRINTER_STATE"])
WITH_PRINTER = SCRIPTS / "with-printer"
USUAL_PORTS = {"ipp": 8631, "http": 8080, "https": 8443, "lpd": 8515, "raw": 9100, "snmp": 8161,
               "mdns": 8353}
PATIENCE = 60


def own_ports():
    return ports_in((STATE / "ports").read_text())


def console():
    return (STATE / "console").read_text(errors="replace")


def type_line(line):
    (STATE / "keyboard").write_text(line + "\n")


def beside_another_printer(options, script):
    """Runs a shell script with a second printer, and returns what it printed."""
    return subprocess.check_output([WITH_PRINTER, PRINTER, *options, "--", "sh", "-c", script],
                                   text=True)


def web_server_answers():
    with socket.create_connection(("127.0.0.1", own_ports()["http"]), PATIENCE) as client:
        client.sendall(b"GET / HTTP/1.0\r\n\r\n")
        return client.makefile("rb").read(5) == b"HTTP/"


class LocalNetwork(unittest.TestCase):
    def test_the_printer_answers_on_the_port_that_it_shows(self):
        self.assertTrue(web_server_answers())
        self.assertIn(f"http://localhost:{own_ports()['http']}/", console())

    def test_clients_may_leave_amid_the_answer(self):
        for _ in range(50):
            with socket.create_connection(("127.0.0.1", own_ports()["http"]), PATIENCE) as client:
                client.sendall(b"GET / HTTP/1.0\r\n\r\n")
        self.assertTrue(web_server_answers())

    def test_a_request_is_answered_behind_many_silent_clients(self):
        with contextlib.ExitStack() as crowd:
            for _ in range(600):
                crowd.enter_context(socket.create_connection(("127.0.0.1", own_ports()["http"]), PATIENCE))
            self.assertTrue(web_server_answers())

    def test_a_crowd_of_clients_leaves_files_for_the_printers_own_use(self):
        process = int(os.environ["PRINTER_PID"])
        usual = resource.prlimit(process, resource.RLIMIT_NOFILE)
        resource.prlimit(process, resource.RLIMIT_NOFILE, (256, usual[1]))
        self.addCleanup(resource.prlimit, process, resource.RLIMIT_NOFILE, usual)
        with contextlib.ExitStack() as crowd:
            for _ in range(300):
                crowd.enter_context(socket.create_connection(("127.0.0.1", own_ports()["http"]), PATIENCE))
            picture = STATE / "panel.png"
            subprocess.run([PRINTER, "--state", STATE, "--do", f"panel {picture}"], check=True)
        self.assertTrue(web_server_answers())

    def test_it_reaches_nothing_itself(self):
        with socket.socket(type=socket.SOCK_DGRAM) as receiver:
            receiver.bind(("127.0.0.1", 0))
            type_line(f"ttcp udp_transmit 10.0.2.2 {receiver.getsockname()[1]} 1 8")
            wait_for(lambda: "numCalls" in console(), "the end of ttcp")
            self.assertEqual(select.select([receiver], [], [], 0.2)[0], [])

    def test_a_second_printer_moves_all_its_ports_and_connects_out_through_nat(self):
        with socket.create_server(("127.0.0.1", 0)) as listener:
            ports = ports_in(beside_another_printer(["--network", "nat"], f"""
                cd "$PRINTER_STATE"
                echo ttcp tcp_transmit 10.0.2.2 {listener.getsockname()[1]} 1 100 >keyboard
                until grep -q -e numCalls -e Error console; do sleep 0.05; done
                cat ports"""))
            listener.settimeout(PATIENCE)
            with listener.accept()[0] as connection:
                self.assertEqual(connection.recv(12), b"TCP-UDP TEST")
        self.assertEqual(len({ports[name] - usual for name, usual in USUAL_PORTS.items()}), 1)
        self.assertNotEqual(ports["ipp"], own_ports()["ipp"])

    def test_a_reset_keeps_the_ports(self):
        before = own_ports()
        type_line("hwconfig reset")
        wait_for(lambda: console().count("to add it") == 2 and (STATE / "ports").exists(), "the restart")
        self.assertEqual(own_ports(), before)
        self.assertTrue(web_server_answers())

    def test_without_a_network_there_are_no_forwards(self):
        listed = beside_another_printer(["--network", "none"], 'cat "$PRINTER_STATE/ports"')
        self.assertFalse(ports_in(listed).keys() & USUAL_PORTS.keys())

    def test_a_missing_tap_device_is_explained(self):
        with tempfile.TemporaryDirectory() as state:
            run = subprocess.run([PRINTER, "--state", state, "--network", "tap:absent0"],
                                 capture_output=True, text=True)
        self.assertEqual(run.returncode, 2)
        self.assertIn("ip tuntap add dev absent0", run.stderr)


unittest.main()
