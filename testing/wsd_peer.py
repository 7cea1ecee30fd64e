#!/usr/bin/python3
"""A computer that uses the printer over Web Services on Devices, as Windows does.

    wsd_peer.py URL describe
    wsd_peer.py URL elements printer|scanner NAME...
    wsd_peer.py URL --address HOST events printer|scanner  shows events until it is interrupted
    wsd_peer.py URL --address HOST print FILE...           until the end of the jobs
    wsd_peer.py URL --address HOST offer FOLDER NAME...    scans to this computer, with these names

The URL is that of the printer's port "wsd", such as http://localhost:12499. HOST is how the printer
reaches this computer: with --network nat that is 10.0.2.2. Without it there are no events.
"""
import argparse
import http.client
import http.server
import itertools
import pathlib
import queue
import sys
import threading
import urllib.parse
import uuid
import xml.etree.ElementTree as xml
from xml.sax.saxutils import escape

SOAP = "http://www.w3.org/2003/05/soap-envelope"
WSA = "http://schemas.xmlsoap.org/ws/2004/08/addressing"
WSE = "http://schemas.xmlsoap.org/ws/2004/08/eventing"
WDP = "http://schemas.microsoft.com/windows/2006/08/wdp/"
PRINTER, SCANNER = WDP + "print", WDP + "scan"
SERVICES = {"printer": PRINTER, "scanner": SCANNER}
PATIENCE = 300


class Fault(Exception):
    """What the printer refuses, as "wprt:InvalidArgs: reason (detail)"."""


def local(element):
    return element.tag.rpartition("}")[2]


def find(tree, name):
    """The first element of that name, whatever its namespace; or None."""
    return next((each for each in tree.iter() if local(each) == name), None)


def text(tree, name):
    found = find(tree, name)
    return "" if found is None else found.text or ""


def envelope(action, body, header=""):
    return (f'<s:Envelope xmlns:s="{SOAP}" xmlns:a="{WSA}" xmlns:e="{WSE}"><s:Header>'
            f"<a:To>{WSA}/role/anonymous</a:To><a:Action>{action}</a:Action>"
            f"<a:MessageID>urn:uuid:{uuid.uuid4()}</a:MessageID>{header}</s:Header>"
            f"<s:Body>{body}</s:Body></s:Envelope>").encode()


def attach(message, document):
    """The message and a document, as pieces of a multipart/related body."""
    part = "--part\r\nContent-Type: {}\r\nContent-Transfer-Encoding: binary\r\nContent-ID: <{}>\r\n\r\n"
    yield part.format('application/xop+xml; type="application/soap+xml"', "message").encode()
    yield message
    yield b"\r\n" + part.format("application/octet-stream", "document").encode()
    yield from document
    yield b"\r\n--part--\r\n"


def parts_of(content_type, body):
    """The messages and attachments of a multipart/related body."""
    boundary = content_type.partition('boundary="')[2].partition('"')[0].encode()
    pieces = (b"\r\n" + body).split(b"\r\n--" + boundary)
    if not pieces[-1].startswith(b"--"):
        raise ConnectionError("the answer breaks off")
    return [piece.partition(b"\r\n\r\n")[2] for piece in pieces[1:-1]]


