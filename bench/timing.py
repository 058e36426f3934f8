"""Helpers of the benchmarks. A statement is timed several times by the program that runs it, a short one for a tenth of
a second, and the program prints the shortest time as its last word."""
import pathlib
import subprocess
import sys
import tempfile

PYTHON = "/usr/bin/python3"  # Debian's packages may be missing in another one
TQ = pathlib.Path(sys.argv[1] if len(sys.argv) > 1 else "build/bin/tq").resolve()


def python_has(module):
    return subprocess.run([PYTHON, "-c", f"import {module}"], stderr=subprocess.DEVNULL).returncode == 0


def seconds(command):
    done = subprocess.run(command, stdin=subprocess.DEVNULL, capture_output=True, text=True)
    words = done.stdout.split()
    if done.returncode or not words:
        sys.exit(f"{command[0]} failed:\n{done.stderr}")
    return float(words[-1])


def tq_seconds(setup, statement, rounds=5, repeats=1):
    """The time of a statement of the language; with repeats, of each where a single one is too short."""
    with tempfile.TemporaryDirectory() as folder:
        source = pathlib.Path(folder, "bench.pro")
        source.write_text(f"""{setup}
best = 9d & i = 0 & start = systime(1)
while i++ lt {rounds} or systime(1) - start lt 0.1 do begin & $
  t = systime(1) & for k = 1, {repeats} do {statement} & best = best < (systime(1) - t) & end
print, best / {repeats}
""")
        return seconds([TQ, source])


def python_seconds(setup, statement, rounds=5, repeats=1):
    return seconds([PYTHON, "-c", f"""import time
{setup}
best = 9
i = 0
start = time.time()
while i < {rounds} or time.time() - start < 0.1:
    i += 1
    t = time.time()
    for k in range({repeats}): {statement}
    best = min(best, time.time() - t)
print(best / {repeats})
"""])
