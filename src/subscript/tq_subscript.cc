// Subscripts from the values that a program writes, and the lists of chained accesses.
#include "subscript/tq_subscript.h"
#include <cmath>
#include <complex>
#include <limits>
#include "core/tq_thread.h"

namespace tq {

// ---- lists of indices ----

template <class T>
static int32_t to_index(T v) {
  constexpr int32_t lowest = std::numeric_limits<int32_t>::min(), highest = std::numeric_limits<int32_t>::max();
  if constexpr (std::is_integral_v<T>) {
    // A plain < would turn lowest into a huge unsigned number where T is unsigned, and an index
    // such as 5 would count as too low.
    if (std::cmp_less(v, lowest)) return lowest;
    return std::cmp_greater(v, highest) ? highest : int32_t(v);
  } else {
    if (!(v > lowest)) return lowest;  // and what is no number
    // The bound is 2^31, which float holds exactly, while highest would be rounded up to it. So
    // 3e9 gives 2147483647, and what is left fits the cast, which cuts 2.9 to 2.
    return v >= -double(lowest) ? highest : int32_t(v);
  }
}

template <class T>
static void to_indices(s_chunk* c) {
  const T* from = reinterpret_cast<const T*>(c->ptr[0]);
  int32_t* to = reinterpret_cast<int32_t*>(c->ptr[1]);
  for (int32_t k = 0; k < c->count; ++k)
    if constexpr (std::is_arithmetic_v<T>) to[k] = to_index(from[k]);
    else to[k] = to_index(from[k].real());
}

// What lies beyond 32 bits becomes the nearest index that does not, so that it stays out of range.
static void convert_indices(const c_data* from, c_data* to) {
  if (!c_data::ms_types[from->type].is_numeric) throw c_error(err_numeric_required, from);
  // The list keeps the shape of its source, since a flat selection takes its own shape from it.
  // The kernel writes each element, so nothing is cleared.
  to->create_array(c_data::LONG, from->desc, c_data::no_zero);
  with_type(from->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (!std::is_same_v<T, std::string>)
      run_kernel(to_indices<T>, from->nelem(), const_cast<void*>(from->data()), sizeof(T), to->data(), 4);
  });
}

void c_subscript::set_value(c_data* v, bool keep) {
  if (v->is_scalar()) {
    form = index;
    lo = hi = v->cvt_i4();
    return;
  }
  if (!v->is_array()) throw c_error(err_undefined, v);
  form = list;
  // A conversion makes an array of its own, so only LONG arrays leave the choice between
  // borrowing, taking over a temporary and cloning.
  if (v->type != c_data::LONG) convert_indices(v, &m_own);
  else if (!keep) m_borrowed = v;
  else if (v->segment == c_data::seg_temp) m_own.free_and_move(v);
  else m_own.clone(v);
}

// A missing hi or step leaves the default, to_end or 1, so this needs a fresh subscript.
void c_subscript::set_range(c_data* first, c_data* last, c_data* stride) {
  for (c_data* v : {first, last, stride})
    if (v) v->check_scalar();
  form = range;
  lo = first->cvt_i4();
  // A written INT32_MIN would read as to_end and select up to the last element. Raised by one it
  // stays a bad bound, which select_axis refuses.
  if (last) hi = std::max(last->cvt_i4(), to_end + 1);
  if (stride) step = stride->cvt_i4();
  if (step < 1) throw c_error(err_stride);
}

void subscript_error(const c_data* owner, int32_t subscript, int32_t count) {
  c_error error(err_range, owner);
  if (owner) error.text = ", subscript " + std::to_string(subscript) + ", last is " + std::to_string(count - 1);
  throw error;
}

// ---- lists of accesses ----

static c_pool<c_select_list>& pool() {
  static auto* lists = new c_pool<c_select_list>;  // cells of static objects may still give lists back at the end
  return *lists;
}

c_select_list* c_select_list::alloc() { return pool().alloc(); }

void c_select_list::free(c_select_list* list) {
  list->reset();
  pool().free(list);
}

void c_select_list::reset() {
  for (unsigned i = 0; i < n; ++i) levels[i].subs.clear();
  n = 0;
  has_tags = false;
  base = {};
  type = c_data::UNDEFINED;
  sid = 0;
}

// A reused level gets only its kind here. Other fields may hold what an earlier list left, so the
// caller sets those that its kind uses. The reference lasts until the next add, which may move the
// levels.
c_select& c_select_list::add(c_select::e_kind kind) {
  if (n == levels.size()) levels.emplace_back();
  c_select& level = levels[n++];
  level.kind = kind;
  if (kind == c_select::tag) has_tags = true;
  return level;
}

void c_select_list::add_tag(unsigned id, unsigned field) {
  c_select& level = add(c_select::tag);
  level.sid = id;
  level.field = field;
  const c_data& proto = c_data::ms_strucs->values[id]->field(field).proto;
  type = proto.type;
  sid = proto.kind;
}

void c_select_list::add_tag(const arch::t_rcode* site, unsigned field) {
  c_select& level = add(c_select::tag);
  level.sid = 0;
  level.field = field;
  level.site = site;
  type = c_data::UNDEFINED;
}

void c_select_list::add_place(const s_place& place) {
  add(c_select::place).to = place;
  has_tags = true;
  type = place.form().type;
  sid = place.form().kind;
}

// The source must be another list, because reset() would empty it first. Storage only grows:
// levels beyond n stay for later use.
void c_select_list::copy(const c_select_list& src) {
  reset();
  if (levels.size() < src.n) levels.resize(src.n);
  std::copy_n(src.levels.begin(), src.n, levels.begin());
  base = src.base;
  n = src.n;
  has_tags = src.has_tags;
  type = src.type;
  sid = src.sid;
}

}  // namespace tq
