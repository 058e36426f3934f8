"""Texts sorted, written, read and put together, structures and containers beside Python and NumPy; SIN of large angles
beside that of small ones."""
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
    ("printf, 1, j, format='(i5)', 100,000 times", "openw, 1, '/dev/null'",
     "for j = 0L, 99999 do printf, 1, j, format='(i5)'", "f = open('/dev/null', 'w')",
     "[f.write('%5d\\n' % j) for j in range(100000)]"),
    ("s = s + ',' + strtrim(j, 2), 300,000 times", "",
     "begin & s = '' & for j = 0L, 299999 do s = s + ',' + strtrim(j, 2) & end",
     """def grow():
    s = ''
    for j in range(300000): s += ',' + str(j)""", "grow()"),
    ("n_elements(s.x), 100,000 times", "s = {x: fltarr(100000)}", "for j = 0L, 99999 do n = n_elements(s.x)",
     "import types\ns = types.SimpleNamespace(x=[0.0] * 100000)", "[len(s.x) for j in range(100000)]"),
    ("c->remove, o[j], 20,000 objects",
     "c = obj_new('pro_container') & o = objarr(20000) & for i = 0L, 19999 do o[i] = obj_new('pro_container')",
     "begin & c->add, o & for j = 0L, 19999 do c->remove, o[j] & end",
     """def empty():
    c = list(o)
    for x in o: c.remove(x)
o = [object() for j in range(20000)]""", "empty()"),
]


def rows():
    small, large = (tq_seconds(f"a = findgen(10000000L) / 100 + {first}", "b = sin(a)") for first in ("0", "2e5"))
    yield "sin(a) above 2e5, 10,000,000", large, "below 1e5", small
    for what, prepare, ours, setup, theirs in TEXTS:
        yield what, tq_seconds(prepare, ours), "Python", python_seconds(setup, theirs)
    if not python_has("numpy"):
        return
    yield ("create_struct(s, tag, j), 200 times", tq_seconds(
        "", "begin & s = {t: 0L} & for j = 0L, 199 do s = create_struct(s, 't' + strtrim(j, 2), j) & end"), "NumPy",
           python_seconds("""import functools, numpy as np
from numpy.lib.recfunctions import append_fields
def add(s, j): return append_fields(s, 't%d' % j, np.array([j], 'i4'), usemask=False)""",
                          "functools.reduce(add, range(200), np.zeros(1, [('t', 'i4')]))", rounds=2))
    with tempfile.NamedTemporaryFile() as file:
        ours = f"s = replicate({{a: 0L, b: 0., c: 0d}}, 2000000L) & openu, 1, '{file.name}'"
        theirs = RECORDS.format(file.name)
        yield ("writeu, 2 million structures", tq_seconds(ours, "begin & point_lun, 1, 0 & writeu, 1, s & end"),
               "NumPy", python_seconds(theirs, f"s.tofile('{file.name}')"))
        yield ("readu, 2 million structures", tq_seconds(ours, "begin & point_lun, 1, 0 & readu, 1, s & end"),
               "NumPy", python_seconds(theirs, f"s = np.fromfile('{file.name}', s.dtype)"))