class Device:
    """The printer as its port "wsd" shows it. Each call has a connection of its own."""

    def __init__(self, url):
        address = urllib.parse.urlsplit(url)
        self.host, self.port = address.hostname, address.port
        self.destination_tokens = {}  # by context

    def post(self, path, message, document=None):
        """Return the answer's XML tree, and its attachment or None."""
        connection = http.client.HTTPConnection(self.host, self.port, timeout=PATIENCE)
        if document is None:
            connection.request("POST", path, message, {"Content-Type": "application/soap+xml"})
        else:
            connection.request("POST", path, attach(message, document), encode_chunked=True, headers={
                "Content-Type": 'multipart/related; type="application/xop+xml"; boundary="part"',
                "Transfer-Encoding": "chunked"})
        answer = connection.getresponse()
        try:
            body, attachment = answer.read(), None
        except http.client.IncompleteRead:
            raise ConnectionError("the answer breaks off") from None
        if answer.getheader("Content-Type", "").startswith("multipart/related"):
            body, *others = parts_of(answer.getheader("Content-Type"), body)
            attachment = others[0] if others else None
        if answer.status not in (200, 400, 500) or not body.startswith(b"<"):
            raise ConnectionError(f"{path}: status {answer.status}")
        tree = xml.fromstring(body)
        if (fault := find(tree, "Fault")) is not None:
            subcode = text(find(fault, "Subcode"), "Value")
            raise Fault(f'{subcode}: {text(fault, "Text")} ({text(fault, "Detail")})')
        return tree, attachment

    def call(self, service, operation, content="", document=None):
        """An operation of the service "printer" or "scanner". `content` has the prefix "p"."""
        name_space = SERVICES[service]
        body = f'<p:{operation}Request xmlns:p="{name_space}">{content}</p:{operation}Request>'
        return self.post(f"/{service}", envelope(f"{name_space}/{operation}", body), document)

    def describe(self):
        action = "http://schemas.xmlsoap.org/ws/2004/09/transfer/Get"
        return self.post("/device", envelope(action, ""))[0]

    def elements(self, service, *names):
        wanted = "".join(f"<p:Name>p:{name}</p:Name>" for name in names)
        operation = f"Get{service.capitalize()}Elements"
        return self.call(service, operation, f"<p:RequestedElements>{wanted}</p:RequestedElements>")[0]

    # --- printing

    def create_job(self, name="document", user="peer", processing=""):
        ticket = (f"<p:JobDescription><p:JobName>{escape(name)}</p:JobName><p:JobOriginatingUserName>"
                  f"{escape(user)}</p:JobOriginatingUserName></p:JobDescription>"
                  f"<p:DocumentProcessing>{processing}</p:DocumentProcessing>")
        answer, _ = self.call("printer", "CreatePrintJob", f"<p:PrintTicket>{ticket}</p:PrintTicket>")
        return int(text(answer, "JobId"))

    def send_document(self, job, document, compression="None", form="unknown"):
        """`document` gives the data in pieces."""
        self.call("printer", "SendDocument",
                  f"<p:JobId>{job}</p:JobId><p:DocumentDescription><p:DocumentId>1</p:DocumentId>"
                  f"<p:Compression>{compression}</p:Compression><p:Format>{form}</p:Format>"
                  "</p:DocumentDescription><p:LastDocument>true</p:LastDocument>", document)

    def cancel_job(self, service, job):
        self.call(service, "CancelJob", f"<p:JobId>{job}</p:JobId>")

    def job_state(self, job):
        """The state and its reason, such as ("Completed", "JobCompletedSuccessfully")."""
        answer, _ = self.call("printer", "GetJobElements",
                              f"<p:JobId>{job}</p:JobId><p:RequestedElements><p:Name>p:JobStatus"
                              "</p:Name></p:RequestedElements>")
        return text(answer, "JobState"), text(answer, "JobStateReason")

    # --- scanning

    def create_scan_job(self, name, source="Platen", dpi=300, color="RGB24", more=""):
        """Return the job and the token that its pages are fetched with."""
        answer, _ = self.call(
            "scanner", "CreateScanJob",
            f"{more}<p:ScanTicket><p:JobDescription><p:JobName>{escape(name)}</p:JobName>"
            "<p:JobOriginatingUserName>peer</p:JobOriginatingUserName></p:JobDescription>"
            f"<p:DocumentParameters><p:InputSource>{source}</p:InputSource><p:MediaSides><p:MediaFront>"
            f"<p:ColorProcessing>{color}</p:ColorProcessing><p:Resolution><p:Width>{dpi}</p:Width>"
            f"<p:Height>{dpi}</p:Height></p:Resolution></p:MediaFront></p:MediaSides>"
            "</p:DocumentParameters></p:ScanTicket>")
        return text(answer, "JobId"), text(answer, "JobToken")

    def scanned_pages(self, job, token):
        """Yield the pages as bitmaps, until a fault says that there are no more."""
        for page in itertools.count(1):
            yield self.call(
                "scanner", "RetrieveImage",
                f"<p:JobId>{job}</p:JobId><p:JobToken>{escape(token)}</p:JobToken>"
                f"<p:DocumentDescription><p:DocumentName>{page}</p:DocumentName></p:DocumentDescription>")[1]

    # --- events

    def subscribe(self, service, events, address, destinations=()):
        """Return the subscription's identifier. Destinations are pairs of a name and a context."""
        name_space = SERVICES[service]
        filters = " ".join(f"{name_space}/{event}" for event in events)
        offered = "".join(
            f"<p:ScanDestination><p:ClientDisplayName>{escape(name)}</p:ClientDisplayName>"
            f"<p:ClientContext>{escape(context)}</p:ClientContext></p:ScanDestination>"
            for name, context in destinations)
        if offered:
            offered = f'<p:ScanDestinations xmlns:p="{name_space}">{offered}</p:ScanDestinations>'
        answer, _ = self.post(f"/{service}", envelope(
            WSE + "/Subscribe",
            f'<e:Subscribe><e:Delivery Mode="{WSE}/DeliveryModes/Push"><e:NotifyTo><a:Address>{address}'
            "</a:Address></e:NotifyTo></e:Delivery><e:Expires>PT1H</e:Expires>"
            '<e:Filter Dialect="http://schemas.xmlsoap.org/ws/2006/02/devprof/Action">'
            f"{filters}</e:Filter>{offered}</e:Subscribe>"))
        for each in filter(lambda each: local(each) == "DestinationResponse", answer.iter()):
            self.destination_tokens[text(each, "ClientContext")] = text(each, "DestinationToken")
        return text(answer, "Identifier")

    def unsubscribe(self, service, identifier):
        self.post(f"/{service}", envelope(WSE + "/Unsubscribe", "<e:Unsubscribe/>",
                                          f"<e:Identifier>{identifier}</e:Identifier>"))


