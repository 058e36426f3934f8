// Views: how subscripts and tags narrow the selected elements, and how values are read and stored through them.
#include <cstdint>
#include "core/tq_mismatch.h"
#include "subscript/tq_copy.h"
#include "subscript/tq_subscript.h"

namespace tq {

c_view::c_view(c_data* v) : type(v->type), sid(v->kind), m_owner(v), m_base(static_cast<unsigned char*>(v->data())) {
  if (!v->is_defined()) throw c_error(err_undefined, v);
  // The element size must be known before the axes, whose steps are in bytes: a LONG array of 3 by
  // 4 gets steps of 4 and 12. A scalar gets no axes and an empty shape.
  set_layout();
  if (!v->is_array()) return;
  const c_array_desc& d = *v->desc;
  m_shape.assign(d.dims.begin(), d.dims.begin() + d.ndim);
  for (unsigned k = 0; k < d.ndim; ++k) m_axes.push_back({d.extent(k), 0, int64_t(d.fac(k)) * size});
}

// No owner is set, so errors name no variable and store() tests no write protection. The shape has
// both dimensions even where outer has a single element.
c_view::c_view(c_data::e_type type, unsigned sid, void* base, s_axis inner, s_axis outer)
    : type(type), sid(sid), m_base(static_cast<unsigned char*>(base)) {
  set_layout();
  m_axes = {inner, outer};
  m_shape = {inner.count, outer.count};
}

void c_view::set_layout() {
  if (type != c_data::STRUCT) sid = 0;
  layout = sid ? c_data::ms_strucs->values[sid] : nullptr;
  size = layout ? layout->size : c_data::ms_types[type].size;
}

int64_t c_view::count() const {
  int64_t n = 1;
  for (int32_t extent : m_shape)
    if ((n *= extent) > INT32_MAX) break;
  return n;
}

int32_t c_view::nelem() const {
  const int64_t n = count();
  if (n > INT32_MAX) throw c_error(err_too_many_elements);
  return int32_t(n);
}

// ---- subscripts ----

static int count_lists(const t_subscripts& subs) {
  const c_subscript* first = nullptr;
  int n = 0;
  for (const c_subscript& s : subs) {
    if (s.form != c_subscript::list) continue;
    if (!first) first = &s;
    else if (s.indices()->nelem() != first->indices()->nelem())
      throw c_error(err_size_mismatch, "lists of " + std::to_string(first->indices()->nelem()) + " and " +
                                           std::to_string(s.indices()->nelem()) + " subscripts");
    ++n;
  }
  return n;
}

// True when the axes run on into each other, so that one step covers them. Counts 3 and 4 with
// steps 4 and 12 do, since 12 = 4 * 3; if the first is narrowed to 2 elements, gaps remain. An
// axis of one element never takes its step and is passed over.
static bool follow_one_another(const s_axis* axes, int n) {
  const s_axis* last = nullptr;
  for (const s_axis* a = axes; a < axes + n; ++a) {
    if (a->count == 1) continue;
    if (last && a->step != last->step * last->count) return false;
    last = a;
  }
  return true;
}

void c_view::select(const t_subscripts& subs, bool tagged) {
  const bool whole = m_pending == none;
  // Only the first front dimensions are replaced. For three structures with a field of 5 elements
  // the shape is 5, 3 and front is 1, so subscript 2 picks one element in each structure and
  // leaves shape 3.
  const int front = whole ? int(m_shape.size()) : m_pending;
  if (whole && !(is_regular() && (subs.size() > 1 || follow_one_another(m_axes.data(), front))))
    return select_irregular(subs, tagged);

  t_axes axes(m_axes.begin(), m_axes.begin() + front);
  t_shape shape;
  const int lists = count_lists(subs);
  if (subs.size() == 1) select_flat(subs[0], axes, shape);
  else if (lists == int(subs.size())) select_paired(subs, axes, shape);
  else select_crossed(subs, axes, shape);
  // Shape 3, 1 becomes 3, but one dimension stays, or the view would pass for a single element. An
  // axis dropped below has one element and no list, thus offset 0; one with a list carries a place
  // and must remain.
  if ((tagged && whole) || lists != int(subs.size()))
    while (shape.size() > 1 && shape.back() == 1) shape.pop_back();
  while (axes.size() > shape.size() && axes.back().count == 1 && !axes.back().list) axes.pop_back();

  m_axes.erase(m_axes.begin(), m_axes.begin() + front);
  m_axes.insert(m_axes.begin(), axes.begin(), axes.end());
  m_shape.erase(m_shape.begin(), m_shape.begin() + front);
  m_shape.insert(m_shape.begin(), shape.begin(), shape.end());
  m_pending = none;
}

// One subscript counts through all elements.
void c_view::select_flat(const c_subscript& s, t_axes& axes, t_shape& shape) {
  // The axes, which must follow one another, fold into one: 3 by 4 LONG elements become 12 in
  // steps of 4 bytes, and index 5 moves the base by 20.
  s_axis all{1, 0, size};
  for (const s_axis& a : axes) {
    if (a.count == 1) continue;
    if (all.count == 1) all.step = a.step;
    all.count *= a.count;
  }
  axes.clear();
  const s_axis selected = select_axis(s, all, false);
  if (s.form == c_subscript::index) return;
  axes.push_back(selected);
  if (s.form != c_subscript::list) {
    shape.push_back(selected.count);
    return;
  }
  // The result has the shape of the index array over a single list axis, which makes the view
  // irregular for further subscripts.
  const c_array_desc& d = *s.indices()->desc;
  shape.assign(d.dims.begin(), d.dims.begin() + d.ndim);
}

// Lists alone go together: element k lies at the k-th index of each.
void c_view::select_paired(const t_subscripts& subs, t_axes& axes, t_shape& shape) {
  const c_array_desc& d = *subs[0].indices()->desc;
  std::vector<int32_t> offsets(d.nelem);
  // Offsets add up over the dimensions: in a LONG array of 3 by 4 the lists 0, 2 and 1, 3 give 0 +
  // 12 and 8 + 36 bytes. Surplus subscripts add nothing, and dimensions without one stay at index
  // 0.
  for (size_t i = 0; i < std::min(subs.size(), axes.size()); ++i) {
    const s_axis dim{d.nelem, axes[i].count - 1, axes[i].step, subs[i].indices()->elems<int32_t>()};
    for (int32_t k = 0; k < d.nelem; ++k) offsets[k] += int32_t(dim.at(k));
  }
  shape.assign(d.dims.begin(), d.dims.begin() + d.ndim);
  m_offsets.push_back(std::move(offsets));
  // The offsets are already bytes, hence step 1 and a limit that lowers none of them. The axis
  // points into the vector's buffer, which stays in place when m_offsets grows or the view is
  // moved.
  axes.assign(1, s_axis{d.nelem, INT32_MAX, 1, m_offsets.back().data()});
}

void c_view::select_crossed(const t_subscripts& subs, t_axes& axes, t_shape& shape) {
  // Whole rows and columns refuse indices that other lists clamp.
  const bool strict = subs.size() == 2 && (subs[0].form == c_subscript::all || subs[1].form == c_subscript::all);
  bool single = true;
  t_axes selected;
  for (size_t i = 0; i < subs.size(); ++i) {
    // A subscript past the last dimension meets one of a single element, where only index 0 passes
    // the test. Dimensions past the last subscript lose their axis and stay at index 0.
    const s_axis dim = i < axes.size() ? axes[i] : s_axis{1, 0, 0};
    selected.push_back(select_axis(subs[i], dim, strict));
    shape.push_back(selected.back().count);
    if (subs[i].form != c_subscript::index) single = false;
  }
  axes = std::move(selected);
  if (!single) return;
  axes.clear();
  shape.clear();
}

s_axis c_view::select_axis(const c_subscript& s, s_axis dim, bool strict) {
  const auto test = [&](int32_t i) {
    if (uint32_t(i) >= uint32_t(dim.count)) subscript_error(m_owner, i, dim.count);
  };
  if (s.form == c_subscript::list) {
    const c_data* list = s.indices();
    if (strict) std::for_each_n(list->elems<int32_t>(), list->nelem(), test);
    return {list->nelem(), dim.count - 1, dim.step, list->elems<int32_t>()};
  }
  test(s.lo);
  // The start goes into the base, so the axis itself counts from 0.
  m_base += s.lo * dim.step;
  if (s.form == c_subscript::index) return {1, 0, 0};
  const int32_t hi = s.hi == c_subscript::to_end ? dim.count - 1 : s.hi;
  test(hi);
  if (hi < s.lo) range_error();
  // 1:7:3 gives (7 - 1) / 3 + 1 = 3 elements, at 1, 4 and 7; 1:6:3 gives 2.
  return {(hi - s.lo) / s.step + 1, 0, dim.step * s.step};
}

// Whether each dimension of the shape goes in equal steps of its own.
bool c_view::is_regular() const {
  if (m_axes.size() != m_shape.size()) return false;
  return std::none_of(m_axes.begin(), m_axes.end(), [](const s_axis& a) { return a.list; });
}

// Subscripts of elements that lie anywhere select from the list of their places.
void c_view::select_irregular(const t_subscripts& subs, bool tagged) {
  std::vector<int32_t> places{0};
  places.reserve(nelem());
  for (const s_axis& a : m_axes) {
    const size_t n = places.size();
    places.resize(n * a.count);
    // Going down, k = 0 comes last, so the first block, from which the others are made, is intact
    // until then. Two axes of 2 elements with steps 8 and 100 give 0, 8, 100, 108.
    for (int32_t k = a.count; k-- > 0;)
      for (size_t i = 0; i < n; ++i) places[k * n + i] = places[i] + int32_t(a.at(k));
  }
  // The places form a dense LONG array of the view's shape. It is regular and has no gaps, so
  // select() handles it directly and does not come back here.
  c_view list(c_data::LONG, 0, places.data(), {1, 0, 4});
  list.m_owner = m_owner;
  list.m_axes.clear();
  list.m_shape = m_shape;
  int64_t step = 4;
  for (int32_t extent : m_shape) {
    list.m_axes.push_back({extent, 0, step});
    step *= extent;
  }
  list.select(subs, tagged);

  std::vector<int32_t> selected(list.nelem());
  list.read(selected.data());
  m_shape = list.m_shape;
  if (is_single()) {
    m_base += selected[0];
    m_axes.clear();
    return;
  }
  m_axes.assign(1, s_axis{int32_t(selected.size()), INT32_MAX, 1, selected.data()});
  m_offsets.push_back(std::move(selected));
}

// ---- tags ----

void c_view::tag(unsigned field) {
  if (!layout) throw c_error(err_struct_required, m_owner);
  if (field >= layout->fields.size()) range_error();
  // Only the base moves. The axes keep their steps, which lead from structure to structure.
  m_base += layout->fields[field].offset;
  take_form(layout->fields[field].proto);
}

void c_view::take_form(const c_data& field) {
  type = field.type;
  sid = field.kind;
  set_layout();
  // A field without dimensions leaves 0 pending: a subscript then applies to the one element in
  // each structure.
  m_pending = 0;
  const c_array_desc* d = field.shape();
  if (!d) return;
  m_pending = d->ndim;
  // The field's dimensions go in front, as its elements vary fastest. Their steps use size, which
  // is already that of the field.
  m_shape.insert(m_shape.begin(), d->dims.begin(), d->dims.begin() + d->ndim);
  for (unsigned k = 0; k < d->ndim; ++k)
    m_axes.insert(m_axes.begin() + k, s_axis{d->extent(k), 0, int64_t(d->fac(k)) * size});
}

void c_view::go_to(const s_place& place) {
  m_base += place.distance();
  m_axes.clear();
  m_shape.clear();
  take_form(place.form());
  if (place.is_whole) return;
  m_axes.clear();
  m_shape.clear();
  m_pending = none;
}

// ---- reading ----

void c_view::read(void* dense) const {
  copy_elements(s_copy::read, {type, sid, size, layout ? layout->plain_copy : 0, m_base,
                               static_cast<unsigned char*>(dense), m_axes.data(), int(m_axes.size())});
}

void c_view::read(c_data* result) const {
  if (is_single()) {
    result->check_misc(type, nullptr);
    result->un_to_scalar(type, sid, m_base);
    return;
  }
  static c_array_desc shape;
  shape.reform(unsigned(m_shape.size()), m_shape.data(), nelem());
  result->create_array(type, sid, layout, &shape, c_data::no_zero);
  read(result->data());
}

void c_view::describe(c_data* result) const {
  if (is_single() && type != c_data::STRUCT) return read(result);
  result->reset();
  if (!is_single()) {
    c_array_desc shape;
    shape.reform(unsigned(m_shape.size()), m_shape.data(), nelem());
    result->create_array_desc(&shape);
  }
  result->type = type;
  result->flags = (is_single() ? c_data::SCALAR : c_data::ARRAY) | c_data::ALLOC;
  result->kind = sid;
}

// ---- storing ----

int64_t c_view::place_of_first() const {
  int64_t place = 0;
  // An axis of one element may still have a list, as after an index array of one element, so
  // m_base alone is not always the place.
  for (const s_axis& a : m_axes) place += a.at(0);
  return place;
}

static void check_storable(const c_view& to, const c_data* value) {
  // Numbers and text count as one kind, since they convert into each other; a structure goes only
  // into a structure.
  const auto kind = [](c_data::e_type t) { return c_data::ms_types[t].is_numstr ? c_data::STRING : t; };
  if (kind(to.type) != kind(value->type)) throw c_error(err_invalid_type, value);
}

void c_view::store(const void* dense) const {
  copy_elements(s_copy::store, {type, sid, size, layout ? layout->plain_copy : 0, m_base,
                                static_cast<unsigned char*>(const_cast<void*>(dense)), m_axes.data(),
                                int(m_axes.size())});
}

void c_view::fill(const void* element) const {
  copy_elements(s_copy::fill, {type, sid, size, layout ? layout->plain_copy : 0, m_base,
                               static_cast<unsigned char*>(const_cast<void*>(element)), m_axes.data(),
                               int(m_axes.size())});
}

void c_view::store(const c_data* value, bool may_be_longer) const {
  if (!value->is_defined()) throw c_error(err_undefined, value);
  if (m_owner && m_owner->access & c_data::READ_ONLY) throw c_error(err_fixed_value, m_owner);
  check_storable(*this, value);
  const int64_t n = count();
  const bool same = value->type == type && (type != c_data::STRUCT || value->kind == sid);
  if (value->nelem() == 1) {
    if (n == 1) return c_data::cvt(value->type, value->kind, value->data(), type, sid, m_base + place_of_first());
    // fill() reads the value while it stores, so a value that is the owner itself, or that needs
    // conversion, goes through a separate element.
    if (same && value != m_owner) return fill(value->data());
    c_data element;
    element.create_scalar(type, sid);
    c_data::cvt(value->type, value->kind, value->data(), type, sid, element.data());
    return fill(element.data());
  }
  if (is_single()) throw c_error(err_scalar_required, value);
  if (value->nelem() < n || (value->nelem() > n && !may_be_longer)) throw wrong_count(value->nelem(), n);
  // The value is copied first when it would change under the store, and converted first as that may fail.
  if (same && value != m_owner) return store(value->data());
  c_data converted;
  // The test above has left n no larger than the value's count. One dimension will do, as store()
  // takes the elements in order, and a longer value is converted only as far as needed.
  const int32_t extent = int32_t(n);
  converted.create_array(type, sid, layout, 1, &extent, c_data::no_zero);
  c_data::cvt(extent, value->type, value->kind, value->data(), type, sid, converted.data());
  store(converted.data());
}

}  // namespace tq
