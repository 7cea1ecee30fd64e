"""Where scans go in trials: servers on this computer, and the printer's settings for them."""
import contextlib
import socket
import socketserver
import ssl
import subprocess
import threading
import urllib.parse
import urllib.request

THIS_COMPUTER = "10.0.2.2"  # as the printer sees it
ACCOUNT, PASSWORD = "printer@example.org", "open-sesame"  # the latter is the web site's too
SMTP_SERVER, SMTP_PORT, SMTP_USER, SMTP_PASSWORD = 0x01044C00, 0x01044D01, 0x01044E00, 0x01044F00


def set_mail_server(printer, port):
    for oid, value in ((SMTP_SERVER, THIS_COMPUTER), (SMTP_PORT, port), (SMTP_USER, ACCOUNT),
                       (SMTP_PASSWORD, PASSWORD)):
        printer.command(f"oid set {oid:#x} 0 {value}")


def save_address(printer, kind, **fields):
    """Through the form of the web site."""
    request = urllib.request.Request(printer.url(f"/addresses/{kind}"),
                                     urllib.parse.urlencode(fields, doseq=True).encode())
    passwords = urllib.request.HTTPPasswordMgrWithDefaultRealm()
    passwords.add_password(None, printer.url("/"), "admin", PASSWORD)
    context = ssl._create_unverified_context()
    urllib.request.build_opener(urllib.request.HTTPBasicAuthHandler(passwords),
                                urllib.request.HTTPSHandler(context=context)).open(request).read()


# --- servers that do as they are told

SILENCE = None


class Dialogue(socketserver.StreamRequestHandler):
    def handle(self):
        with contextlib.suppress(OSError, EOFError):  # the printer has hung up
            self.say("greeting")
            while line := self.rfile.readline():
                self.obey(line.partition(b" ")[0].strip().decode("latin-1"))

    def obey(self, command):
        is_good = self.say(command)
        if is_good and command == "STARTTLS":
            self.connection = self.server.certificate.wrap_socket(self.connection, server_side=True)
            self.rfile, self.wfile = self.connection.makefile("rb"), self.connection.makefile("wb", 0)
        elif is_good and command in ("DATA", "STOR"):
            self.server.take_data(self.rfile)
            is_taken = self.say("end")
            self.server.stored += is_taken or command == "STOR"  # a refused file stays until it is deleted
        elif command == "STOR":
            self.server.data.accept()[0].close()  # nobody will use it
        elif command == "DELE":
            self.server.stored -= 1

    def say(self, step):
        """Return whether the printer may go on."""
        answer = self.server.answer(step)
        if answer is SILENCE:
            self.rfile.read()
            raise EOFError
        self.wfile.write(self.server.damage(answer.encode() + b"\r\n"))
        return answer[0] in "123"


class Server(socketserver.ThreadingTCPServer):
    """Answers each step as its table has it, but for the one that is at fault."""
    daemon_threads = True
    damage = staticmethod(lambda answer: answer)

    def __init__(self):
        super().__init__(("127.0.0.1", 0), Dialogue)
        self.fault, self.stored = {}, 0
        threading.Thread(target=self.serve_forever, daemon=True).start()

    def answer(self, step):
        answers = self.answers | self.fault
        return answers.get(step) if step in answers else answers.get("password", "500 What?")


class MailServer(Server):
    answers = {"greeting": "220 Ready", "EHLO": "250-Hello\r\n250 AUTH PLAIN", "STARTTLS": "220 Go on",
               "AUTH": "334 ", "password": "235 In", "MAIL": "250 Yes", "RCPT": "250 Yes",
               "DATA": "354 Go on", "end": "250 Taken", "QUIT": "221 Bye"}

    def __init__(self, folder):
        super().__init__()
        files = f"{folder}/key", f"{folder}/certificate"
        subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=stranger",
                        "-keyout", files[0], "-out", files[1]], check=True, capture_output=True)
        self.certificate = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        self.certificate.load_cert_chain(files[1], files[0])

    def take_data(self, control):
        while (line := control.readline()) != b".\r\n":
            if not line:
                raise EOFError


class FileServer(Server):
    answers = {"greeting": "220 Ready", "USER": "331 Password", "PASS": "230 In", "MKD": "257 Made",
               "TYPE": "200 Yes", "STOR": "150 Go on", "end": "226 Stored", "DELE": "250 Gone",
               "QUIT": "221 Bye"}

    def __init__(self):
        self.data = socket.create_server(("127.0.0.1", 0))
        high, low = divmod(self.data.getsockname()[1], 256)
        self.answers = self.answers | {"PASV": f"227 (127,0,0,1,{high},{low})"}
        super().__init__()

    def take_data(self, _):
        with self.data.accept()[0] as connection:
            while connection.recv(65536):
                pass


def set_up(printer, mail, files):
    """Make "Ann" have a mailbox on one server, and "Files" a folder on the other."""
    set_mail_server(printer, mail.server_address[1])
    printer.command(f"http password {PASSWORD}")
    save_address(printer, "contact", name="Ann", email="ann@example.org")
    save_address(printer, "ftp", name="Files", server=THIS_COMPUTER, port=files.server_address[1], user="ann",
                 password=PASSWORD)
    printer.command("scan config fakescan")
