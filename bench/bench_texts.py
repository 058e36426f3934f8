"""Texts sorted, written and read, and structures in files, beside Python and NumPy; SIN of large angles beside that of
small ones."""
import tempfile
from timing import python_has, python_seconds, tq_seconds

RECORDS = """import numpy as np
s = np.zeros(2000000, np.dtype([('a', 'i4'), ('b', 'f4'), ('c', 'f8')]))
s.tofile('{0}')"""
TEXTS = [
    # what, preparation and statement of tq, of Python
    ("sort, a million texts", "s = strtrim(long(randomu(1, 1000000) * 1e9), 2)", "b = sort(s)",
     "import random\ns = [str(random.randrange(10**9)) for _ in range(10**6)]",
     "b = sorted(range(len(s)), key=s.__getitem__)"),
    ("string(j, format='(i5)'), 100,000 times", "", "for j = 0L, 99999 do s = string(j, format='(i5)')", "",
     "['%5d' % j for j in range(100000)]"),
    ("reads, 100,000 times", "x = 0.", "for j = 0L, 99999 do reads, '12.5', x", "",
     "[float('12.5') for j in range(100000)]"),
]


def rows():
    small, large = (tq_seconds(f"a = findgen(10000000L) / 100 + {first}", "b = sin(a)") for first in ("0", "2e5"))
    yield "sin(a) above 2e5, 10,000,000", large, "below 1e5", small
    for what, prepare, ours, setup, theirs in TEXTS:
        yield what, tq_seconds(prepare, ours), "Python", python_seconds(setup, theirs)
    if not python_has("numpy"):
        return
    with tempfile.NamedTemporaryFile() as file:
        ours = f"s = replicate({{a: 0L, b: 0., c: 0d}}, 2000000L) & openu, 1, '{file.name}'"
        theirs = RECORDS.format(file.name)
        yield ("writeu, 2 million structures", tq_seconds(ours, "begin & point_lun, 1, 0 & writeu, 1, s & end"),
               "NumPy", python_seconds(theirs, f"s.tofile('{file.name}')"))
        yield ("readu, 2 million structures", tq_seconds(ours, "begin & point_lun, 1, 0 & readu, 1, s & end"),
               "NumPy", python_seconds(theirs, f"s = np.fromfile('{file.name}', s.dtype)"))
