#!/usr/bin/env python3
"""Somebody at a terminal gives an order that names a file with a letter outside ASCII."""
import os
import pathlib
import pty
import signal
import sys
import tempfile

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[1] / "scripts"))
from client import RunningPrinter, wait_for

with tempfile.TemporaryDirectory() as folder:
    state = pathlib.Path(folder, "state")
    pathlib.Path(folder, "Büro.pgm").write_bytes(b"P5 200 300 255\n" + bytes(200 * 300))
    process, terminal = pty.fork()
    if process == 0:
        os.chdir(folder)
        os.execv(os.environ["PRINTER"], ["printer", "--state", "state"])
    try:
        wait_for((state / "ports").exists, "the printer")
        os.write(terminal, "!glass Bö\x7füro.pgm\r".encode())
        wait_for(lambda: "glass: empty" not in RunningPrinter(state).ask("show"), "the document")
    finally:
        os.kill(process, signal.SIGKILL)
        os.waitpid(process, 0)
