"""The owner's programs: in C, as a compiler of this machine runs them, and in BASIC."""

import contextlib
import itertools
import os
import socket
import subprocess
import tempfile
import time
import unittest

from unit import CARD_VOLUME, NO_CAMERAS, Unit, becomes_true, eventually, put, receive_all, receive_until

# Each prints the same here and there.
PROGRAMS = {
    "loops": r"""
int prime(int n) { int i; for (i = 2; i * i <= n; i++) if (n % i == 0) return 0; return n > 1; }
int main(void)
{
    int i, found = 0;
    for (i = 0; i < 2000; i++) found += prime(i);
    printf("%d %d %u %x\n", found, -7 / 2, 7u - 8u, 1 << 30);
    do { i -= 7; switch (i % 3) { case 0: continue; case 1: found++; default: found--; } } while (i > 0);
    printf("%d\n", found);
    return 0;
}
""",
    "lists": r"""
struct node { int value; char name[8]; struct node *next; };
struct node *add(struct node *list, int value)
{
    struct node *made = malloc(sizeof(struct node)), **place = &list;
    made->value = value;
    sprintf(made->name, "n%d", value);
    while (*place && (*place)->value < value) place = &(*place)->next;
    made->next = *place;
    *place = made;
    return list;
}
int main(void)
{
    struct node *list = 0, *each;
    int i;
    for (i = 0; i < 20; i++) list = add(list, i * 7 % 20);
    for (each = list; each; each = each->next) printf("%s%c", each->name, each->next ? ' ' : '\n');
    return 0;
}
""",
    "texts": r"""
static char *words[] = {"gate", "yard", "door"};
int main(void)
{
    char text[100] = "", *word;
    double sum = 0;
    int i, a = 5, b = 3, *p = &b;
    for (i = 0; i < 3; i++) { strcat(text, words[i]); strcat(text, ","); sum += strlen(words[i]) / 3.0; }
    for (word = strtok(text, ","); word; word = strtok(0, ",")) printf("<%-6s>", word);
    printf("\n%8.3f|%05d|%s|%d %d\n", sum, 42, strstr("north gate", "ga"), a - -b, a / *p);
    return 0;
}
""",
}

STARTUP = b"""int main(void)
{
    int *count = sv_create_numeric(1, "gate_count", 1);
    *count = 1;
    while (1) sleep(100);
}
"""

PAGE = b"""#include <stdio.h>
int main(int argc, char **argv)
{
    char name[40];
    getsysvar("site_id", name);
    printf("HTTP/1.0 200 OK\\r\\nContent-Type: text/plain\\r\\n\\r\\nhello %s at <%s>", argv[0], name);
    return 0;
}
"""

KEYS = b"""#include <stdio.h>
int main(void)
{
    FILE *keyboard = fopen("/device/KBD1", "r");
    unsigned int word;
    printf("listening\\n");
    while (fread(&word, 4, 1, keyboard) == 1) printf("key %x\\n", word);
    printf("gone\\n");
    return 0;
}
"""

# What programs share: semaphores, words that outlast power cuts (the unit keeps its own), and variables.
SHARES = b"""int main(void)
{
    void *gate = create_semaphore("gate", 1);
    int *count = sv_create_numeric(1, "gate_count", 2);
    printf("%d %d ", obtain_semaphore(gate, 0), obtain_semaphore(gate, 0));
    printf("%d %d ", release_semaphore(gate), obtain_semaphore(gate, 0));
    printf("%d %d %d ", nvwrite(20, 1), nvwrite(100, 7), nvread(100));
    printf("%d %d\\n", sv_create_numeric(1, "gate_count", 3) == 0, sv_create_numeric(1, "gate_count", 2) == count);
    gate = create_events("opened");
    set_events(gate, 5);
    printf("%d ", retrieve_events(gate, 4, count, 0) * *count);
    printf("%d ", retrieve_events(gate, 7, count, -1) * *count);
    printf("%d ", retrieve_events(gate, 7, count, 1));
    /* A name that would set another variable at the next start */
    printf("%d %d ", sv_create_numeric(1, "x\\nsite_id", 1) == 0, sv_create_numeric(1, "site_id=x", 1) == 0);
    printf("%d %d\\n", sv_create_numeric(1, "#gate", 1) == 0, sv_create_numeric(1, "gate.count", 1) == 0);
    return 0;
}
"""

