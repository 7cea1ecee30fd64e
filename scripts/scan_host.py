"""The computer's side of the scan protocol, over TCP or USB.

All messages begin with a header of 32 bytes: cookie, code, two parameters, status, and the size of
what follows it, in big-endian words. The host asks for the scanner, sets up and starts a job, and
then takes the job's messages until it ends.
"""
import collections
import functools
import io
import socket
import struct

from PIL import Image

from client import UsbHost

COOKIE = 0x41535001
HEADER = struct.Struct(">6I8x")
INFORMATION = struct.Struct(">4IiI")

# Requests, which are answered with the same code.
LOCK, RELEASE, START, CANCEL = 0, 1, 2, 3
GET_SETTINGS, SET_SETTINGS, SET_DEFAULT_SETTINGS = 6, 7, 8
GET_FEEDER_STATUS, RESET_BUFFERS, GET_PLATFORM = 15, 21, 26

# What a job sends.
ABORT_JOB, SCAN_DATA, START_JOB, START_SHEET, START_PAGE = 4, 5, 9, 10, 11
END_JOB, END_SHEET, END_PAGE, DATA_BLOB, TURN_ORIGINALS, ORIGINALS_TURNED = 12, 13, 14, 25, 27, 28

NO_MEMORY = 1  # with ABORT_JOB
STATUSES = {0: "cancelled", 1: "refused", 2: "the scanner is busy", 3: "not supported",
            4: "the scanner doesn't take these settings", 6: "the feeder took no sheet",
            7: "paper jam", 8: "the cover is open"}

# The 25 words of a job's settings. Lengths are in hundredths of an inch.
SETTINGS = ("gamma brightness contrast resolution x_numerator x_denominator y_numerator y_denominator "
            "sharpness word_9 bits_per_pixel word_11 word_12 remote_scan flags data_type "
            "top left bottom right area_top area_left area_bottom area_right scan_type").split()
GREY_DATA, COLOUR_DATA, JPEG_DATA = 6, 14, 15

Message = collections.namedtuple("Message", "code param1 param2 status data")


class ScanFailed(Exception):
    pass


# --- the channels: read(size), write(data)

class TcpChannel:
    def __init__(self, printer):
        self.connection = printer.connect("scan")
        self.connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.stream = self.connection.makefile("rb")
        self.write = self.connection.sendall

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stream.close()
        self.connection.close()

    def read(self, size):
        data = self.stream.read(size)
        if len(data) < size:
            raise ConnectionError("the printer closed the connection")
        return data


