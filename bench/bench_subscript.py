"""Elements picked and replaced by index arrays, beside NumPy."""
import subprocess
from timing import seconds, tq_seconds

N = 10_000_000
CASES = [
    # what, statement of tq, of NumPy
    ("a[idx], any order", "b = a[idx]", "b = a[idx]"),
    ("a[idx], ascending", "b = a[w]", "b = a[w]"),
    ("a[idx] = 0., ascending", "a[w] = 0.", "a[w] = 0"),
    ("a[idx] = v, ascending", "a[w] = v", "a[w] = v"),
    ("a[idx] = v, any order", "a[idx] = v", "a[idx] = v"),
    ("a[where(v gt 0.5)] = 0.", "a[where(v gt 0.5)] = 0.", "a[np.nonzero(v > 0.5)[0]] = 0"),
]


def tq(statement):
    return tq_seconds(f"""a = findgen({N})
v = randomu(1, {N})
idx = long(randomu(2, {N}) * {N})
w = lindgen({N})
best = 9d
for i = 0, 4 do begin & t = systime(1) & {statement} & best = best < (systime(1) - t) & end
print, best
""")


def numpy(statement):
    return seconds(["/usr/bin/python3", "-c", f"""
import time, numpy as np
a = np.arange({N}, dtype=np.float32)
v = np.random.rand({N}).astype(np.float32)
idx = np.random.randint(0, {N}, {N})
w = np.arange({N})
best = 9
for i in range(5):
    t = time.time()
    {statement}
    best = min(best, time.time() - t)
print(best)
"""])


def rows():
    if subprocess.run(["/usr/bin/python3", "-c", "import numpy"], stderr=subprocess.DEVNULL).returncode:
        return
    for what, ours, theirs in CASES:
        yield what, tq(ours), "NumPy", numpy(theirs)
