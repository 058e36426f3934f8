"""Loops, subscripts, calls and the collection of the heap, beside the same programs in Python."""
import pathlib
import tempfile
from timing import python_seconds, tq_seconds

ROUTINES = """function fibonacci, n
  if n lt 2 then return, n
  return, fibonacci(n-1) + fibonacci(n-2)
end
pro sum_up
  s = 0d
  for i = 1L, 3000000 do s = s + 1d / i
end
pro count_large
  a = lindgen(1000000)
  c = 0L
  for i = 0L, 999999 do if a[i] gt 500000 then c = c + 1
end
pro grow
  a = [0L]
  for k = 1L, 300000 do a = [temporary(a), k]
end
pro grow_rows
  a = [0L, 0L, 0L]
  for k = 1L, 300000 do a = [[a], [k, k, k]]
end
pro recurse
  f = fibonacci(24L)
end
pro routines
end
"""
FUNCTIONS = """
def fibonacci(n):
    if n < 2: return n
    return fibonacci(n-1) + fibonacci(n-2)
def sum_up():
    s = 0.0
    for i in range(1, 3000001): s = s + 1.0 / i
def count_large():
    a = list(range(1000000))
    c = 0
    for i in range(1000000):
        if a[i] > 500000: c = c + 1
def grow():
    a = [0]
    for k in range(1, 300001): a.append(k)
def grow_rows():
    a = [[0, 0, 0]]
    for k in range(1, 300001): a.append([k, k, k])
def recurse():
    fibonacci(24)
"""
CASES = [("s = s + 1d / i, 3 million times", "sum_up"), ("a[i] with an IF, a million times", "count_large"),
         ("a = [temporary(a), k], 300,000 times", "grow"), ("a = [[a], [k, k, k]], 300,000 times", "grow_rows"),
         ("recursive Fibonacci of 24", "recurse")]


def rows():
    with tempfile.TemporaryDirectory() as folder:
        pathlib.Path(folder, "routines.pro").write_text(ROUTINES)
        for what, routine in CASES:
            yield (what, tq_seconds(f"!path = '{folder}'\nroutines", routine), "Python",
                   python_seconds(FUNCTIONS, f"{routine}()"))
    yield ("HEAP_GC of a million pointers", tq_seconds("p = ptrarr(1000000L, /allocate_heap)", "heap_gc"), "a second",
           1.0)
