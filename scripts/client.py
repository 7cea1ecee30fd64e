"""For scripts that use the printer from outside: the program, and a small client for each port."""
import collections
import contextlib
import http.client
import os
import pathlib
import re
import socket
import struct
import subprocess
import threading
import time
import urllib.parse

UEL = b"\x1b%-12345X"
PATIENCE = 300  # seconds; a job may wait behind many others, and behind a jam


def check(what, is_good):
    """Report one result of a trial, which goes on."""
    print(("ok      " if is_good else "FAILED  ") + what, flush=True)
    check.failures += not is_good


check.failures = 0


def wait_for(condition, what, patience=PATIENCE):
    """Return the first true value of the condition."""
    end = time.monotonic() + patience
    while not (value := condition()):
        if time.monotonic() > end:
            raise TimeoutError("waited in vain for " + what)
        time.sleep(0.02)
    return value


def comes_true(condition, patience=30):
    try:
        return bool(wait_for(condition, "a condition", patience))
    except TimeoutError:
        return False


def processor_seconds(pid):
    """The processor time of a process, with its threads that have ended."""
    user, system = pathlib.Path(f"/proc/{pid}/stat").read_text().rpartition(")")[2].split()[11:13]
    return (int(user) + int(system)) / os.sysconf("SC_CLK_TCK")


def ports_in(text):
    """The lines of a ports file, as numbers by name."""
    return {name: int(number) for name, number in map(str.split, text.splitlines())}


def read_to_end(connection):
    connection.shutdown(socket.SHUT_WR)
    return b"".join(iter(lambda: connection.recv(65536), b""))


def without_notices(text, end):
    """The console's text without what the program says in the middle of a line; None before its end."""
    text = re.sub(r"\n(/.*\.png|printer: .*)\n", "", text)
    return text if end in text else None


class RunningPrinter:
    """The printer that runs on a state folder. scripts/with-printer names it in the environment."""

    def __init__(self, state, program=os.environ.get("PRINTER")):
        self.program, self.state = program, pathlib.Path(state)
        self.ports = ports_in((self.state / "ports").read_text())
        self.matched = 0
        self.keyboard = threading.Lock()

    def connect(self, port):
        return socket.create_connection(("127.0.0.1", self.ports[port]), PATIENCE)

    def console(self):
        return (self.state / "console").read_text(errors="replace")

    def type(self, line):
        (self.state / "keyboard").write_text(f"{line}\n")

    def expect(self, pattern):
        """Wait for the pattern on the console, behind the last match, and return the match."""
        match = wait_for(lambda: re.compile(pattern).search(self.console(), self.matched), pattern)
        self.matched = match.end()
        return match

    def command(self, line):
        """Type a line on the console, and return what appears until it is done."""
        with self.keyboard:
            seen = len(self.console())
            self.type(f"{line}; puts [string toupper answered]")
            return wait_for(lambda: without_notices(self.console()[seen:], "ANSWERED"), line)

    def order(self, text):
        """Have the operator do something. Files have whole paths."""
        self.ask(text)

    def ask(self, text):
        """Give an order to the operator, and return his answer.

        `printer --do` says the same on the same socket, but takes longer to start than to ask.
        """
        with socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET) as operator:
            operator.settimeout(PATIENCE)
            operator.connect(str(self.state / "operator"))
            operator.send(f"{text}\n".encode())
            answer = operator.recv(8192).decode()
        if not answer.startswith("0"):
            raise RuntimeError(f"{text}: {answer[1:] or 'the printer has gone'}")
        return answer[1:]

    def panel(self):
        """Return both lines of the display, and nothing while the printer restarts."""
        with contextlib.suppress(OSError, RuntimeError):
            return self.ask("panel").partition("\nlamps")[0]
        return ""

    def choose(self, *items):
        """Go down in each menu until the item is shown, and press OK."""
        for item in items:
            for _ in range(30):
                if item in self.panel():
                    break
                self.order("press down")
            else:
                raise LookupError(f"no {item} on the panel, but {self.panel()}")
            self.order("press ok")

    def url(self, path, scheme="https"):
        return f"{scheme}://localhost:{self.ports[scheme]}{path}"


