// One template serves every copy: over the way of moving (reading, storing, filling), the class of the element and the
// pattern of the innermost dimension.
#include "subscript/tq_copy.h"
#include <bit>
#include <complex>
#include "core/tq_thread.h"

namespace tq {

static constexpr int parallel_from = 200000;  // elements

// ---- classes of elements: get and put one ----

template <class T>
struct s_plain {
  static int size(const s_copy&) { return sizeof(T); }
  static T get(const void* from) {
    T v;
    std::memcpy(&v, from, sizeof v);
    return v;
  }
  static void put(const s_copy&, T v, void* to) { std::memcpy(to, &v, sizeof v); }
  static constexpr bool as_bytes = true;
};

struct s_string {
  static int size(const s_copy&) { return sizeof(std::string); }
  static const std::string& get(const void* from) { return *static_cast<const std::string*>(from); }
  static void put(const s_copy&, const std::string& v, void* to) { *static_cast<std::string*>(to) = v; }
  static constexpr bool as_bytes = false;
};

struct s_struct {
  static int size(const s_copy& c) { return c.size; }
  static const void* get(const void* from) { return from; }
  static void put(const s_copy& c, const void* v, void* to) {
    if (c.plain) std::memcpy(to, v, c.size);
    else c_data::struct_assign(c.sid, v, to);
  }
  static constexpr bool as_bytes = false;
};

// ---- patterns of the innermost dimension: position k in bytes ----

struct s_run {  // elements side by side
  int size;
  s_run(const s_axis&, int size) : size(size) {}
  int64_t operator()(int32_t k) const { return int64_t(k) * size; }
};
struct s_steps {
  int64_t step;
  s_steps(const s_axis& a, int) : step(a.step) {}
  int64_t operator()(int32_t k) const { return k * step; }
};
struct s_list {  // indices of elements that lie side by side
  const int32_t* list;
  int32_t limit;
  int size;
  s_list(const s_axis& a, int size) : list(a.list), limit(a.limit), size(size) {}
  int64_t operator()(int32_t k) const { return int64_t(std::max(0, std::min(list[k], limit))) * size; }
};
struct s_scaled_list {
  s_axis axis;
  s_scaled_list(const s_axis& a, int) : axis(a) {}
  int64_t operator()(int32_t k) const { return int64_t(std::max(0, std::min(axis.list[k], axis.limit))) * axis.step; }
};

// ---- loops ----

// Bytes of the dense side that belong to all positions of the copy.
static size_t slab_bytes(const s_copy& c) {
  size_t bytes = c.size;
  for (int i = 0; i < c.n_axes; ++i) bytes *= c.axes[i].count;
  return bytes;
}

// Puts an element of any size n times side by side. What is there already is copied together.
static void repeat(const unsigned char* element, int64_t size, int64_t n, unsigned char* to) {
  std::memcpy(to, element, size);
  for (int64_t done = size, part; done < n * size; done += part) {
    part = std::min(done, n * size - done);
    std::memcpy(to + done, to, part);
  }
}

template <s_copy::e_mode mode, class E, class P>
static void copy_rows(const s_copy& c, const s_axis& inner, const s_axis& outer) {
  const int size = E::size(c);
  const int32_t n = inner.count;
  const P position(inner, size);
  unsigned char* dense = c.dense;
  for (int32_t j = 0; j < outer.count; ++j) {
    unsigned char* row = c.base + outer.at(j);
    if (mode == s_copy::fill && std::is_same_v<E, s_struct> && std::is_same_v<P, s_run> && c.plain) {
      repeat(dense, size, n, row);
    } else if constexpr (mode == s_copy::fill) {
      auto&& v = E::get(dense);
      for (int32_t i = 0; i < n; ++i) E::put(c, v, row + position(i));
    } else if constexpr (E::as_bytes && std::is_same_v<P, s_run>) {
      std::memcpy(mode == s_copy::read ? dense : row, mode == s_copy::read ? row : dense, size_t(n) * size);
      dense += size_t(n) * size;
    } else {
      for (int32_t i = 0; i < n; ++i, dense += size)
        if constexpr (mode == s_copy::read) E::put(c, E::get(row + position(i)), dense);
        else E::put(c, E::get(dense), row + position(i));
    }
  }
}

template <s_copy::e_mode mode, class E>
static void copy_slabs(const s_copy& c) {
  static constexpr s_axis one;
  if (c.n_axes > 2) {
    const s_axis& last = c.axes[c.n_axes - 1];
    s_copy slab = c;
    --slab.n_axes;
    const size_t bytes = mode == s_copy::fill ? 0 : slab_bytes(slab);
    for (int32_t k = 0; k < last.count; ++k) {
      slab.base = c.base + last.at(k);
      slab.dense = c.dense + k * bytes;
      copy_slabs<mode, E>(slab);
    }
    return;
  }
  const s_axis& inner = c.axes[0];
  const s_axis& outer = c.n_axes == 2 ? c.axes[1] : one;
  const int size = E::size(c);
  if (!inner.list && inner.step == size) copy_rows<mode, E, s_run>(c, inner, outer);
  else if (!inner.list) copy_rows<mode, E, s_steps>(c, inner, outer);
  else if (inner.step == size) copy_rows<mode, E, s_list>(c, inner, outer);
  else copy_rows<mode, E, s_scaled_list>(c, inner, outer);
}

template <s_copy::e_mode mode>
static void copy_class(const s_copy& c) {
  if (c.type == c_data::STRING) return copy_slabs<mode, s_string>(c);
  if (c.type == c_data::STRUCT) return copy_slabs<mode, s_struct>(c);
  switch (c.size) {
    case 1: return copy_slabs<mode, s_plain<uint8_t>>(c);
    case 2: return copy_slabs<mode, s_plain<uint16_t>>(c);
    case 4: return copy_slabs<mode, s_plain<uint32_t>>(c);
    case 8: return copy_slabs<mode, s_plain<uint64_t>>(c);
    default: return copy_slabs<mode, s_plain<std::complex<double>>>(c);
  }
}

static void copy_all(s_copy::e_mode mode, const s_copy& c) {
  if (mode == s_copy::read) copy_class<s_copy::read>(c);
  else if (mode == s_copy::store) copy_class<s_copy::store>(c);
  else copy_class<s_copy::fill>(c);
}

// ---- threads ----

struct s_job {
  s_copy::e_mode mode;
  const s_copy* copy;
};

// A piece of the last dimension.
static void copy_piece(s_chunk* chunk) {
  const s_job& job = *static_cast<const s_job*>(chunk->arg);
  s_copy c = *job.copy;
  boost::container::small_vector<s_axis, 8> axes(c.axes, c.axes + c.n_axes);
  s_axis& last = axes.back();
  last.count = chunk->count;
  if (last.list) last.list += chunk->pos;
  else c.base += chunk->pos * last.step;
  if (job.mode != s_copy::fill) {
    s_copy slab = c;
    --slab.n_axes;
    c.dense += chunk->pos * slab_bytes(slab);
  }
  c.axes = axes.data();
  copy_all(job.mode, c);
}

static void run_pieces(t_kernel fun, void* arg, int32_t n, int32_t piece_size = 0) {
  s_chunk item;
  item.fun = fun;
  item.arg = arg;
  s_chunk_chain chain;
  chain.nelem = n;
  chain.limit = 1;
  chain.piece_size = piece_size;
  chain.chunks = &item;
  run_threads(&chain);
}

// Stores at the places of a long list. Where the list names an element twice, the later one stays. So each piece of
// the list is first sorted by the part of the elements that it falls into, and then each part takes what is its own
// from piece after piece. A part fits into the cache of a thread.
template <class T>
class c_scatter {
public:
  explicit c_scatter(const s_copy& c)
      : m_copy(c), m_list(c.axes[0]), m_shift(std::max(0, int(std::bit_width(uint32_t(m_list.limit))) - part_bits)) {
    const int32_t block = std::min(m_list.count, max_pieces * piece_size);  // bounds the memory
    m_entries = static_cast<s_entry*>(m_memory.alloc(size_t(block) * sizeof(s_entry)));
    for (; m_first < m_list.count; m_first += block) {
      const auto n = int32_t(std::min<int64_t>(m_list.count - m_first, block));
      m_pieces = (n - 1) / piece_size + 1;
      run_pieces([](s_chunk* c) { static_cast<c_scatter*>(c->arg)->sort(*c); }, this, n, piece_size);
      run_pieces([](s_chunk* c) { static_cast<c_scatter*>(c->arg)->store(c->pos); }, this, n_parts, 1);
    }
  }

private:
  static constexpr int part_bits = 5, n_parts = 1 << part_bits, piece_size = 1 << 17, max_pieces = 128;
  struct s_entry {
    uint32_t place;
    T value;
  };

