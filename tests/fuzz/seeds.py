"""What the searches with random programs share: they run seed after seed, on all processors."""
import argparse
import concurrent.futures
import os
import pathlib
import sys
import time

ROOT = pathlib.Path(__file__).resolve().parents[2]


def search(description, try_seed, n_sequences):
    """Calls try_seed(tq, seed), which runs that many sequences and returns a list of lines for each failure."""
    parser = argparse.ArgumentParser(description=description, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--tq", default=ROOT / "build/bin/tq", type=pathlib.Path, help="the program to test")
    parser.add_argument("--seed", default=1, type=int)
    parser.add_argument("--seconds", default=0, type=float)
    parser.add_argument("--jobs", default=os.cpu_count(), type=int)
    options = parser.parse_args()
    tq = options.tq.resolve()
    end = time.time() + options.seconds
    seed, failed = options.seed, 0
    with concurrent.futures.ThreadPoolExecutor(options.jobs) as pool:
        while True:
            for problems in pool.map(lambda s: try_seed(tq, s), range(seed, seed + 6)):
                failed += len(problems)
                for problem in problems[:3]:
                    print(*problem, "", sep="\n", flush=True)
            seed += 6
            if time.time() >= end:
                break
    print(f"{(seed - options.seed) * n_sequences} sequences, {failed} failed")
    sys.exit(1 if failed else 0)
