"""Signals and images of a million points: transformed, filtered, resampled and labelled, beside NumPy and SciPy."""
from timing import python_has, python_seconds, tq_seconds

SETUP = """a = randomu(1, 1000, 1000) & w = randomu(2, 5, 5) & b = a gt 0.5 & v = a[*]
c = dcomplex(randomu(3, 1048576)) & c2 = reform(c, 1024, 1024) & c6 = c[0:999999] & c7 = c[0:999978]
x = dindgen(1000, 1000) mod 1000 * 0.9 & y = transpose(x)
p = [0.4, 0.1, 1, 0] & q = [0.2, 1, 0.1, 0]"""

PYTHON_SETUP = """import numpy as np
import scipy.ndimage as nd
a = np.random.rand(1000, 1000).astype(np.float32)
weights = np.random.rand(5, 5).astype(np.float32)
b = a > 0.5
v = a.ravel()
c = np.random.rand(1 << 20).astype(complex)
c2 = c.reshape(1024, 1024)
c6 = c[:1000000]
c7 = c[:999979]
y, x = np.mgrid[0:1000, 0:1000] * 0.9
warp = [[1, 0.1], [0.1, 1]]"""

CASES = [
    ("fft 1024 x 1024", "r = fft(c2)", "np.fft.fft2(c2)"),
    ("fft 2^20", "r = fft(c)", "np.fft.fft(c)"),
    ("fft 10^6", "r = fft(c6)", "np.fft.fft(c6)"),
    ("fft 999979, a prime", "r = fft(c7)", "np.fft.fft(c7)"),
    ("bytscl", "r = bytscl(a)", "((a - a.min()) * (255.9999 / (a.max() - a.min()))).astype(np.uint8)"),
    ("convol 5 x 5", "r = convol(a, w)", "nd.convolve(a, weights)"),
    ("smooth 15", "r = smooth(a, 15)", "nd.uniform_filter(a, 15)"),
    ("smooth 101", "r = smooth(a, 101)", "nd.uniform_filter(a, 101)"),
    ("smooth 10001, a vector", "r = smooth(v, 10001, /edge_truncate)", "nd.uniform_filter1d(v, 10001, mode='nearest')"),
    ("rebin to one row", "r = rebin(a, 1000, 1)", "a.mean(axis=0)"),
    ("interpolate", "r = interpolate(a, x, y)", "nd.map_coordinates(a, [y, x], order=1)"),
    ("interpolate, cubic", "r = interpolate(a, x, y, cubic=-0.5)", "nd.map_coordinates(a, [y, x], order=3)"),
    ("poly_2d, bilinear", "r = poly_2d(a, p, q, 1)", "nd.affine_transform(a, warp, order=1)"),
    ("poly_2d, cubic", "r = poly_2d(a, p, q, 2, cubic=-0.5)", "nd.affine_transform(a, warp, order=3)"),
    ("median 5 x 5", "r = median(a, 5)", "nd.median_filter(a, 5)"),
    ("label_region", "r = label_region(b, /ulong)", "nd.label(b)"),
]


def rows():
    if not python_has("scipy"):
        return
    for what, ours, theirs in CASES:
        yield (what, tq_seconds(SETUP, ours), "SciPy" if "nd." in theirs else "NumPy",
               python_seconds(PYTHON_SETUP, theirs, rounds=3))
