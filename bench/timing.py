"""Helpers of the benchmarks: each runs a program that measures itself and prints the seconds as its last word."""
import pathlib
import subprocess
import sys
import tempfile

TQ = pathlib.Path(sys.argv[1] if len(sys.argv) > 1 else "build/bin/tq").resolve()


def seconds(command):
    done = subprocess.run(command, stdin=subprocess.DEVNULL, capture_output=True, text=True)
    words = done.stdout.split()
    if done.returncode or not words:
        sys.exit(f"{command[0]} failed:\n{done.stderr}")
    return float(words[-1])


def tq_seconds(program):
    """Runs lines of the language, which take their time with SYSTIME(1)."""
    with tempfile.TemporaryDirectory() as folder:
        source = pathlib.Path(folder, "bench.pro")
        source.write_text(program)
        return seconds([TQ, source])


def cxx_seconds(program):
    """Builds and runs a C++ program; OpenMP gives it as many threads as the machine has."""
    with tempfile.TemporaryDirectory() as folder:
        source, binary = pathlib.Path(folder, "bench.cc"), pathlib.Path(folder, "bench")
        source.write_text(program)
        subprocess.run(["g++", "-std=c++20", "-O3", "-fopenmp", source, "-o", binary], check=True)
        return seconds([binary])