class Events(queue.Queue):
    """Takes events on a port of its own: pairs of the event's name and its XML tree."""

    def __init__(self, host, port=0):
        super().__init__()
        events = self

        class Handler(http.server.BaseHTTPRequestHandler):
            def do_POST(self):
                tree = xml.fromstring(self.rfile.read(int(self.headers["Content-Length"])))
                self.send_response(202)
                self.send_header("Content-Length", "0")
                self.end_headers()
                events.put((text(tree, "Action").rpartition("/")[2], tree))

            def log_message(self, *_):
                pass

        server = http.server.ThreadingHTTPServer(("", port), Handler)
        threading.Thread(target=server.serve_forever, daemon=True).start()
        self.address = f"http://{host}:{server.server_port}/{uuid.uuid4()}"

    def expect(self, name, patience=PATIENCE):
        """Pass over all events up to one of that name, and return its tree."""
        while True:
            found, tree = self.get(timeout=patience)
            if found == name:
                return tree


JOB_EVENTS = ["JobStatusEvent", "JobEndStateEvent"]
EVENTS = {
    "printer": [*JOB_EVENTS, "PrinterElementsChangeEvent", "PrinterStatusSummaryEvent",
                "PrinterStatusConditionEvent", "PrinterStatusConditionClearedEvent"],
    "scanner": [*JOB_EVENTS, "ScannerStatusSummaryEvent", "ScannerStatusConditionEvent",
                "ScannerStatusConditionClearedEvent"],
}


def show(tree):
    xml.indent(tree)
    print(xml.tostring(tree, "unicode"), flush=True)


def pieces_of(path, size=65536):
    with open(path, "rb") as file:
        yield from iter(lambda: file.read(size), b"")


def print_files(device, host, files):
    events = Events(host) if host else None
    if events:
        device.subscribe("printer", JOB_EVENTS, events.address)
    for path in files:
        job = device.create_job(pathlib.Path(path).name)
        device.send_document(job, pieces_of(path))
        if events:
            end = None
            while end is None or int(text(end, "JobId")) != job:  # the events are about all jobs
                end = events.expect("JobEndStateEvent")
            print(path + ":", text(end, "JobId"), text(end, "JobCompletedState"),
                  text(end, "JobStateReason"), text(end, "MediaSheetsCompleted"), flush=True)


def scan(device, folder, context, identifier):
    """Answer the printer's offer, and fetch all pages of the job."""
    try:
        job, token = device.create_scan_job(
            context, more=f"<p:ScanIdentifier>{escape(identifier)}</p:ScanIdentifier>"
                          f"<p:DestinationToken>{device.destination_tokens[context]}</p:DestinationToken>")
        for page, image in enumerate(device.scanned_pages(job, token), 1):
            path = pathlib.Path(folder) / f"{context}-{job}-{page}.bmp"
            path.write_bytes(image)
            print(path, flush=True)
    except (Fault, ConnectionError) as failure:  # such as the last page, or the printer's stop key
        print(failure, flush=True)


def offer(device, host, folder, names):
    events = Events(host)
    device.subscribe("scanner", ["ScanAvailableEvent"], events.address, [(name, name) for name in names])
    print("offered", flush=True)
    while True:
        event = events.expect("ScanAvailableEvent", None)
        scan(device, folder, text(event, "ClientContext"), text(event, "ScanIdentifier"))


def main():
    parser = argparse.ArgumentParser(usage=__doc__)
    parser.add_argument("url")
    parser.add_argument("--address")
    parser.add_argument("command", choices=["describe", "elements", "events", "print", "offer"])
    parser.add_argument("arguments", nargs="*")
    chosen = parser.parse_args()
    device, arguments = Device(chosen.url), chosen.arguments
    if chosen.command == "describe":
        show(device.describe())
    elif chosen.command == "elements":
        show(device.elements(*arguments))
    elif chosen.command == "print":
        print_files(device, chosen.address, arguments)
    elif chosen.command == "offer":
        offer(device, chosen.address, arguments[0], arguments[1:])
    else:
        events = Events(chosen.address)
        device.subscribe(arguments[0], EVENTS[arguments[0]], events.address)
        while True:
            show(events.get()[1])


if __name__ == "__main__":
    try:
        main()
    except (Fault, OSError) as failure:
        sys.exit(str(failure))
