"""Slaves on this machine: work spread over eight of them beside eight plain processes, and large values beside a plain
socket."""
import contextlib
import os
import pathlib
import signal
import subprocess
import tempfile
import time
from timing import TQ, python_seconds, seconds

WORK = "s = 0d & for i = 1L, 40000000 do s = s + 1d / i"
SOCKET = """import os, socket
n = 400000000
server = socket.create_server(('127.0.0.1', 0))
if os.fork() == 0:
    data, peer = bytes(n), server.accept()[0]
    while peer.recv(1): peer.sendall(data)
    os._exit(0)
peer = socket.create_connection(server.getsockname())
room = memoryview(bytearray(n))
def copy():
    peer.sendall(b'x')
    got = 0
    while got < n: got += peer.recv_into(room[got:])"""


@contextlib.contextmanager
def daemon():
    """The port of a daemon, which ends with the scope."""
    with tempfile.TemporaryDirectory() as folder:
        log = pathlib.Path(folder, "log")
        subprocess.run([TQ, "--daemon", "--port=0", f"--logfile={log}"], check=True)
        while not log.exists() or " port " not in log.read_text():
            time.sleep(0.01)
        try:
            yield int(log.read_text().split()[-1])
        finally:
            for command in pathlib.Path("/proc").glob("[0-9]*/cmdline"):
                with contextlib.suppress(OSError):
                    if f"--logfile={log}".encode() in command.read_bytes():
                        os.kill(int(command.parent.name), signal.SIGTERM)


def program(folder, text):
    source = pathlib.Path(folder, "bench.pro")
    source.write_text(text)
    return [TQ, source]


def rows():
    with daemon() as port, tempfile.TemporaryDirectory() as folder:
        start = f"""s = objarr(8)
for i = 0, 7 do s[i] = obj_new('DTQ_SLAVE', host='127.0.0.1', port={port})
"""
        slaves = seconds(program(folder, start + f"""t = systime(1)
for i = 0, 7 do s[i]->execute, '{WORK}'
dtq_join, s, /all
print, systime(1) - t
"""))
        command = program(folder, WORK + "\n")
        begin = time.time()
        for process in [subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL,
                                         stderr=subprocess.DEVNULL) for _ in range(8)]:
            process.wait()
        yield "a loop on eight slaves", slaves, "eight processes", time.time() - begin

        plain = python_seconds(SOCKET, "copy()")
        for what, statement in [("400 MB from a slave", "y = s->getvar('x')"), ("400 MB to a slave", "s->setvar, 'x', x")]:
            taken = seconds(program(folder, f"""s = obj_new('DTQ_SLAVE', host='127.0.0.1', port={port})
x = fltarr(100000000)
s->setvar, 'x', x
best = 9d
for i = 1, 5 do begin & t = systime(1) & {statement} & best = best < (systime(1) - t) & end
print, best
"""))
            yield what, taken, "plain socket", plain