SILENT = b"""#include <stdio.h>
int main(void)
{
    FILE *pipe = fopen("/tool/spipe/nobody", "r"), *file = tmpfile();
    fputs("gone", file);
    printf("HTTP/1.0 200 OK\\r\\n\\r\\nwaiting\\n");
    return fgetc(pipe);
}
"""

# Each waits for what never comes, in a way of its own.
WAITS = {
    "key": """read(open("/device/KBD1", 1), text, 4)""",
    "keys": """fgetc(fopen("/device/KBD1", "r"))""",
    "pipe": """read(open("/tool/spipe/nobody", 1), text, 4)""",
    "peer": """read(open("/tool/telnet/127.0.0.1/ETHER/%d", 3), text, 4)""",
    "answer": """fgetc(fopen("/tool/udp/9000/127.0.0.1", "r+"))""",
    "copy": """file_copy("/tool/spipe/nobody", "/appdrive/copy", 0)""",
    "semaphore": """obtain_semaphore(create_semaphore("nobody", 0), -1)""",
    "event": """sysevent_read(text, -1)""",
    "datagram": """*(int *)text = 1000; ioctl(open("/tool/udp/9001", 3), 3, text)""",
}

# What is measured somewhere, for others to ask, and a program that asks.
SLAVE = b"""#include <stdio.h>
#include <modbus.h>
int main(void)
{
    modbus_param_t line;
    modbus_mapping_t data;
    unsigned char question[MAX_MESSAGE_LENGTH];
    int size;
    modbus_init_tcp(&line, "", 1502);
    modbus_mapping_new(&data, 8, 8, 4, 4);
    data.tab_holding_registers[1] = 777;
    while (modbus_init_listen_tcp(&line) >= 0)
        while (modbus_listen(&line, question, &size) == 0) modbus_manage_query(&line, question, size, &data);
    return 0;
}
"""

MASTER = b"""#include <stdio.h>
#include <modbus.h>
int main(int argc, char **argv)
{
    modbus_param_t line;
    unsigned short values[2];
    modbus_mapping_t data = {0};
    unsigned char question[12] = {0, 1, 0, 0, 0, 6, 1, 3, 0, 0, 0, 1};
    modbus_init_tcp(&line, "127.0.0.1", atoi(argv[0]));
    printf("%d ", modbus_connect(&line));
    printf("%d ", preset_single_register(&line, 1, 0, 4321));
    printf("%d ", read_holding_registers(&line, 1, 0, 2, values));
    printf("%d %d ", values[0], values[1]);
    data.nb_holding_registers = 1000000; /* more than anybody can ask for */
    data.tab_holding_registers = malloc(200000);
    printf("%d\\n", modbus_manage_query(&line, question, 12, &data));
    return 0;
}
"""

# Number 7 of several on a serial line, and a program that reads what a scale says.
SERIAL_SLAVE = b"""#include <modbus.h>
int main(void)
{
    modbus_param_t line;
    modbus_mapping_t data;
    unsigned char question[MAX_MESSAGE_LENGTH];
    int size;
    modbus_init_rtu(&line, "/tool/com3", 9600, "none", 8, 1);
    modbus_connect(&line);
    modbus_mapping_new(&data, 0, 0, 4, 0);
    data.tab_holding_registers[1] = 777;
    while (modbus_listen(&line, question, &size) == 0)
        if (question[0] == 7) modbus_manage_query(&line, question, size, &data);
    return 0;
}
"""

# It asks number 7 whenever a key is pressed.
SERIAL_MASTER = b"""#include <stdio.h>
#include <modbus.h>
int main(void)
{
    modbus_param_t line;
    unsigned short word;
    modbus_init_rtu(&line, "/tool/com3", 9600, "none", 8, 1);
    modbus_connect(&line);
    open("/tool/com4", 1);
    fopen("/tool/com3", "r"); /* the line goes on as it is */
    printf("ready\\n");
    while (getchar() != EOF)
    {
        word = 0;
        read_holding_registers(&line, 7, 0, 1, &word);
        printf("word %d\\n", word);
    }
    return 0;
}
"""