class Printer(RunningPrinter):
    """Switches the printer on, and waits for its ports file."""

    def __init__(self, program, state, *options):
        state = pathlib.Path(state)
        state.mkdir(exist_ok=True)
        (state / "ports").unlink(missing_ok=True)
        self.started = time.monotonic()
        self.process = subprocess.Popen(
            [program, "--state", state, "--exit-on-halt", *options], stdin=subprocess.PIPE, bufsize=0,
            stdout=open(state / "console", "w"), stderr=open(state / "errors", "w"))
        wait_for((state / "ports").exists, "the start", 60)
        super().__init__(state, program)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.process.terminate()
        self.process.wait()

    def errors(self):
        return (self.state / "errors").read_text()

    def sheets(self):
        return sorted(self.state.glob("sheets/sheet-*.png"))

    def load(self, seconds):
        """The part of a host core that the printer uses in the next seconds."""
        def used():
            threads = pathlib.Path(f"/proc/{self.process.pid}/task").glob("*/schedstat")
            return sum(int(thread.read_text().split()[0]) for thread in threads) / 1e9
        before = used()
        time.sleep(seconds)
        return (used() - before) / seconds

    def type(self, line):
        self.process.stdin.write(f"{line}\n".encode())

    def raw(self, data):
        with self.connect("raw") as connection:
            connection.sendall(data)
            return read_to_end(connection)

    def lpd(self, data):
        control = b"Hhost\nPuser\nldfA001host\n"
        with self.connect("lpd") as connection:
            for piece in (b"\2auto\n", b"\2%d cfA001host\n" % len(control), control + b"\0",
                          b"\3%d dfA001host\n" % len(data), data + b"\0"):
                connection.sendall(piece)
                if connection.recv(1) != b"\0":
                    raise ConnectionError("LPD refused the job")
            read_to_end(connection)

    def http(self, path, body=None, port="http", headers={}):
        connection = http.client.HTTPConnection("localhost", self.ports[port], timeout=PATIENCE)
        connection.request("POST" if body else "GET", path, body, headers)
        with connection.getresponse() as answer:
            if answer.status != 200:
                raise ConnectionError(f"{path}: status {answer.status}")
            return answer.read()

    def page(self, path):
        return self.http(path).decode()

    def snmp(self, oid):
        return subprocess.check_output(
            ["snmpget", "-m", "", "-v2c", "-cpublic", "-Oqvx", "-t10",
             f"127.0.0.1:{self.ports['snmp']}", oid], text=True).strip('" \n')

    def escl_request(self, method, path, body=None):
        """Return the status, the headers and the content."""
        connection = http.client.HTTPConnection("localhost", self.ports["http"], timeout=PATIENCE)
        connection.request(method, path, body, {"Content-Type": "text/xml"} if body else {})
        with connection.getresponse() as answer:
            return answer.status, answer.headers, answer.read()

    def escl_job(self, source, colour, dpi):
        """Start a scan, as soon as the scanner is free, and return its path."""
        status, headers, _ = wait_for(lambda: escl_unless_busy(self.escl_request(
            "POST", "/eSCL/ScanJobs", escl_settings(source, colour, dpi))), "the scanner", PATIENCE)
        if status != 201:
            raise ConnectionError(f"ScanJobs answers {status}")
        return urllib.parse.urlparse(headers["Location"]).path

    def escl_pages(self, job):
        """Yield the pictures of a scan, until there are no more."""
        while (answer := wait_for(lambda: escl_unless_busy(self.escl_request("GET", f"{job}/NextDocument")),
                                  "a page", PATIENCE))[0] == 200:
            yield answer[2]

    def ipp(self, operation, *attributes, document=b""):
        """Return the status, and the values by their names. Attributes are (tag, name, value)."""
        uri = self.url("/ipp/print", "ipp")
        request = ipp_request(operation, (0x45, "printer-uri", uri), *attributes) + document
        return ipp_answer(self.http("/ipp/print", request, "ipp",
                                    {"Content-Type": "application/ipp"}))


def allocated_blocks(printer):
    """Return the sizes of the blocks that each line of the firmware has allocated."""
    dump, blocks = printer.command("slog clr; memory dump; slog dump"), collections.defaultdict(list)
    for file, line, size in re.findall(r"\+\+\+ \w+ +(\S+) +(\d+) +\d+ +(\d+)", dump):
        if file != "history.cpp":  # the console remembers what is typed here
            blocks[f"{file}:{line}"].append(int(size))
    return blocks


def resources(printer):
    """Return the number of threads, and the bytes that each line of the firmware has allocated."""
    time.sleep(10)  # for connections to close
    # Where no time server answers, the thread that looks for one comes and goes.
    threads = len(re.findall(r"(?m)^ ?\d+ +\d+ +\d+ (?!sntp_look_up)", printer.command("threads")))
    blocks = {origin: sum(sizes) for origin, sizes in allocated_blocks(printer).items()}
    return threads, collections.Counter(blocks)


