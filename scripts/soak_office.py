"""The people who use the printer at the same time, and what goes wrong meanwhile."""
import collections
import concurrent.futures
import contextlib
import itertools
import os
import random
import socket
import struct
import subprocess
import tempfile
import threading
import time
import traceback
import types
from http.client import HTTPException
from pathlib import Path

import wsd_peer
from client import PATIENCE, UEL, UsbHost, check, comes_true, read_to_end, wait_for
from soak_pages import PHOTOS, Job
from soak_scanner import ScannerUser

CREATE_JOB, SEND_DOCUMENT, CANCEL_JOB, GET_JOB, GET_PRINTER = 5, 6, 8, 9, 11
JOB_COMPLETED = 9
PRINTER_IDLE = 3
PAGE_COUNT = "1.3.6.1.2.1.43.10.2.1.4.1.1"
ONE_SHEET_REPORTS = 0, 3, 9
NOT_JOINED = 3  # of the guest's script
WIFI_HOST = Path(__file__).with_name("wifi-host")

# Each task does one thing, and is repeated by a thread of its own.
TASKS = ["print_raw", "print_raw", "print_lpd", "print_usb", "print_ipp", "print_wsd", "print_report",
         "print_over_wifi", "print_photographs", "use_scanner", "press_keys", "poll", "make_trouble"]
KEYS = "menu back up down copy id bill scan power".split()  # the others would print, cancel or set something
TROUBLES = [*(("jam " + place, "repair") for place in ("feed", "middle", "top", "exit")),
            ("unload", "load auto"), ("open", "clear", "close"), ("unplug wifi", "plug wifi")]