SCALE = b"""#include <stdio.h>
int main(void)
{
    char line[40];
    FILE *scale = fopen("/tool/com4", "r");
    printf("waiting\\n");
    while (fgets(line, 40, scale)) printf("<%s>\\n", line);
    return 0;
}
"""

FETCH = b"""#include <stdio.h>
int main(void)
{
    void *server = ftpcli_create(0, 0);
    char text[20];
    FILE *input = fopen("/tool/aud/in0", "w"); /* which takes nothing */
    fputs("sound", input);
    printf("%d ", fclose(input));
    ftpcli_connect(server, "127.0.0.1", "user", "word");
    ftpcli_cwd(server, "qnc");
    printf("%d ", ftpcli_get(server, "/appdrive/rates/fetch.c"));
    printf("%d ", ftpcli_get(server, "/appdrive/rates/old.txt"));
    printf("%s\\n", fgets(text, 20, fopen("/appdrive/rates/old.txt", "r")));
    return 0;
}
"""

LATE = b"""#include <stdio.h>
int main(void)
{
    int zero = 0;
    printf("HTTP/1.0 200 OK\\r\\n\\r\\nhalf ");
    return 1 / zero;
}
"""

# More than a pipe holds, then recursion without a loop
ENDLESS = b"""int count(int n) { return n < 2 ? n : count(n - 1) + count(n - 2); }
int main(void)
{
    int i;
    for (i = 0; i < 5000; i++) printf("line %d\\n", i);
    setsysvar("user_type", "counts");
    return count(60);
}
"""

BASIC = b"""10 DIM F$(1):OPEN "/appdrive/two.dat" FOR RANDOM AS #1 LEN=8:FIELD #1,4 AS F$(0),4 AS F$(1)
12 LSET F$(0)="one":LSET F$(1)="two":PUT #1,1:LSET F$(0)="x":LSET F$(1)="x":GET #1,1:PRINT "<";F$(0);F$(1);">"
20 EVENT 100,15,1
30 SLEEP 1000:GOTO 30
100 PRINT "output";N@%
"""


def compiled(source):
    """What the program prints when this machine's compiler made it."""
    with tempfile.TemporaryDirectory() as folder:
        program = os.path.join(folder, "program")
        headers = "#include <stdio.h>\n#include <stdlib.h>\n#include <string.h>\n"
        subprocess.run(["g++", "-x", "c++", "-fpermissive", "-w", "-", "-o", program],
                       input=(headers + source.replace("malloc(", "(struct node *)malloc(")).encode(), check=True)
        return subprocess.run([program], capture_output=True, check=True).stdout.decode()


def rtu(message):
    """A Modbus message for a serial line: with its checksum."""
    rest = 0xFFFF
    for byte in message:
        rest ^= byte
        for _ in range(8):
            rest = rest >> 1 ^ (0xA001 if rest & 1 else 0)
    return message + rest.to_bytes(2, "little")


