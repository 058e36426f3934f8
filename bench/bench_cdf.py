"""400 MB of FLOAT written to a new CDF file and read back, beside WRITEU and READU."""
import tempfile

from timing import tq_seconds

WRITE = {
    "cdf": "begin & id = cdf_create('a', /clobber) & v = cdf_varcreate(id, 'v', 1, dimensions=1000000) & "
           "cdf_varput, id, 'v', a & cdf_close, id & end",
    "raw": "begin & openw, 1, 'a' & writeu, 1, a & close, 1 & end",
}
READ = {
    "cdf": "begin & id = cdf_open('a') & cdf_varget, id, 'v', b, rec_count=100 & cdf_close, id & end",
    "raw": "begin & openr, 1, 'a' & readu, 1, b & close, 1 & end",
}


def rows():
    with tempfile.TemporaryDirectory() as folder:
        setup = f"cd, '{folder}' & a = findgen(1000000, 100)"
        times = {(what, how): tq_seconds(setup + (" & b = a" if what == "read" else ""), statement, rounds=4)
                 for what, statements in (("write", WRITE), ("read", READ)) for how, statement in statements.items()}
    yield "CDF_VARPUT, 400 MB", times["write", "cdf"], "WRITEU", times["write", "raw"]
    yield "CDF_VARGET, 400 MB", times["read", "cdf"], "READU", times["read", "raw"]