  void sort(const s_chunk& piece) {
    const int32_t* list = m_list.list + m_first + piece.pos;
    const unsigned char* values = m_copy.dense + size_t(m_first + piece.pos) * sizeof(T);
    const auto place = [&](int32_t k) { return uint32_t(std::max(0, std::min(list[k], m_list.limit))); };
    int32_t starts[n_parts + 1] = {};
    for (int32_t k = 0; k < piece.count; ++k) ++starts[(place(k) >> m_shift) + 1];
    for (int p = 0; p < n_parts; ++p) starts[p + 1] += starts[p];
    s_entry* entries = m_entries + piece.pos;
    for (int32_t k = 0; k < piece.count; ++k)
      entries[starts[place(k) >> m_shift]++] = {place(k), s_plain<T>::get(values + size_t(k) * sizeof(T))};
    std::copy_n(starts, n_parts, m_ends[piece.piece]);
  }

  void store(int part) {
    for (int piece = 0; piece < m_pieces; ++piece) {
      const s_entry* entries = m_entries + piece * piece_size;
      for (int32_t k = part ? m_ends[piece][part - 1] : 0; k < m_ends[piece][part]; ++k)
        s_plain<T>::put(m_copy, entries[k].value, m_copy.base + size_t(entries[k].place) * sizeof(T));
    }
  }