class Scripts(unittest.TestCase):
    def unit_with(self, files, *options):
        unit = self.enterContext(Unit(*NO_CAMERAS, *options))
        folders = sorted({name.split("/")[0] for name in files})
        unit.console(*[f"mkdir /appdrive/{folder}" for folder in folders])
        unit.stop()
        put(unit, files)
        unit.start()
        return unit

    def test_programs_do_what_they_do_elsewhere(self):
        unit = self.unit_with({f"qnc/{name}.c": source.encode() for name, source in PROGRAMS.items()})
        for name, source in PROGRAMS.items():
            with self.subTest(name):
                answer = unit.console(f"QNC /appdrive/qnc/{name}").replace("\r", "")
                self.assertIn(compiled(source), answer)

    def test_programs_at_the_start_on_pages_and_without_end(self):
        unit = self.unit_with({"qnc/startup.c": STARTUP, "qnc/page.c": PAGE,
                               "qnc/loop.c": b'int main(void) { puts("begun"); while (1) ; }\n',
                               "qnc/text.cpp": b"/*\n*/\nint main(void) { return 1 / 0; }\n",
                               "qnc/bad.c": b"int main(void)\n{\n    int a = 0;\n    return 1 / a;\n}\n"})
        # A variable that a program brings is saved like all others.
        self.assertIn("gate_count = 1", unit.console("svars gate_count"))
        unit.console("svars gate_count 5", "svars site_id North")
        self.assertIn("divide by 0 (/appdrive/qnc/bad.c:4)", unit.console("QNC /appdrive/qnc/bad"))
        status, _, body = unit.get("/cscript.cgi?prog=page&paramstr=Bo")
        self.assertEqual((status, body), (200, b"hello Bo at <North>"))
        # What is made of a program never takes its place.
        for _ in range(2):
            self.assertIn("divide by 0 (/appdrive/qnc/text.cpp:3)", unit.console("QNC /appdrive/qnc/text.cpp"))
        self.assertEqual(unit.get("/cscript.cgi?prog=../../udd0/page")[0], 404)
        # Without a client an endless one ends.
        with unit.connect(23) as session:
            session.sendall(b"QNC /appdrive/qnc/loop\r\n")
            receive_until(session, b"begun")
            self.assertIn("CSCRIPT", unit.console("svars cscript_language"))
        self.assertTrue(becomes_true(lambda: "NOSCRIPT" in unit.console("svars cscript_language")))
        # With a mistake in the program its variable is missing for one start, and not forgotten.
        unit.stop()
        put(unit, {"qnc/startup.c": b"int main(void) { oops }\n"})
        unit.start()
        self.assertIn("gate_count not found", unit.console("svars gate_count", "svars site_id South"))
        time.sleep(1)  # the settings are written
        unit.stop()
        put(unit, {"qnc/startup.c": STARTUP})
        unit.start()
        self.assertIn("gate_count = 5", unit.console("svars gate_count"))

    def test_the_newest_text_of_a_program_runs(self):
        unit = self.unit_with({"qnc/shares.c": SHARES})
        address = f"ftp://127.0.0.1:{unit.port(21)}/qnc/gate"

        def upload(kind, contents):
            subprocess.run(["curl", "-sS", "-T", "-", f"{address}.{kind}"], input=contents, check=True)
            return unit.console("QNC /appdrive/qnc/gate")

        self.assertIn("1 -1 0 1 -1 0 7 1 1\r\n4 1 0 1 1 1 0\r\n", unit.console("QNC /appdrive/qnc/shares"))
        self.assertIn("\none\r\n", upload("c", b'int main(void) { return puts("one"); }\n'))
        # What is wrong with a program stands over the pictures until one runs well.
        upload("c", b"int main(void) { return oops; }\n")
        self.assertTrue(becomes_true(lambda: "Veltrun: error 7" in unit.console("svars img_status_msg")))
        upload("c", b'int main(void) { return puts("two"); }\n')
        self.assertTrue(becomes_true(lambda: "Veltrun" not in unit.console("svars img_status_msg")))
        for _ in range(25):  # it took turns with others, a second each
            self.assertNotIn("Veltrun", unit.console("svars img_status_msg"))
            time.sleep(0.1)
        prepared = subprocess.run(["curl", "-sS", f"{address}.t"], capture_output=True, check=True).stdout
        subprocess.run(["curl", "-sS", "-Q", "DELE qnc/gate.c", f"ftp://127.0.0.1:{unit.port(21)}/"],
                       capture_output=True, check=True)
        self.assertIn("\ntwo\r\n", upload("t", prepared))
        self.assertIn("Failed to run", upload("t", prepared[:-5] + b"\0" + prepared[-4:]))

    def test_what_nobody_waits_for_gives_back_its_memory(self):
        unit = self.unit_with({"qnc/silent.c": SILENT,
                               "qnc/bad.c": b"int main(void)\n{\n    return 1 / 0;\n}\n",
                               "qnc/late.c": LATE})
        for _ in range(70):  # more than there is room for
            with unit.connect(80) as client:
                client.sendall(b"GET /cscript.cgi?prog=silent HTTP/1.0\r\n\r\n")
                client.recv(1000)
        self.assertTrue(becomes_true(lambda: b"divide by 0" in unit.get("/cscript.cgi?prog=bad")[2]))
        self.assertEqual(unit.get("/cscript.cgi?prog=bad")[0], 500)
        self.assertTrue(becomes_true(lambda: "Empty" in unit.console("dir /tempdrive")))
        status, _, text = unit.get("/cscript.cgi?prog=late")  # what it has said stays as it is
        self.assertEqual(status, 200)
        self.assertRegex(text, rb"^half Veltrun: .*divide by 0")

    def test_a_program_hears_what_was_not_written_and_keeps_the_old_file(self):
        unit = self.unit_with({"qnc/fetch.c": FETCH, "rates/old.txt": b"old"})
        self.assertIn("-1 0 -1 old\r\n", unit.console("QNC /appdrive/qnc/fetch"))

    def test_a_program_serves_a_port(self):
        unit = self.unit_with({"qnc/hello.c": b'int main(void) { puts("hello"); return 0; }\n',
                               "etc/daemons.ini": b"[hello]\nport=9050\ncscript=hello.c\n"})
        for _ in range(40):  # more than at once
            with unit.connect(9050) as client:
                self.assertEqual(receive_all(client), b"hello\n")

    def test_programs_speak_modbus(self):
        unit = self.unit_with({"qnc/slave.c": SLAVE, "qnc/master.c": MASTER})
        unit.console("QNCEXEC /appdrive/qnc/slave")
        self.assertTrue(becomes_true(lambda: "0 1 2 4321 777 -1\r\n" in unit.console("QNC /appdrive/qnc/master 1502")))
        with unit.connect(1502) as page, unit.connect(1502) as master:
            page.sendall(b"POST /ab")
            master.sendall(bytes.fromhex("000700000006010300010001"))
            receive_until(master, bytes.fromhex("0007000000050103020309"))
            self.assertEqual(receive_all(page), b"")
        outside = unit.port(1600)
        with socket.create_server(("127.0.0.1", outside)):  # a slave of this machine, which is silent
            self.assertIn("\n0 -1 ", unit.console(f"QNC /appdrive/qnc/master {outside}"))

    def test_programs_serve_and_read_serial_lines(self):
        unit = self.unit_with({"qnc/slave.c": SERIAL_SLAVE, "qnc/scale.c": SCALE})
        unit.console("QNCEXEC /appdrive/qnc/slave")
        line = os.open(f"{unit.data}/serial/com3", os.O_RDWR | os.O_NOCTTY | os.O_NONBLOCK)
        self.addCleanup(os.close, line)
        heard = b""

        def answers():
            nonlocal heard
            # Another one's question and answer, noise, and then what is for this one
            for message in (rtu(b"\2\3\0\0\0\1"), rtu(b"\2\3\6" + bytes(6)), b"\7\7\7", rtu(b"\7\3\0\1\0\1")):
                os.write(line, message)
                time.sleep(0.1)
            with contextlib.suppress(BlockingIOError):
                heard += os.read(line, 1000)
            return len(heard) >= 7

        self.assertTrue(becomes_true(answers))
        self.assertEqual(heard[:7], rtu(b"\7\3\2\3\x09"))
        unit.console("svars baudrate[3] 4800")
        with unit.connect(23) as session:
            session.sendall(b"QNC /appdrive/qnc/scale\r\n")
            receive_until(session, b"waiting")
            self.assertIn("4800", unit.control("serial 4"))
            with open(f"{unit.data}/serial/com4", "wb", buffering=0) as scale:
                scale.write(b"12.5 kg\n")
                receive_until(session, b"<12.5 kg")
                scale.write(b"13 kg\n")
                receive_until(session, b"<13 kg")

    def test_a_program_takes_no_late_answer_for_the_next_one(self):
        unit = self.unit_with({"qnc/asks.c": SERIAL_MASTER})
        unit.console("svars baudrate[3] 4800")
        line = os.open(f"{unit.data}/serial/com3", os.O_RDWR | os.O_NOCTTY | os.O_NONBLOCK)
        self.addCleanup(os.close, line)

        def heard():
            with contextlib.suppress(BlockingIOError):
                return os.read(line, 1000)

        words = itertools.count(2)

        def attempt():  # a busy machine may be later than the program waits
            word = next(words)
            os.write(line, rtu(b"\7\3\2\0\1"))
            time.sleep(0.2)
            heard()
            session.sendall(b"k")
            self.assertTrue(becomes_true(heard))
            os.write(line, rtu(bytes([7, 3, 2, 0, word])))
            self.assertIn(f"word {word}\r\n".encode(), receive_until(session, b"\r\n"))

        with unit.connect(23) as session:
            session.sendall(b"QNC /appdrive/qnc/asks\r\n")
            receive_until(session, b"ready\r\n")
            self.assertIn("9600", unit.control("serial 3"))
            self.assertIn("4800", unit.control("serial 4"))
            eventually(attempt)

    def test_headers_tell_what_may_be_called_unless_somebody_has_changed_them(self):
        def text(name):
            return subprocess.run(["mtype", "-i", f"{unit.data}/card.img@@{CARD_VOLUME}", f"::/qnc/include/{name}"],
                                  capture_output=True, check=True).stdout

        unit = self.unit_with({"qnc/page.c": PAGE})
        unit.stop()
        with_calls = text("modbus.h")
        self.assertIn(b"read_coil_status(", with_calls)
        put(unit, {"qnc/include/modbus.h": with_calls[:with_calls.index(b"/*")], "qnc/include/xml.h": b"/* mine */\n"})
        unit.start()
        unit.stop()
        self.assertEqual(text("modbus.h"), with_calls)
        self.assertEqual(text("xml.h"), b"/* mine */\n")

    def test_a_program_ends_whatever_it_waits_for(self):
        silent = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        unit = self.unit_with({
            f"qnc/{name}.c": ("int main(void) { char text[60]; "
                              'printf("HTTP/1.0 200 OK\\r\\n\\r\\nwaiting"); '
                              f"{call.replace('%d', str(silent.getsockname()[1]))}; return 0; }}\n").encode()
            for name, call in WAITS.items()})
        unit.control("keyboard 1 insert")
        for name in WAITS:
            with self.subTest(name):
                with unit.connect(80) as client:
                    client.sendall(f"GET /cscript.cgi?prog={name} HTTP/1.0\r\n\r\n".encode())
                    receive_until(client, b"waiting")
                    self.assertNotIn("NOSCRIPT", unit.console("svars cscript_language"))
                self.assertTrue(becomes_true(lambda: "NOSCRIPT" in unit.console("svars cscript_language")))

    def test_a_program_reads_a_keyboard_until_it_is_pulled_out(self):
        unit = self.unit_with({"qnc/keys.c": KEYS})
        unit.control("keyboard 1 insert")
        with unit.connect(23) as session:
            session.sendall(b"QNC /appdrive/qnc/keys\r\n")
            receive_until(session, b"listening\r\n")
            unit.control("keyboard 1 key 42 1")  # the left shift
            unit.control("keyboard 1 key 30 1")
            receive_until(session, b"key 1001e\r\n")
            unit.control("keyboard 1 remove")
            receive_until(session, b"gone\r\n")

    def test_basic(self):
        mark = b"\xef\xbb\xbf"  # with which some editors begin
        unit = self.unit_with({"BASIC/SYSTEM.BAS": mark + BASIC,
                               "BASIC/hello.c": mark + b'int main(void) { puts("hello"); return 0; }\n'})
        with unit.connect(23) as session:
            session.sendall(b"ZUVIDO\r\n")
            receive_until(session, b"<one two >\r\n")
            session.sendall(b"PRINT 6*7\r")
            receive_until(session, b" 42\r\n")
            session.sendall(b'CHDIR "/appdrive/BASIC":EXEC "QNC ./hello"\r')  # in the folder of the program
            receive_until(session, b"hello\r\n")
            session.sendall(b"DRIVE 15,1,1\r")
            receive_until(session, b"output 1\r\n")

            def lists_all():  # a busy machine may be too slow for it
                session.sendall(b"SVARS\r")
                return b"\r\nactivity_mode = 0\r\n" in receive_until(session, b"\r\nzq_copyright = ")
            self.assertTrue(becomes_true(lists_all))
            session.sendall(b'ALARMPIC 1,"/appdrive/gate.jpg","hi","Gate"\r\x04')
            receive_until(session, b"HXR2> ")
        log = "type /logdrive/logs/log.txt"
        self.assertTrue(becomes_true(lambda: "No picture of camera 1 for /appdrive/gate.jpg" in unit.console(log)))

    def test_basic_waits_for_a_program_with_one_process_alone(self):
        unit = self.unit_with({"BASIC/SYSTEM.BAS": b'10 EXEC "QNC /appdrive/qnc/endless"\r\n',
                               "qnc/endless.c": ENDLESS})
        # It needs nobody who reads what it prints.
        self.assertTrue(becomes_true(lambda: "counts" in unit.console("svars user_type")))
        with unit.connect(23) as session:
            session.sendall(b"ZUVIDO\r\nPRINT 6*7\r")
            receive_until(session, b" 42\r\n")
            session.sendall(b"STOP\r")  # and it goes with its process
            receive_until(session, b"program interrupted")

    def test_basic_does_not_wait_for_a_terminal_that_hangs(self):
        unit = self.unit_with({"BASIC/SYSTEM.BAS": b"10 END\r\n"})
        with unit.connect(23) as session:  # which takes a few MB before it hangs
            session.sendall(b'ZUVIDO\r\n10 FOR I%=1 TO 40000: PRINT STRING$(255,"x"): NEXT\r'
                            b'20 VARSET "site_id","watches on"\rRUN\r')
            self.assertTrue(becomes_true(lambda: "watches on" in unit.console("svars site_id")))
            # Nor does it keep others out for long.
            self.assertIn("currently in use", unit.console("ZUVIDO", "\x04"))
            self.assertTrue(becomes_true(lambda: "ZUvido" in unit.console("ZUVIDO", "\x04")))

    def test_basic_protects_recordings_for_ever(self):
        unit = self.unit_with({"BASIC/SYSTEM.BAS": b"10 END\r\n"}, "--camera", "1=test:352x288")
        unit.console("svars max_prot_part_percent 100")
        self.assertTrue(becomes_true(lambda: unit.get("/vparts.cgi?format=csv")[2]))  # it records
        with unit.connect(23) as session:
            session.sendall(b"ZUVIDO\r\nPROTECT JULIAN-3600,7200,1\rPRINT 6*7\r")
            self.assertNotIn(b"ERROR", receive_until(session, b" 42\r\n"))
        self.assertIn(b", 2147483647, ", unit.get("/vparts.cgi?format=csv")[2])

    def test_basic_begins_again_until_somebody_mends_the_program(self):
        unit = self.unit_with({"BASIC/SYSTEM.BAS": b"10 PRINT 1/0\r\n"}, "--movable-time")
        with unit.connect(23) as session:
            session.sendall(b"ZUVIDO\r\n")
            receive_until(session, b"Divide by zero\r\n>>")
            self.assertTrue(becomes_true(lambda: "line 10: Divide by zero" in unit.console("type /logdrive/logs/log.txt")))
            unit.control("time +31")
            self.assertIn(b"Reloading /appdrive/BASIC/SYSTEM.BAS\r\n", receive_until(session, b"Divide by zero"))
            session.sendall(b'10 PRINT "mended"\rRUN\r')
            receive_until(session, b"mended\r\n")
            unit.control("time +31")
            session.sendall(b"PRINT 6*7\r")
            self.assertNotIn(b"Reloading", receive_until(session, b" 42\r\n"))

    def test_basic_gives_up_a_program_that_always_fails(self):
        unit = self.unit_with({"BASIC/SYSTEM.BAS": b"10 PRINT 1/0\r\n"}, "--movable-time")
        with unit.connect(23) as session:
            session.sendall(b"ZUVIDO\r\n")
            for reloads in (True,) * 5 + (False,):
                session.sendall(b"PRINT 6*7\r")  # whoever gets an answer finds the fault noted
                receive_until(session, b" 42\r\n")
                unit.control("time +31")
                if reloads:
                    receive_until(session, b"Divide by zero")
            unit.console("version")  # gives it time to begin once more
            session.sendall(b"PRINT 6*7\r")
            self.assertNotIn(b"Reloading", receive_until(session, b" 42\r\n"))


if __name__ == "__main__":
    unittest.main()
