"""Elements picked and replaced by index arrays, beside NumPy."""
from timing import python_has, python_seconds, tq_seconds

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


def rows():
    if not python_has("numpy"):
        return
    for what, ours, theirs in CASES:
        yield (what, tq_seconds(f"""a = findgen({N})
v = randomu(1, {N})
idx = long(randomu(2, {N}) * {N})
w = lindgen({N})""", ours), "NumPy", python_seconds(f"""import numpy as np
a = np.arange({N}, dtype=np.float32)
v = np.random.rand({N}).astype(np.float32)
idx = np.random.randint(0, {N}, {N})
w = np.arange({N})""", theirs))
