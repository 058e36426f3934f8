"""Whole arrays summed, searched, sorted, turned and counted, beside NumPy."""
from timing import python_has, python_seconds, tq_seconds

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


def rows():
    if not python_has("numpy"):
        return
    for what, n, ours, theirs in CASES:
        yield (what, tq_seconds(f"a = randomu(1, {n}) & m = reform(a, 2000, {n // 2000})", ours), "NumPy",
               python_seconds(f"""import numpy as np
a = np.random.rand({n}).astype(np.float32)
m = a.reshape({n // 2000}, 2000)""", theirs))
