"""Operators on whole FLOAT arrays beside numexpr, which also works block by block on all threads, and the matrix
product beside NumPy's on the same BLAS."""
import subprocess
from timing import seconds, tq_seconds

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
ROUNDS = 3  # taken in turns, since others may use the machine


def tq(setup, statement, repeats=1):
    return tq_seconds(f"""{setup}
best = 9d
for i = 1, 25 do begin & t = systime(1) & for k = 1, {repeats} do {statement} & best = best < (systime(1) - t) & end
print, best / {repeats}
""")


def python(setup, statement, repeats=1):
    return seconds(["/usr/bin/python3", "-c", f"""
import os, time, numpy as np
{setup}
best = 9
for i in range(25):
    t = time.time()
    for k in range({repeats}): {statement}
    best = min(best, time.time() - t)
print(best / {repeats})
"""])


def best(*measures):
    """The best time of each of several measurements."""
    return [min(times) for times in zip(*([m() for m in measures] for _ in range(ROUNDS)))]


def rows():
    if subprocess.run(["/usr/bin/python3", "-c", "import numexpr"], stderr=subprocess.DEVNULL).returncode:
        return
    sum_time = None
    for n, repeats, ours, theirs in CASES:
        time, other = best(
            lambda: tq(f"a = randomu(1, {n}) & b = randomu(2, {n}) & c = a", f"c = {ours}", repeats),
            lambda: python(f"""import numexpr as ne
ne.set_num_threads(os.cpu_count())
a, b, c = (np.random.rand({n}).astype(np.float32) for _ in range(3))
two, three = np.float32(2), np.float32(3)""", f"ne.evaluate('{theirs}', out=c)", repeats))
        yield f"{ours}, {n:,}", time, "numexpr", other
        sum_time = sum_time or time
        if ours == LONG_EXPRESSION:
            yield ours, time, "a + b", sum_time
    time, other = best(lambda: tq("a = randomu(1, 1000, 1000)", "b = a # a"),
                       lambda: python("a = np.random.rand(1000, 1000).astype(np.float32)", "b = a @ a"))
    yield "a # a, 1000 x 1000", time, "NumPy", other