  const s_copy& m_copy;
  const s_axis& m_list;
  const int m_shift;
  int64_t m_first = 0;  // of the block at work
  int m_pieces = 0;
  c_auto_mem<1> m_memory;
  s_entry* m_entries;
  int32_t m_ends[max_pieces][n_parts];  // of each part's entries in each piece
};

static bool can_scatter(const s_copy& c) {
  return c.n_axes == 1 && c.axes[0].list && c.axes[0].step == c.size && (c.size == 4 || c.size == 8);
}

// Lists from WHERE ascend, and name nothing twice.
static bool ascends(const s_axis& a) {
  if (!a.list) return a.step != 0;
  if (a.step == 0 || a.list[0] < 0 || a.list[a.count - 1] > a.limit) return false;
  constexpr int32_t block = 1024;
  for (int32_t i = 1; i < a.count; i += block) {
    int bad = 0;
    for (int32_t k = i, end = std::min(a.count - i, block) + i; k < end; ++k) bad |= a.list[k] <= a.list[k - 1];
    if (bad) return false;
  }
  return true;
}

void copy_elements(s_copy::e_mode mode, s_copy c) {
  // Dimensions of 1 are nothing to walk, and dimensions that follow one another in memory are one.
  boost::container::small_vector<s_axis, 8> axes(c.axes, c.axes + c.n_axes);
  axes.resize(std::max(c.n_axes, 1));
  int64_t count = 1;
  int kept = 0;
  for (int i = 0; i < c.n_axes; ++i) {
    const s_axis a = axes[i];
    s_axis* const last = kept ? &axes[kept - 1] : nullptr;
    count = std::min<int64_t>(count * a.count, INT32_MAX);
    if (a.count == 1) c.base += a.at(0);
    else if (last && !a.list && !last->list && a.step == last->step * last->count) last->count *= a.count;
    else axes[kept++] = a;
  }
  if (count == 0) return;
  if (!kept) axes[kept++] = {1, 0, c.size};
  axes.resize(kept);
  c.axes = axes.data();
  c.n_axes = kept;

  const bool plain = c.type != c_data::STRING && c.type != c_data::STRUCT;
  if (!plain || count < parallel_from) return copy_all(mode, c);
  s_job job{mode, &c};
  const int32_t last = axes.back().count, threads = pool_threads();
  if (mode != s_copy::store || ascends(axes.back()))
    run_pieces(copy_piece, &job, last, last < 1000 ? 1 + last / (8 * threads) : 0);  // few positions are much work each
  else if (can_scatter(c) && threads > 1 && c.size == 4)
    c_scatter<uint32_t>{c};
  else if (can_scatter(c) && threads > 1)
    c_scatter<uint64_t>{c};
  else
    copy_all(mode, c);
}

}  // namespace tq
