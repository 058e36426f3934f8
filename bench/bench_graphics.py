"""Plots of a million points: into a PostScript file beside gnuplot's, and a smooth curve in memory."""
import subprocess
import tempfile

from timing import tq_seconds

POINTS = 1_000_000
CURVE = f"y = sin(findgen({POINTS}) / 1e5)"
NOISE = f"y = randomn(seed, {POINTS})"
GNUPLOT = ("set terminal postscript; set output '{0}/gnuplot.ps'; unset key; t = time(0.0); "
           "plot '{0}/y' binary array={1} format='%float' using 1 with lines; unset output; print time(0.0) - t")


def gnuplot_seconds(folder, data):
    """The best of three plots of the same points, which it reads as plain numbers."""
    tq_seconds(f"{data} & openw, 1, '{folder}/y' & writeu, 1, y & close, 1", "a = 0", 1)
    script = GNUPLOT.format(folder, POINTS)
    return min(float(subprocess.run(["gnuplot", "-e", script], capture_output=True, text=True, check=True).stderr)
               for _ in range(3))


def rows():
    with tempfile.TemporaryDirectory() as folder:
        for what, data in ("noise", NOISE), ("curve", CURVE):
            other = gnuplot_seconds(folder, data)
            setup = f"{data} & set_plot, 'ps' & device, filename='{folder}/tq.ps'"
            yield f"PLOT into a file, {what}", tq_seconds(setup, "plot, y & device, /close_file", 3), "gnuplot", other
        yield "PLOT in memory, curve", tq_seconds(f"{CURVE} & set_plot, 'z'", "plot, y", 5), "gnuplot / 10", other / 10