def check_resources(printer, before, slack=4096):
    """Compare them with those of an earlier time."""
    threads, blocks = before
    later_threads, later_blocks = resources(printer)
    check(f"threads: {threads}, {later_threads}", threads == later_threads)
    for origin in blocks | later_blocks:
        if abs(later_blocks[origin] - blocks[origin]) > slack:
            check(f"{origin}: from {blocks[origin]} to {later_blocks[origin]} bytes", False)
    print(f"heap: from {blocks.total()} to {later_blocks.total()} bytes")


def escl_unless_busy(answer):
    """None also while the printer hasn't noticed yet that its feeder was filled."""
    return None if answer[0] in (409, 503) else answer


def escl_settings(source, colour, dpi):
    return f"""<scan:ScanSettings xmlns:pwg="http://www.pwg.org/schemas/2010/12/sm"
        xmlns:scan="http://schemas.hp.com/imaging/escl/2011/05/03">
      <pwg:InputSource>{source}</pwg:InputSource>
      <scan:ColorMode>{"RGB24" if colour else "Grayscale8"}</scan:ColorMode>
      <scan:XResolution>{dpi}</scan:XResolution><scan:YResolution>{dpi}</scan:YResolution>
    </scan:ScanSettings>"""


def ipp_request(operation, *attributes):
    request = struct.pack(">HHIB", 0x0200, operation, 1, 1)
    for tag, name, value in ((0x47, "attributes-charset", "utf-8"),
                             (0x48, "attributes-natural-language", "en"), *attributes):
        value = struct.pack(">i", value) if isinstance(value, int) else value.encode()
        request += struct.pack(f">BH{len(name)}sH", tag, len(name), name.encode(), len(value)) + value
    return request + b"\3"


def ipp_answer(answer):
    values, at, name = {}, 8, None
    while (tag := answer[at]) != 3:
        at += 1
        if tag < 0x10:
            continue
        fields = []
        for _ in "name", "value":
            size = int.from_bytes(answer[at:at + 2], "big")
            fields.append(answer[at + 2:at + 2 + size])
            at += 2 + size
        name = fields[0].decode() or name
        values.setdefault(name, []).append(
            int.from_bytes(fields[1], "big") if tag in (0x21, 0x23) else fields[1].decode("latin-1"))
    return int.from_bytes(answer[2:4], "big"), values


class UsbHost:
    """Attaches the printer over USB/IP, and writes to its printer interface."""

    def __init__(self, printer):
        self.connection = printer.connect("usbip")
        self.connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.answers, self.sequence = self.connection.makefile("rb"), 0
        self.wanted, self.finished = {}, {}
        self.connection.sendall(struct.pack(">HHI32s", 0x0111, 0x8003, 0, b"1-1"))
        if self.answers.read(8)[4:] != bytes(4):
            raise ConnectionError("the device can't be imported")
        self.answers.read(312)
        self.finish(self.submit(0, setup=b"\0\x09\1"))  # SET_CONFIGURATION

    def __enter__(self):
        return self

    def __exit__(self, *_):
        read_to_end(self.connection)
        self.answers.close()
        self.connection.close()

    def submit(self, endpoint, data=b"", wanted=0, setup=b""):
        """Begin a transfer of data to the printer, or of at most `wanted` bytes from it."""
        self.sequence += 1
        self.wanted[self.sequence] = wanted
        self.connection.sendall(struct.pack(">10I8s", 1, self.sequence, 0x10002, wanted > 0, endpoint, 0,
                                            wanted or len(data), 0, 0, 0, setup) + data)
        return self.sequence

    def finish(self, transfer):
        """Wait for a transfer's end, and return what it brought."""
        while transfer not in self.finished:
            answer = self.answers.read(48)
            if len(answer) < 48:
                raise ConnectionError("the USB cable was pulled")
            sequence, status, length = struct.unpack(">4xI12xiI20x", answer)
            if status:
                raise ConnectionError("a USB transfer failed")
            self.finished[sequence] = self.answers.read(length) if self.wanted.pop(sequence) else b""
        return self.finished.pop(transfer)

    def write(self, data):
        for at in range(0, len(data), 65536):
            self.finish(self.submit(1, data[at:at + 65536]))
