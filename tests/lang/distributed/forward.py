"""Forwards one connection from a socket file to a port, as SSH does: forward.py FILE PORT."""
import contextlib
import os
import socket
import sys
import threading


def pump(source, target):
    with contextlib.suppress(OSError):
        while data := source.recv(1 << 16):
            target.sendall(data)
    with contextlib.suppress(OSError):
        target.shutdown(socket.SHUT_RDWR)


listener = socket.socket(socket.AF_UNIX)
listener.bind(sys.argv[1])
listener.listen()
if os.fork():
    sys.exit()
for stream in range(3):
    os.close(stream)
listener.settimeout(60)
here = listener.accept()[0]
there = socket.create_connection(("127.0.0.1", int(sys.argv[2])))
threading.Thread(target=pump, args=(here, there)).start()
pump(there, here)
