"""Statement by statement work beside the same programs in Lua."""
import pathlib
import tempfile
from timing import seconds, tq_seconds

# Name, statement of the language, the same in Lua; each runs inside a routine.
CASES = [
    ("s = s + 1d / i, 3 million times", "s = 0d & for i = 1L, 3000000 do s = s + 1d / i",
     "local s = 0.0; for i = 1, 3000000 do s = s + 1.0 / i end"),
    ("e[i] gt 0.5, a million times",
     "c = 0L & e = findgen(1000000) / 1e6 & for i = 0L, 999999 do if e[i] gt 0.5 then c = c + 1",
     "local c, e = 0, {}; for i = 0, 999999 do e[i] = i / 1e6 end; "
     "t = os.clock(); for i = 0, 999999 do if e[i] > 0.5 then c = c + 1 end end"),
    ("WHILE, 3 million times", "i = 0L & while i lt 3000000 do i = i + 1",
     "local i = 0; while i < 3000000 do i = i + 1 end"),
    ("fields of a structure, 2 million times",
     "s = {a: 0L, b: 1d} & for i = 1L, 1000000 do begin & s.a = s.a + 1 & s.b = s.b * 1.5d & end",
     "local s = {a = 0, b = 1.0}; for i = 1, 1000000 do s.a = s.a + 1; s.b = s.b * 1.5 end"),
    ("a[i].b.c, 2 million times", "a = replicate({b: {c: 0L}}, 1000) & "
     "for j = 1, 1000 do for i = 0L, 999 do a[i].b.c = a[i].b.c + 1",
     "local a = {}; for i = 0, 999 do a[i] = {b = {c = 0}} end; "
     "for j = 1, 1000 do for i = 0, 999 do a[i].b.c = a[i].b.c + 1 end end"),
    ("a[i, j], a million times", "a = lonarr(1000, 1000) & for j = 0L, 999 do for i = 0L, 999 do a[i, j] = i + j",
     "local a = {}; for j = 0, 999 do a[j] = {}; for i = 0, 999 do a[j][i] = 0 end end; "
     "t = os.clock(); for j = 0, 999 do for i = 0, 999 do a[j][i] = i + j end end"),
    ("a list of 200,000 pointers", "p = ptr_new() & for i = 1L, 200000 do p = ptr_new({next: p, value: i}) & "
     "n = 0L & while ptr_valid(p) do begin & n = n + (*p).value & p = (*p).next & end",
     "local p; for i = 1, 200000 do p = {next = p, value = i} end; "
     "local n = 0; while p do n = n + p.value; p = p.next end"),
]


def lua_seconds(code):
    return seconds(["lua5.4", "-e", f"""
local best = 9
for round = 1, 5 do
  t = os.clock()  -- a task that has to prepare something begins anew behind it
  do {code} end
  best = math.min(best, os.clock() - t)
end
print(best)"""])


def rows():
    with tempfile.TemporaryDirectory() as folder:
        source = "".join(f"pro task{i}\n{code}\nend\n" for i, (_, code, _) in enumerate(CASES))
        pathlib.Path(folder, "tasks.pro").write_text(source + "pro tasks\nend\n")
        for i, (what, _, lua) in enumerate(CASES):
            yield what, tq_seconds(f"!path = '{folder}'\ntasks", f"task{i}"), "Lua", lua_seconds(lua)
