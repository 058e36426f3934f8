"""Operators on whole FLOAT arrays beside numexpr, which also works block by block on all threads, and the matrix
product beside NumPy's on the same BLAS."""
from timing import python_has, python_seconds, tq_seconds

LONG_EXPRESSION = "a * 2.0 + b / 3.0 - a * b"
CASES = [
    # elements, statements timed at once, expression of tq, of numexpr (where 2.0 would be a double)
    (10_000_000, 1, "a + b", "a + b"),
    (10_000_000, 1, "sqrt(a)", "sqrt(a)"),
    (10_000_000, 1, "sin(a)", "sin(a)"),
    (10_000_000, 1, LONG_EXPRESSION, "a * two + b / three - a * b"),
    (1_000_000, 10, "a + b", "a + b"),
    (200_000, 50, "a + b", "a + b"),
]
ROUNDS = 25
NUMEXPR = """import os, numpy as np, numexpr as ne
ne.set_num_threads(os.cpu_count())
a, b, c = (np.random.rand({}).astype(np.float32) for _ in range(3))
two, three = np.float32(2), np.float32(3)"""
ANGLES = NUMEXPR.format(1) + """
a = np.arange(10000000.) / 100 + {}
c = np.empty_like(a)"""
MATRIX = """import numpy as np
a = np.random.rand(1000, 1000).astype(np.float32)"""


def best(*measures):
    """The best time of each of several measurements, taken in turns, since others may use the machine."""
    return [min(times) for times in zip(*([m() for m in measures] for _ in range(3)))]


def rows():
    if not python_has("numexpr"):
        return
    sum_time = None
    for n, repeats, ours, theirs in CASES:
        time, other = best(
            lambda: tq_seconds(f"a = randomu(1, {n}) & b = randomu(2, {n}) & c = a", f"c = {ours}", ROUNDS, repeats),
            lambda: python_seconds(NUMEXPR.format(n), f"ne.evaluate('{theirs}', out=c)", ROUNDS, repeats))
        yield f"{ours}, {n:,}", time, "numexpr", other
        sum_time = sum_time or time
        if ours == LONG_EXPRESSION:
            yield ours, time, "a + b", sum_time
    for start, angles in (0, "up to 1e5"), (1e9, "above 1e9"):
        time, other = best(lambda: tq_seconds(f"a = dindgen(10000000L) / 100 + {start}", "b = sin(a)"),
                           lambda: python_seconds(ANGLES.format(start), "ne.evaluate('sin(a)', out=c)"))
        yield f"sin(a) of DOUBLE {angles}, 10,000,000", time, "numexpr", other
    time, other = best(lambda: tq_seconds("a = randomu(1, 1000, 1000)", "b = a # a", ROUNDS),
                       lambda: python_seconds(MATRIX, "b = a @ a", ROUNDS))
    yield "a # a, 1000 x 1000", time, "NumPy", other