class Office:
    def __init__(self, printer, tasks):
        self.printer, self.tasks, self.counts = printer, tasks, collections.Counter()
        self.jobs = []
        self.at_work = collections.defaultdict(list)  # the jobs of each thread
        self.is_on_wifi = self.is_cut_off = False
        self.has_guest = False  # another computer on Wi-Fi, which takes its time
        self.usb_cable = threading.Lock()  # the computer there does one thing at a time
        self.scanner = ScannerUser(printer, self.usb_cable)

    def new_job(self, *arguments):
        self.jobs.append(job := Job(*arguments))
        self.at_work[threading.get_ident()].append(job)
        job.met_outage = self.is_cut_off
        return job, job.data()

    # --- printing

    def print_raw(self):
        job, data = self.new_job("raw")
        way = random.random()
        if way > 0.3:
            return self.printer.raw(data)
        if way > 0.15:
            return self.send_with_a_pause(data)
        job.is_whole = False
        with self.printer.connect("raw") as connection:
            connection.sendall(data[:random.randrange(len(data))])
            connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))

    def send_with_a_pause(self, data):
        with self.printer.connect("raw") as connection:
            sent = random.randrange(len(data))
            connection.sendall(data[:sent])
            time.sleep(random.uniform(1, 15))
            connection.sendall(data[sent:])
            read_to_end(connection)

    def print_photographs(self):
        time.sleep(random.uniform(5, 15))
        self.printer.raw(self.new_job("raw", [PHOTOS])[1])

    def print_lpd(self):
        self.printer.lpd(self.new_job("LPD")[1])

    def print_usb(self):
        job, data = self.new_job("USB")
        job.is_whole = random.random() > 0.15
        with self.usb_cable, UsbHost(self.printer) as host:
            host.write(data + UEL if job.is_whole else data[:random.randrange(len(data))])

    def print_ipp(self):
        job, data = self.new_job("IPP", ["URF", "RGB URF", "PWG"])
        kind = 0x49, "document-format", "image/pwg-raster" if job.format == "PWG" else "image/urf"
        status, values = self.printer.ipp(CREATE_JOB)
        assert status == 0, f"Create-Job answers {status:#x}"
        job_id = 0x21, "job-id", values["job-id"][0]
        self.cancel_some(job, lambda: self.printer.ipp(CANCEL_JOB, job_id))
        with contextlib.suppress(*[] if job.is_whole else [ConnectionError]):
            status, _ = self.printer.ipp(SEND_DOCUMENT, job_id, kind, (0x22, "last-document", "\1"),
                                         document=data)
        state = wait_for(lambda: [s for s in self.printer.ipp(GET_JOB, job_id)[1]["job-state"] if s > 6],
                         f"the end of {job}", PATIENCE)
        assert state == [JOB_COMPLETED] or not job.is_whole, f"{job}: state {state}, {status:#x}"

    def print_wsd(self):
        job, data = self.new_job("WSD")
        device = wsd_peer.Device(f"http://localhost:{self.printer.ports['wsd']}")
        job_id = device.create_job(str(job))
        self.cancel_some(job, lambda: device.cancel_job("printer", job_id))
        with contextlib.suppress(*[] if job.is_whole else [wsd_peer.Fault, ConnectionError, HTTPException]):
            device.send_document(job_id, [data])
        ends = "Completed", "Canceled", "Aborted"
        state = wait_for(lambda: next((s for s in device.job_state(job_id) if s in ends), None),
                         f"the end of {job}", PATIENCE)
        assert state == "Completed" or not job.is_whole, f"{job}: {state}"

    def cancel_some(self, job, cancel):
        def try_to_cancel():
            with contextlib.suppress(wsd_peer.Fault):  # it has ended already
                cancel()
        job.is_whole = random.random() > 0.2
        if not job.is_whole:
            threading.Timer(random.random() * 3, try_to_cancel).start()

    def print_over_wifi(self):
        """Real Linux joins the access point, and prints some jobs."""
        self.has_guest = True
        with tempfile.TemporaryDirectory() as folder:
            jobs, files = [], []
            for _ in range(5):
                job, data = self.new_job("Wi-Fi")
                jobs.append(job)
                files.append(Path(folder, f"job{job.number}"))
                files[-1].write_bytes(data)
            script = Path(folder, "script")
            script.write_text(f"join home home-network || exit {NOT_JOINED}\nfor job in /job*; do\n"
                              "    nc.openbsd -N 10.0.2.15 9100 <$job >/dev/null || exit\ndone\n")
            guest = subprocess.run([WIFI_HOST, str(self.printer.ports["air"]), script, *files], text=True,
                                   capture_output=True, env=os.environ | {"PATIENCE": "200", "LIMIT": "600"})
        if guest.returncode == NOT_JOINED:  # too slow for the access point, on a busy computer
            self.counts["guests that didn't join"] += 1
            for job in jobs:
                self.jobs.remove(job)
        elif guest.returncode:
            raise ConnectionError(f"the guest on Wi-Fi failed: {guest.stdout[-2000:]}")

    def print_report(self):
        time.sleep(random.uniform(10, 30))
        answer = self.printer.raw(UEL + b"@PJL ENTER LANGUAGE=ACL\n" +
                                  struct.pack(">3H10x", 0xAC, 0x12, random.choice(ONE_SHEET_REPORTS)) + UEL)
        self.counts["reports"] += answer[4:6] == b"\0\1"

    # --- all else

    def use_scanner(self):
        self.scanner.use()

    def press_keys(self):
        """Somebody looks around on the panel, whatever it shows."""
        time.sleep(random.uniform(0.1, 2))
        self.printer.order("tap " + random.choice(KEYS))
        self.counts["keys"] += 1

    def poll(self):
        time.sleep(0.2)
        self.at_work[threading.get_ident()].append(types.SimpleNamespace(met_outage=self.is_cut_off))
        self.printer.http("/printer_status.html")
        self.printer.snmp(PAGE_COUNT)
        self.printer.ipp(GET_PRINTER)
        self.counts["polls"] += 1

    def make_trouble(self):
        time.sleep(random.uniform(2, 8))
        trouble, *remedies = random.choice(TROUBLES)
        if trouble == "unplug wifi" and self.is_on_wifi:
            self.begin_outage()
        self.printer.order(trouble)
        time.sleep(random.uniform(0.5, 3))
        for remedy in remedies:
            self.printer.order(remedy)
        if self.is_cut_off:
            comes_true(self.answers, PATIENCE)
            self.is_cut_off = False
        self.counts[trouble] += 1

    def begin_outage(self):
        """Connections survive it, but not if the printer waits too long for their data."""
        self.is_cut_off = True
        for job in [*itertools.chain(*list(self.at_work.values())), *self.scanner.documents[-1:]]:
            job.met_outage = True

    def answers(self):
        with contextlib.suppress(ConnectionError, HTTPException):
            return self.printer.http("/")

    def judge(self, task, problem):
        jobs = self.scanner.documents[-1:] if task == "use_scanner" else self.at_work[threading.get_ident()]
        if not any(job.met_outage for job in jobs):
            check(f"{task}: {''.join(traceback.format_exception(problem))}", False)

    # --- a round

    def work(self, seconds, cable):
        """`cable` is "plug", or "unplug" for a round over Wi-Fi."""
        self.printer.order(cable)
        self.is_on_wifi = cable == "unplug"
        comes_true(self.answers, PATIENCE)
        finish_copy = self.scanner.copy_at_panel() if "use_scanner" in self.tasks else lambda: None
        end = time.monotonic() + seconds

        def repeat(task):
            if task == "use_scanner":
                finish_copy()
            while time.monotonic() < end or (self.has_guest and task != "print_over_wifi"):
                try:
                    getattr(self, task)()
                except Exception as problem:  # the others go on
                    self.judge(task, problem)
                self.at_work.pop(threading.get_ident(), None)
            if task == "print_over_wifi":
                self.has_guest = False

        with concurrent.futures.ThreadPoolExecutor(len(self.tasks)) as threads:
            work = [threads.submit(repeat, task) for task in self.tasks]
            concurrent.futures.wait(work, seconds)
            while concurrent.futures.wait(work, 20).not_done:
                self.printer.order("clear")  # a jam that was ordered may have come late
        for each in work:
            each.result()
        self.come_to_rest()

    def come_to_rest(self):
        def rests():
            before = len(self.printer.sheets())
            self.printer.order("clear")  # a jam that was ordered may have come late
            self.printer.order("wait")
            time.sleep(3)
            is_idle = self.printer.ipp(GET_PRINTER)[1]["printer-state"] == [PRINTER_IDLE]
            return is_idle and len(self.printer.sheets()) == before
        wait_for(rests, "the last sheet", PATIENCE)
        self.scanner.go_to_copy_home()
