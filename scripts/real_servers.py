"""A mailbox and an FTP folder on this computer, with Debian's servers, for mails and scans."""
import email
import io
import pathlib
import socket
import subprocess
import tempfile
import threading

from aiosmtpd.controller import Controller
from aiosmtpd.smtp import AuthResult
from PIL import Image
from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.handlers import FTPHandler
from pyftpdlib.servers import FTPServer

from scan_servers import ACCOUNT, PASSWORD


class Mailbox:
    """Takes mails, unless `refusal` is an answer to their text."""

    def __init__(self):
        self.mails, self.refusal = [], None
        with socket.create_server(("127.0.0.1", 0)) as probe:
            self.port = probe.getsockname()[1]
        self.server = Controller(self, "127.0.0.1", self.port, auth_require_tls=False,
                                 authenticator=check_login, auth_required=True)
        self.server.start()

    async def handle_DATA(self, server, session, envelope):
        if self.refusal:
            return self.refusal
        self.mails.append(envelope)
        return "250 Taken"

    def files(self, *mails):
        """Names and contents, of these mails or of all."""
        return [(part.get_filename(), part.get_payload(decode=True)) for mail in mails or self.mails
                for part in email.message_from_bytes(mail.content).walk() if part.get_filename()]

    def take_files(self):
        files = self.files()
        self.mails.clear()
        return files

    def stop(self):
        self.server.stop()


def check_login(server, session, envelope, mechanism, data):
    return AuthResult(success=(data.login, data.password) == (ACCOUNT.encode(), PASSWORD.encode()),
                      handled=False)


class FtpFolder:
    """"ann" may write into its subfolder "scans"."""

    def __init__(self, folder):
        self.folder = pathlib.Path(folder) / "scans"
        self.folder.parent.mkdir()
        users = DummyAuthorizer()
        users.add_user("ann", PASSWORD, str(folder), perm="elradfmwMT")
        self.server = FTPServer(("127.0.0.1", 0), type("Handler", (FTPHandler,), {"authorizer": users}))
        self.port = self.server.address[1]
        threading.Thread(target=self.server.serve_forever, daemon=True).start()

    def take_files(self):
        files = sorted(self.folder.glob("*"), key=lambda file: (len(file.name), file.name))
        contents = [(file.name, file.read_bytes()) for file in files]
        for file in files:
            file.unlink()
        return contents

    def stop(self):
        self.server.close_all()


def pages_in(name, data):
    """The pictures in a file, each judged by a reader of its type."""
    if not name.endswith(".pdf"):
        return [Image.open(io.BytesIO(data))]
    with tempfile.TemporaryDirectory() as folder:
        document = pathlib.Path(folder) / name
        document.write_bytes(data)
        subprocess.run(["qpdf", "--check", document], check=True, stdout=subprocess.DEVNULL)
        subprocess.run(["pdfimages", "-j", document, f"{folder}/page"], check=True)
        return [Image.open(io.BytesIO(file.read_bytes())) for file in sorted(pathlib.Path(folder).glob("page*"))]
