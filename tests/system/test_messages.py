"""The line protocol, as operators and control rooms use it."""

import os
import pathlib
import random
import unittest
from urllib.parse import quote

from unit import NO_CAMERAS, PATIENCE, Unit, becomes_true, eventually, make_usb_drive, put

PASSWORDS = "pw-console", "pw-web"


def message(text):
    return "\x1b" + text


class Messages(unittest.TestCase):
    def ask(self, unit, text):
        """The first line of the reply on a console, without ESC."""
        answer = unit.console(message(text))
        return answer.partition("\x1bP")[2].partition("\r\n")[0]

    def send(self, unit, commands, response="default", raw=1):
        status, _, body = unit.get(f"/mci.cgi?command={quote(commands)}&raw_response={raw}&response={quote(response)}")
        self.assertEqual(status, 200)
        return body.decode()

    def test_steers_a_unit(self):
        with Unit() as unit:
            self.assertEqual(self.ask(unit, r"M\SYSTEM\North Gate_2"), r"\OK")
            kept = pathlib.Path(unit.data, "flash")  # though no save was asked for
            self.assertTrue(becomes_true(lambda: any(b"North-Gate-2" in file.read_bytes() for file in kept.iterdir())))
            unit.kill()
            unit.start()
            self.assertEqual(self.ask(unit, r"M\ENQUIRE\SYSTEM"), r"\SYSTEM\North-Gate-2")

            self.assertEqual(self.send(unit, r"M\SYSTEM\Depot$m\nosuch"), "FF_RESULT:-1")
            self.assertEqual(self.send(unit, r"M\ENQUIRE\SYSTEM"), "FF_RESULT:0")
            self.assertIn("P%5CSYSTEM%5CDEPOT", unit.console("svars mci_response"))
            self.assertEqual(self.send(unit, ""), "FF_RESULT:3")
            for response, page in ("default", "/webpages/mci"), (r"setup\net", "/setup/net"), ("\\\t/a'b", "/a"):
                self.assertIn(f"this.location='{page}", self.send(unit, "", response, 0))

            self.assertEqual(self.ask(unit, r"M\SECURITY\ENG\OFF"), r"\OK")
            eventually(lambda: self.assertEqual(unit.console("mask 1"), ""))
            self.assertEqual(self.send(unit, r"M\SECURITY\ENG\PASS"), "FF_RESULT:0")
            eventually(lambda: self.assertIn("output 1", unit.console("mask 1")))

            self.assertTrue(becomes_true(lambda: unit.get("/vparts.cgi?format=csv")[2]))
            self.assertEqual(self.ask(unit, r"M\REC_CONTROL\STOP"), r"\OK")
            stopped = int(unit.get("/variable.cgi?variable=current_julian")[2])
            unit.get("/display_pic.cgi?cam=1&fields=75")  # three seconds of pictures
            recorded = unit.get("/vparts.cgi?format=csv")[2].decode().splitlines()
            self.assertLessEqual(max(int(line.split(",")[2]) for line in recorded), stopped)
            self.assertEqual(self.ask(unit, r"M\FORMFILE\USB\SAVE"), r"\NOK\ERROR NO USB")
            self.assertEqual(self.ask(unit, r"M\BACKUP\USB\RESTORE\LOG"), r"\NOK\INVALID ARGUMENT\2")
            self.assertEqual(self.ask(unit, r"M\SET_TIME\26\3\5\14\30"), r"\OK")
            self.assertIn("Mar  5 14:30", unit.console(message(r"M\TIME")))
            self.assertEqual(self.ask(unit, r"M\SHUTDOWN\RESET"), r"\OK")
            unit.wait_line(" is up", 2)

    def test_does_what_it_confirms(self):
        with Unit() as unit:
            def serves(*words):
                self.assertEqual(self.ask(unit, "\\".join(("M", *words))), r"\OK")

            def recorded():
                return unit.get("/vparts.cgi?format=csv")[2]

            for state, shown in ("1", "on"), ("0", "off"):
                serves("REL_DRIVE", "2", state)
                self.assertEqual(unit.control("relay 2"), shown)
            serves("SET_TERM", "5")
            self.assertEqual(self.ask(unit, r"M\ENQUIRE\TERM"), r"\TERM\0000000000000005")
            for word, cameras in ("STOP", "0,0"), ("START", "15,0"):
                serves("REC_CONTROL", word)
                eventually(lambda: self.assertIn(f"= {cameras}\r", unit.console("svars record_active")))
            self.assertTrue(becomes_true(recorded))
            unit.console(message(r"M\CLEARVIDEO\ONLY"))
            self.assertEqual(recorded(), b"")

            unit.console("svars workgroup heron")
            serves("SHUTDOWN", "RESTORE")
            unit.wait_line(" is up", 2)
            self.assertNotIn("heron", unit.console("svars workgroup"))
            serves("SNUM", "77")
            serves("VIDSAVE")
            serves("RESET_EEPROM")
            serves("SHUTDOWN", "SYSTEM")
            self.assertEqual(unit.process.wait(PATIENCE), 0)
            unit.start()
            self.assertEqual(self.ask(unit, r"M\ENQUIRE\SNUM"), r"\SNUM\Not_Calibrated")

    def test_copies_settings_and_logs_to_a_usb_drive_and_back(self):
        with Unit(*NO_CAMERAS) as unit:
            unit.stop()
            put(unit, {"other": b"a=" + random.Random(1).randbytes(100_000)})
            unit.start()
            os.makedirs(f"{unit.data}/plugged", exist_ok=True)
            make_usb_drive(f"{unit.data}/stick")
            os.rename(f"{unit.data}/stick", f"{unit.data}/plugged/stick")
            unit.console("svars workgroup heron")
            eventually(lambda: self.assertEqual(self.ask(unit, r"M\FORMFILE\USB\SAVE"), r"\OK"))
            self.assertEqual(self.ask(unit, r"M\BACKUP\USB\SAVE\LOG"), r"\OK")
            self.assertRegex(unit.console("dir /udd0"), r"(?s)log.txt.*user-log-")
            unit.console("svars workgroup crane")
            self.assertEqual(self.ask(unit, r"M\FORMFILE\USB\RESTORE\SHUTDOWN"), r"\OK")
            unit.wait_line(" is up", 2)
            self.assertIn("workgroup = heron", unit.console("svars workgroup"))

            for foreign in "/udd0/log.txt", "/appdrive/other":  # text, and what isn't even that
                unit.console("del /udd0/master.sfm", f"copy {foreign} /udd0/master.sfm")
                self.assertEqual(self.ask(unit, r"M\FORMFILE\USB\RESTORE"), r"\NOK\ERROR COPYING")
            unit.console("svars workgroup stork", "reset")
            unit.wait_line(" is up", 3)
            self.assertIn("workgroup = stork", unit.console("svars workgroup"))

    def test_keeps_passwords_out_of_every_log(self):
        with Unit(*NO_CAMERAS) as unit:
            console, web = PASSWORDS
            unit.console(message(rf"M\PASSWORD\wrong\{console}\{console}"), message(rf"M\PASSWORT\x\{console}"),
                         message(r"M\ENQUIRE\SYS_VAR\password"))
            self.send(unit, rf"M\PASSWORD\wrong\{web}\{web}$M\ENQUIRE\SYSTEM")

            def shown():
                logs = unit.console("type /logdrive/logs/log.txt", "debug", "svars",
                                    *(f"type /logdrive/logs/{name}" for name in self.user_logs(unit)))
                self.assertIn(r"<esc>M\PASSWORD", logs)
                self.assertIn(r'mci command "M\PASSWORD$M\ENQUIRE\SYSTEM" from', logs)
                return logs

            logs = eventually(shown) + unit.output()
            for password in PASSWORDS:
                self.assertNotIn(password, logs)
                self.assertNotIn(password.upper(), logs)

    @staticmethod
    def user_logs(unit):
        return {word for word in unit.console("dir /logdrive/logs").split() if word.startswith("user-log")}


if __name__ == "__main__":
    unittest.main()
