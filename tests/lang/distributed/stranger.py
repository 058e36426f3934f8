"""Greets a daemon in a wrong way, many times, and asks for its state: stranger.py PORT prints all that it has sent."""
import contextlib
import socket
import struct
import sys

MARK, OP_STATUS = b"\xa5" * 4 + b"\x5a" * 4, 13

answers = set()
for _ in range(50):
    with socket.create_connection(("127.0.0.1", int(sys.argv[1]))) as connection:
        answer = b""
        with contextlib.suppress(ConnectionError):
            connection.sendall(b"DTQ000L " + MARK + struct.pack("<4I", 1, 0, OP_STATUS, 0))
            while data := connection.recv(1 << 16):
                answer += data
        answers.add(answer)
print(*(answer.decode("latin-1") for answer in answers), sep="\n")
