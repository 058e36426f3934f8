// The profiler: calls and times of built-in routines, compiled routines and source lines, and its reports.
#include <algorithm>
#include <cstdarg>
#include <fstream>
#include "core/tq_clock.h"
#include "io/tq_io.h"
#include "machine/tq_state.h"
#include "session/tq_session.h"

namespace tq {

namespace {

// One line of a report, with its times already converted from clock ticks.
struct s_row {
  std::string name;
  uint64_t count;
  double time, self;  // seconds
};

double seconds(uint64_t ticks) { return double(ticks) * c_clock::ms_cvt; }

// The buffer holds 63 characters and a longer result is cut off, so names and paths are appended
// by the callers and never formatted here.
std::string formatted(const char* format, ...) {
  char text[64];
  va_list args;
  va_start(args, format);
  vsnprintf(text, sizeof text, format, args);
  va_end(args);
  return text;
}

c_prof_data* line_of(c_session* session, const c_exec* exec, int line) {
  if (exec->source >= session->sources.values.size()) return nullptr;
  auto& lines = session->sources.values[exec->source].lines;
  return line > 0 && size_t(line) < lines.size() ? &lines[line] : nullptr;
}

}  // namespace

// ---- measuring ----

void c_machine::s_state::profile_enter() {
  const int n = count();
  if (times.size() < size_t(n)) times.resize(n);
  s_times& t = times[n - 1];
  // The slot may still hold the numbers of an earlier activation at the same depth.
  t = s_times();
  t.start = t.line_start = c_clock::ticks();
}

// Charges the last line and the routine; the caller's own time does not run meanwhile.
void c_machine::s_state::profile_leave() {
  const int n = count();
  // A start of 0 marks an activation that is not being measured.
  if (times.size() < size_t(n) || !times[n - 1].start) return;
  profile_line(0);
  s_times& t = times[n - 1];
  const uint64_t time = c_clock::ticks() - t.start;
  if (profile & profile_modules) {
    ++top->exec->prof_calls;
    top->exec->prof_total += time;
    // With 100 ticks in all and 30 in callees, 70 are its own. The minimum keeps the unsigned
    // difference from wrapping below zero.
    top->exec->prof_self += time - std::min(time, t.callees);
  }
  t.start = 0;
  if (n < 2) return;
  // The caller gets the whole time, callees of callees included, once for its routine and once for
  // its current line.
  times[n - 2].callees += time;
  times[n - 2].line_callees += time;
}

void c_machine::s_state::profile_line(int line) {
  const int n = count();
  if (times.size() < size_t(n)) times.resize(n);
  s_times& t = times[n - 1];
  // Further markers with the same number continue the visit, so a loop within one line counts
  // once.
  if (line == t.line) return;
  const uint64_t now = c_clock::ticks();
  // An activation that was already running when measuring began is timed from its first line
  // marker on.
  if (!t.start) t.start = now;
  if (c_prof_data* last = profile & profile_lines ? line_of(session, top->exec, t.line) : nullptr) {
    const uint64_t time = now - t.line_start;
    last->time += time;
    last->self += time - std::min(time, t.line_callees);
  }
  t.line = line;
  t.line_callees = 0;
  if (c_prof_data* next = line_of(session, top->exec, line)) ++next->count;
  // The clock is read again so that the bookkeeping above is not charged to the new line.
  t.line_start = c_clock::ticks();
}

void c_machine::set_debug(int kind, int on) {
  const int bit = kind == 's' ? s_state::profile_system : kind == 'm' ? s_state::profile_modules
                  : kind == 'l' ? s_state::profile_lines : 0;
  // Only when nothing is being measured: switching on a second kind must not disturb the running
  // times of the first.
  if (!m->profile) m->times.clear();  // of an earlier measurement
  m->profile = on ? m->profile | bit : m->profile & ~bit;
}

void c_machine::reset_prof(int kind) {
  const auto clear = [](c_prog* p) { p->prof_calls = p->prof_total = p->prof_self = 0; };
  if (kind == 'l') {
    for (c_source& source : session->sources.values)
      for (c_prof_data& line : source.lines) line = c_prof_data();
    return;
  }
  if (kind != 's' && kind != 'm') return;
  if (kind == 'm') clear(static_cast<c_exec*>(session->main_module));
  // Both tables mix built-in and compiled routines and may have empty slots. The comparison picks
  // built-in ones for 's' and the others for 'm'.
  for (auto* table : {&session->functions.values, &session->procedures.values})
    for (c_prog* p : *table)
      if (p && (p->cls == c_prog::builtin) == (kind == 's')) clear(p);
}

// ---- reports ----

static void print_rows(c_file_unit* out, std::vector<s_row>& rows, int sort, bool with_self, unsigned max_rows) {
  // The totals cover all rows, so percentages still refer to the whole when the list is cut to
  // max_rows.
  double time = 0, self = 0;
  uint64_t count = 0;
  for (const s_row& r : rows) {
    time += r.time;
    self += r.self;
    count += r.count;
  }
  int width = 6;
  // Room for the digits and three blanks, but at least 6: a total of 12345 passes four powers of
  // ten and gives 4 + 4 = 8.
  if (count > 10) {
    width = 4;
    for (uint64_t p = 10; p < count; p *= 10) ++width;
    width = std::max(width, 6);
  }
  // Every order is descending, names included. With another sort letter no row precedes another,
  // and the stable sort keeps them as they were collected.
  std::stable_sort(rows.begin(), rows.end(), [&](const s_row& a, const s_row& b) {
    return sort == 'n' ? a.name > b.name : sort == 's' ? a.self > b.self : sort == 't' && a.time > b.time;
  });

  std::string head = sort == 't' ? "time %" : sort == 'n' || sort == 's' ? "self %" : "";
  head += formatted("%*s%11s%11s", width, "count", "time (s)", "s/call");
  if (with_self) head += formatted("%11s%11s", "self (s)", "s/call");
  out->write_nl(head + "  name");
  out->write_nl("");
  if (max_rows && max_rows < rows.size()) rows.resize(max_rows);
  for (const s_row& r : rows) {
    double percent = sort == 't' ? 100 * r.time / time : sort == 'n' || sort == 's' ? 100 * r.self / self : 0;
    // Written as a negation to catch the NaN of 0 / 0 as well, when all times are zero.
    if (!(percent >= 0.01)) percent = 0;
    std::string line = formatted("%6.2f%*llu%11.3g%11.3g", percent, width, (unsigned long long)r.count, r.time, r.time / r.count);
    if (with_self) line += formatted("%11.3g%11.3g", r.self, r.self / r.count);
    out->write_nl(line + "  " + r.name);
  }
  out->write_nl("");
}

void c_machine::print_prof(int kind, int sort, unsigned max_rows, int full_path) {
  if (kind != 's' && kind != 'm' && kind != 'l') return;
  std::vector<s_row> rows;
  // What has never run is left out, which also keeps the divisions by the count in print_rows
  // valid.
  const auto add = [&](const std::string& name, uint64_t count, uint64_t time, uint64_t self) {
    if (count) rows.push_back({name, count, seconds(time), seconds(self)});
  };
  if (kind == 'l') {
    for (const auto& [path, id] : session->sources.names) {
      const c_source& source = session->sources.values[id];
      // Lines are numbered from 1, and line_of never hands out element 0.
      for (size_t i = 1; i < source.lines.size(); ++i) {
        const c_prof_data& line = source.lines[i];
        add((full_path ? path : source.name) + ":" + std::to_string(i), line.count, line.time, line.self);
      }
    }
  } else {
    const c_exec* main_program = session->main_module;
    // The main program is added by itself under a fixed name, and the loop below passes over it so
    // that it can't appear twice.
    if (kind == 'm') add("$MAIN$", main_program->prof_calls, main_program->prof_total, main_program->prof_self);
    for (auto* table : {&session->functions.values, &session->procedures.values})
      for (const c_prog* p : *table)
        if (p && p != main_program && (p->cls == c_prog::builtin) == (kind == 's'))
          add(p->name, p->prof_calls, p->prof_total, p->prof_self);
  }
  const std::string title = kind == 's' ? "System profile" : kind == 'm' ? "Module profile" : "Line profile";
  out->write();
  out->write_nl(title);
  out->write_nl(std::string(title.size(), '-'));
  print_rows(out, rows, sort, kind != 's', max_rows);
}

void c_machine::ann_prof(const std::string& file) {
  // This has to come before the stream is opened, since opening empties an existing file.
  session->refuse_source(file);
  std::ofstream out(file);
  if (!out) throw c_error(err_can_not_open, file);
  for (const auto& [path, id] : session->sources.names) {
    std::ifstream in(path);
    if (path.empty() || path == "<NULL>") continue;
    out << "*** " << path << " ***\n\n";
    // A source that can't be read still leaves its heading in the output.
    if (!in) continue;
    out << formatted("%12s%10s%10s\n\n", "calls", "time (s)", "self (s)");
    const auto& lines = session->sources.values[id].lines;
    std::string text;
    for (size_t n = 1; std::getline(in, text); ++n) {
      // Lines without a count, or beyond the table, get 34 blanks, the width of the three columns
      // and the gap (12 + 10 + 10 + 2), so the source text stays aligned.
      if (n < lines.size() && lines[n].count)
        out << formatted("%12.7g%10.3g%10.3g  ", double(lines[n].count), seconds(lines[n].time), seconds(lines[n].self));
      else
        out << std::string(34, ' ');
      out << text << '\n';
    }
    out << '\n';
  }
  // Flushing here brings out a failed write while it can still be reported; the destructor would
  // drop it silently.
  if (!out.flush()) throw c_error(err_can_not_write);
}

}  // namespace tq
