"""Whole arrays summed, searched, sorted, turned and counted, beside NumPy."""
import subprocess
from timing import seconds, tq_seconds

CASES = [
    # what, elements, statement of tq, of NumPy
    ("total", 10_000_000, "b = total(a)", "b = np.sum(a)"),
    ("where", 10_000_000, "b = where(a gt 0.5)", "b = np.nonzero(a > 0.5)[0]"),
    ("min", 10_000_000, "b = min(a)", "b = np.min(a)"),
    ("transpose", 10_000_000, "b = transpose(m)", "b = np.ascontiguousarray(m.T)"),
    ("sort", 1_000_000, "b = sort(a)", "b = np.argsort(a)"),
    ("histogram", 10_000_000, "b = histogram(a, min=0., max=1., nbins=100)",
     "b = np.histogram(a, bins=100, range=(0, 1))"),
]


def tq(n, statement):
    return tq_seconds(f"""a = randomu(1, {n})
m = reform(a, 2000, {n // 2000})
best = 9d
for i = 0, 6 do begin & t = systime(1) & {statement} & best = best < (systime(1) - t) & end
print, best
""")


def numpy(n, statement):
    return seconds(["/usr/bin/python3", "-c", f"""
import time, numpy as np
a = np.random.rand({n}).astype(np.float32)
m = a.reshape({n // 2000}, 2000)
best = 9
for i in range(7):
    t = time.time()
    {statement}
    best = min(best, time.time() - t)
print(best)
"""])


def rows():
    if subprocess.run(["/usr/bin/python3", "-c", "import numpy"], stderr=subprocess.DEVNULL).returncode:
        return
    for what, n, ours, theirs in CASES:
        yield what, tq(n, ours), "NumPy", numpy(n, theirs)
