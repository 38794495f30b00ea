"""An FTP server that keeps its files in a folder, and prints its port: ftpserver.py FOLDER. Commands on its input make it
fail at the next file: "full 1000000", "broken 1000000", "gone 1000000" and "dead 1000000" after so many bytes, "refused 0"
before the first, "well" no more. "cut 1000000" keeps so many bytes of each file and says that it has all of it, "stuck 0"
stops until the next command, "unproven 0" refuses the logs of copies, and "impatient 0" hangs up on whoever breaks off a
file."""

import os
import sys
import threading
import time

from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.handlers import DTPHandler, FTPHandler
from pyftpdlib.servers import FTPServer

trouble = {}


class Data(DTPHandler):
    def handle_read_event(self):
        while "stuck" in trouble:
            time.sleep(0.01)
        super().handle_read()
        if self.tot_bytes_received >= trouble.get("gone", float("inf")):
            trouble.clear()  # it is back at once
            self.cmd_channel.close()
        elif self.tot_bytes_received >= trouble.get("dead", float("inf")):
            os._exit(1)
        elif self.tot_bytes_received >= trouble.get("full", float("inf")):
            self._resp = ("552 No space left on device.", lambda text: None)
            self.close()
        elif self.tot_bytes_received >= trouble.get("broken", float("inf")):
            self._resp = ("451 Failure writing to local file.", lambda text: None)
            self.close()


class Control(FTPHandler):
    authorizer = DummyAuthorizer()
    dtp_handler = Data
    banner = "ready"

    def ftp_STOR(self, file, mode="w"):
        if "refused" in trouble or ("unproven" in trouble and "archive" in os.path.basename(file)):
            self.respond("553 Not now.")
            return None
        return super().ftp_STOR(file, mode)

    def on_file_received(self, file):
        if os.path.getsize(file) > trouble.get("cut", float("inf")):
            os.truncate(file, trouble["cut"])

    def on_incomplete_file_sent(self, file):
        if "impatient" in trouble:
            self.close()


def obey():
    for line in sys.stdin:
        word, *size = line.split()
        trouble.clear()
        if size:
            trouble[word] = int(size[0])
        print("understood", flush=True)


Control.authorizer.add_user("op", "pw", sys.argv[1], perm="elradfmwMT")
threading.Thread(target=obey, daemon=True).start()
server = FTPServer(("127.0.0.1", 0), Control)
print(server.address[1], flush=True)
server.serve_forever()
