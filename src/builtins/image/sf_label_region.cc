// LABEL_REGION: numbers the connected regions of an image in the order in which its rows meet them.
#include <algorithm>
#include <complex>
#include <vector>
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_label_region, all_neighbors, ulong);

namespace {

// Pixels of a row that lie side by side. Runs of one region lead to its first one.
struct s_run {
  int32_t begin, end;  // subscripts in the whole array
  int32_t first;       // number of a run that came before, or its own; later minus the label
};

class c_regions {
public:
  // Columns from `begin` to before `end` take part; diagonal neighbours are as far apart as `reach`.
  c_regions(int32_t width, int32_t begin, int32_t end, int reach)
      : m_width(width), m_begin(begin), m_end(end), m_reach(reach), m_changes(std::max(end - begin, 0) + 1) {}

  template <class T> void add_row(const T* row, int32_t place);
  // Writes the labels and returns how many there are. They begin anew after the largest.
  template <class L> int32_t label(L* to);

private:
  int32_t region(int32_t run);
  void join(int32_t a, int32_t b);

  const int32_t m_width, m_begin, m_end;
  const int m_reach;
  std::vector<s_run> m_runs;
  int32_t m_above = 0;  // the first run of the row before
  std::vector<int32_t> m_changes;
};

int32_t c_regions::region(int32_t run) {
  while (m_runs[run].first != run) run = m_runs[run].first = m_runs[m_runs[run].first].first;
  return run;
}

void c_regions::join(int32_t a, int32_t b) {
  a = region(a);
  b = region(b);
  m_runs[std::max(a, b)].first = std::min(a, b);
}

template <class T>
void c_regions::add_row(const T* row, int32_t place) {
  // Where runs begin and end, in turns. Every column is noted, and kept if it is one: a jump would often be unforeseen.
  size_t changes = 0;
  bool before = false;
  for (int32_t x = m_begin; x < m_end; ++x) {
    const bool on = row[x] != T(0);
    m_changes[changes] = place + x;
    changes += on != before;
    before = on;
  }
  m_changes[changes] = place + m_end;

  const auto start = int32_t(m_runs.size());
  int32_t above = m_above;
  for (size_t i = 0; i < changes; i += 2) {
    const int32_t begin = m_changes[i], end = m_changes[i + 1], run = int32_t(m_runs.size());
    m_runs.push_back({begin, end, run});
    // Runs of the row above that end before this one matter to none that follows.
    while (above < start && m_runs[above].end + m_reach <= begin - m_width) ++above;
    for (int32_t k = above; k < start && m_runs[k].begin < end - m_width + m_reach; ++k) join(k, run);
  }
  m_above = start;
}

template <class L>
int32_t c_regions::label(L* to) {
  int32_t count = 0;
  constexpr int64_t largest = std::numeric_limits<L>::max();
  for (size_t k = 0; k < m_runs.size(); ++k) {
    s_run& run = m_runs[k];
    run.first = run.first == int32_t(k) ? -++count : m_runs[run.first].first;
    std::fill(to + run.begin, to + run.end, L((-int64_t(run.first) - 1) % largest + 1));
  }
  return count;
}

}  // namespace

void sf_label_region(const s_arg& a) {
  c_data* const image = a.args[0];
  image->check_array(s_arg::pos(0));
  image->check_num(s_arg::pos(0));
  const c_array_desc& d = *image->desc;
  const bool is_long = a.key_set(k_ulong);
  a.result->create_array(is_long ? c_data::ULONG : c_data::UINT, &d, c_data::zero);
  if (d.ndim > 2) return;

  // The outermost rows and columns belong to no region.
  const int32_t width = d.extent(0), rows = d.ndim > 1 ? d.extent(1) : 1, border = d.ndim > 1;
  c_regions regions(width, 1, width - 1, a.key_set(k_all_neighbors));
  with_type(image->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (!std::is_same_v<T, std::string>)
      for (int32_t y = border; y < rows - border; ++y)
        regions.add_row(image->elems<T>() + int64_t(y) * width, y * width);
  });
  if (is_long) regions.label(a.result->elems<uint32_t>());
  else if (regions.label(a.result->elems<uint16_t>()) > UINT16_MAX)
    a.machine->warning("more than 65535 regions, labels repeat without /ULONG");
}

}  // namespace tq
