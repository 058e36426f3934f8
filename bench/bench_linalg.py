"""Linear algebra beside NumPy and SciPy on the same LAPACK."""
from timing import python_has, python_seconds, tq_seconds

N = 1000
SETUP = f"a = randomu(1, {N}, {N}, /double) & s = a + transpose(a) & b = dindgen({N}) & b2 = a[0:99, *]"
NUMPY = f"""import numpy as np, scipy.linalg as sl
a = np.random.rand({N}, {N})
s = a + a.T
b = np.arange({N}.0)
b2 = a[:, :100]"""
SINGULAR = "la_svd, a, w, u, v, /divide_conquer", "u, w, vt = np.linalg.svd(a)"
CASES = [
    # what, statement of tq, yardstick, its statement
    ("solve", "x = la_linear_equation(a, b)", "NumPy", "np.linalg.solve(a, b)"),
    ("solve, 100 right sides", "x = la_linear_equation(a, b2)", "NumPy", "np.linalg.solve(a, b2)"),
    ("determinant", "x = la_determ(a)", "NumPy", "np.linalg.det(a)"),
    ("invert", "x = la_invert(a)", "NumPy", "np.linalg.inv(a)"),
    ("eigenvalues", "x = la_eigenproblem(a)", "NumPy", "np.linalg.eigvals(a)"),
    ("symmetric", "x = la_eigenql(s, method=2, eigenvectors=v)", "NumPy", "np.linalg.eigh(s)"),
    ("symmetric, default", "x = la_eigenql(s, eigenvectors=v)", "SciPy, same way", "sl.eigh(s, driver='evx')"),
    ("singular values", "la_svd, a, w, u, v, /divide_conquer", "NumPy",
     "np.linalg.svd(a, full_matrices=False)"),
    ("singular values, default", "la_svd, a, w, u, v", "SciPy, same way",
     "sl.svd(a, full_matrices=False, lapack_driver='gesvd')"),
]
SMALL = [
    ("solve 3 x 3", "x = la_linear_equation(a, b)", "np.linalg.solve(a, b)"),
    ("invert 3 x 3", "x = la_invert(a)", "np.linalg.inv(a)"),
    ("determinant 3 x 3", "x = la_determ(a)", "np.linalg.det(a)"),
]
COUNT = 100_000
SMALL_SETUP = "a = randomu(1, 3, 3, /double) & b = dindgen(3)"
SMALL_NUMPY = "import numpy as np\na = np.random.rand(3, 3)\nb = np.arange(3.0)"


def rows():
    if not python_has("scipy.linalg"):
        return
    for what, ours, yardstick, theirs in CASES:
        yield f"{what}, {N} x {N}", tq_seconds(SETUP, ours), yardstick, python_seconds(NUMPY, theirs)
    yield (f"solve by singular values, {N} x {N}", tq_seconds(f"{SETUP} & {SINGULAR[0]}", "x = svsol(u, w, v, b)"),
           "NumPy", python_seconds(f"{NUMPY}\n{SINGULAR[1]}", "vt.T @ (u.T @ b / w)"))
    for what, ours, theirs in SMALL:
        yield (f"{what}, {COUNT:,} times", COUNT * tq_seconds(SMALL_SETUP, ours, 5, 10_000), "NumPy",
               COUNT * python_seconds(SMALL_NUMPY, theirs, 5, 10_000))