class UsbChannel:
    """The bulk endpoints of the scan interface."""
    INTERFACE, PACKET, LONGEST = 1, 512, 65536

    def __init__(self, printer):
        self.host, self.unread = UsbHost(printer), bytearray()
        self.into, self.out = self.find_endpoints()

    def find_endpoints(self):
        """The endpoints of the interface's first setting: where the host reads, and where it writes."""
        descriptors = self.host.finish(self.host.submit(0, wanted=1024, setup=b"\x80\6\0\2\0\0\0\4"))
        bulk, interface = {}, None
        while descriptors:
            size, kind = descriptors[:2]
            if kind == 4:
                interface = tuple(descriptors[2:4])
            elif kind == 5 and interface == (self.INTERFACE, 0) and descriptors[3] == 2:
                bulk[descriptors[2] >> 7] = descriptors[2] & 0xF
            descriptors = descriptors[size:]
        return bulk[1], bulk[0]

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.host.__exit__()

    def write(self, data):
        # The printer may take it only when it has sent what it is sending, so this doesn't wait.
        self.host.submit(self.out, data)

    def read(self, size):
        while (missing := size - len(self.unread)) > 0:
            # Whole packets only: the printer doesn't know how much the host wants.
            wanted = min(-(-missing // self.PACKET) * self.PACKET, self.LONGEST)
            self.unread += self.host.finish(self.host.submit(self.into, wanted=wanted))
        data = bytes(self.unread[:size])
        del self.unread[:size]
        return data


# --- pages

class Page:
    """Strips of rows, or a JPEG file."""
    # Colours come blue first. Pixels of less than a byte have their number of bits, negative.
    LAYOUTS = {1: ("L", "L"), 3: ("RGB", "BGR"), 4: ("RGB", "BGRX"), -1: ("1", "1")}

    def __init__(self, dpi):
        self.dpi, self.jpeg, self.rows, self.pixels = dpi, None, 0, bytearray()
        self.layout = None

    def add(self, data):
        kind, row, rows, *layout = INFORMATION.unpack_from(data)
        data = data[INFORMATION.size:]
        if kind == JPEG_DATA:
            self.jpeg = data or self.jpeg  # without data, it only says how far the page is
            return
        self.layout = self.layout or (kind, *layout)
        if (row, self.layout) != (self.rows, (kind, *layout)):
            raise ScanFailed(f"row {row} of kind {kind} comes after {self.rows} rows of kind {self.layout[0]}")
        self.rows += rows
        self.pixels += data

    @functools.cached_property
    def image(self):
        if self.jpeg:
            return Image.open(io.BytesIO(self.jpeg))
        if not self.layout:
            raise ScanFailed("a page came without a picture")
        _, size, width, padded = self.layout
        if size not in self.LAYOUTS:
            raise ScanFailed(f"pixels of {size} bytes can't be shown")
        mode, order = self.LAYOUTS[size]
        pitch = padded * size if size > 0 else padded * -size // 8
        return Image.frombuffer(mode, (width, self.rows), bytes(self.pixels), "raw", order, pitch, 1)

    def save(self, file):
        if self.jpeg and file.suffix in (".jpg", ".jpeg"):
            file.write_bytes(self.jpeg)
        else:
            self.image.save(file, dpi=(self.dpi, self.dpi), compress_level=1)  # three times as fast

    def __str__(self):
        return f"{self.image.width} x {self.image.height}, {self.image.mode}"


# --- the session

class ScanHost:
    def __init__(self, channel, log=None):
        self.channel, self.log = channel, log or (lambda text: None)

    def send(self, code, param1=0, data=b""):
        self.log(f"> {code}")
        self.channel.write(HEADER.pack(COOKIE, code, param1, 0, 0, len(data)) + data)

    def receive(self):
        cookie, code, param1, param2, status, size = HEADER.unpack(self.channel.read(HEADER.size))
        if cookie != COOKIE:
            raise ScanFailed(f"a message begins with {cookie:#010x}")
        self.log(f"< {code}, status {status}, {size} bytes")
        return Message(code, param1, param2, status, self.channel.read(size) if size else b"")

    def request(self, code, param1=0, data=b""):
        """Return the answer. What a job still sends before it is dropped."""
        self.send(code, param1, data)
        while (answer := self.receive()).code != code:
            pass
        return answer

    def demand(self, code, param1=0, data=b""):
        answer = self.request(code, param1, data)
        if answer.status:
            raise ScanFailed(STATUSES.get(answer.status, f"status {answer.status}"))
        return answer

    def lock(self, seconds=120):
        self.demand(LOCK, seconds)

    def release(self):
        self.demand(RELEASE)

    def cancel(self):
        """Ends the running job. The job's last messages say so."""
        self.send(CANCEL)

    def platform(self):
        text = self.demand(GET_PLATFORM).data.decode()
        return dict(line.split(": ") for line in text.splitlines())

    def feeder_has_paper(self):
        return bool(self.demand(GET_FEEDER_STATUS).param1)

    def settings(self):
        return read_settings(self.demand(GET_SETTINGS).data)

    def set_up(self, **changes):
        """Changes the defaults, not what the last computer has left."""
        self.demand(SET_DEFAULT_SETTINGS)
        record = self.settings() | changes
        self.demand(SET_SETTINGS, data=struct.pack(">25i", *(record[name] for name in SETTINGS)))

    def scan(self, **changes):
        """Set up and start a job, and yield its pages as they come."""
        self.set_up(**changes)
        self.demand(START)
        settings, page = None, None
        while (message := self.receive()).code != END_JOB:
            if message.code == START_JOB:
                settings = read_settings(message.data)
            elif message.code == START_PAGE:
                page = Page(settings["resolution"])
            elif message.code == SCAN_DATA:
                page.add(message.data)
            elif message.code == END_PAGE:
                yield page
            elif message.code == TURN_ORIGINALS:
                print("Turn the originals over, and go on at the printer's panel")
            elif message.code == ABORT_JOB:
                raise ScanFailed("memory is short" if message.status == NO_MEMORY
                                 else STATUSES.get(message.status, f"status {message.status}"))


def read_settings(data):
    return dict(zip(SETTINGS, struct.unpack(">25i", data), strict=True))
