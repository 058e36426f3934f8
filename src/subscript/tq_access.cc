// Elements, file records and tags of variables, as instructions and pending selections reach them.
#include "machine/tq_fast.h"
#include "subscript/tq_access.h"

namespace tq {

// ---- single elements ----

int64_t c_access::number(const c_data* form, unsigned n, const int32_t* sub) {
  // A single subscript counts through all elements whatever the dimensions. The unsigned
  // comparison refuses a negative subscript together with one that is too large, as -1 becomes
  // 4294967295.
  if (n == 1) return uint32_t(sub[0]) < uint32_t(form->nelem()) ? sub[0] : -1;
  const unsigned ndim = form->is_array() ? form->desc->ndim : 0;
  int64_t place = 0;
  for (unsigned k = 0; k < n; ++k) {
    // Subscripts past the last dimension have an extent of 1 and so must be 0. With extents 3 and
    // 4 and factors 1 and 3, the subscripts 2, 1 give 2 * 1 + 1 * 3 = 5.
    if (uint32_t(sub[k]) >= uint32_t(k < ndim ? form->desc->extent(k) : 1)) return -1;
    if (k < ndim) place += int64_t(sub[k]) * form->desc->fac(k);
  }
  return place;
}

unsigned char* c_access::element(c_data* base, unsigned n, const int32_t* sub) {
  if (!base->is_defined()) throw c_error(err_undefined, base);
  const int64_t place = number(base, n, sub);
  if (place >= 0) return base->elems<unsigned char>() + place * base->get_elem_gen();
  const unsigned ndim = base->is_array() ? base->desc->ndim : 0;
  // The loop has no end of its own: number() gave -1, so one of the n subscripts fails the same
  // test here, and subscript_error must not return.
  for (unsigned k = 0;; ++k) {
    const int32_t count = n == 1 ? base->nelem() : k < ndim ? base->desc->extent(k) : 1;
    if (uint32_t(sub[k]) >= uint32_t(count)) subscript_error(base, sub[k], count);
  }
}

void c_access::read_element(const c_data* base, const unsigned char* element, c_data* result) {
  const c_data::e_type t = base->type;
  if (!c_data::ms_types[t].is_plain) {
    // The id is kept apart because the result may be the base itself; the new value is then built
    // aside, so that the element stays readable until it has been copied.
    const unsigned sid = base->kind;
    return build(result, result == base, [&](c_data* r) {
      r->check_misc(t, nullptr);
      r->un_to_scalar(t, sid, element);
    });
  }
  result->check_misc(t, nullptr);
  c_data::u_value v;
  // Loaded before create_scalar, since the result may be the base in whose memory the element
  // lies.
  load_plain(v, element, c_data::ms_types[t].size);
  result->create_scalar(t);
  result->value = v;
}

void c_access::check_target(const c_data* base) {
  if (base->segment == c_data::seg_temp || base->segment == c_data::seg_const) throw c_error(err_invalid_lhs);
  if (base->access & c_data::READ_ONLY) throw c_error(err_fixed_value, base);
}

// Tries the cheapest way first: bytes are copied between equal plain types, numbers and strings
// are converted straight into the element, and the rest goes through a view of it. Nothing here
// tests the target, so check_target has to run before.
void c_access::store_element(const s_element& to, const c_data* value) {
  const c_data::s_type& t = c_data::ms_types[value->type];
  if (value->type == to.type && t.is_plain) {
    store_plain(to.at, value->data(), t.size);
    return;
  }
  if (t.is_numstr && c_data::ms_types[to.type].is_numstr)
    return c_data::cvt(value->type, 0, value->data(), to.type, 0, to.at);
  c_view target(to.type, to.sid, to.at, {1, 0, 0});
  target.store(value);
}

// ---- subscripts ----

static int64_t record(const t_subscripts& subs) {
  return subs.size() == 1 && subs[0].form == c_subscript::index ? subs[0].lo : -1;
}

void c_access::read(c_data* base, const t_subscripts& subs, c_data* result) {
  if (base->flags & c_data::ASSOC) return m_machine->assoc_rhs(base, record(subs), result);
  c_view view(base);
  view.select(subs);
  view.read(result);
}

// An array that is stored at scalar subscripts fills a block that begins there. Of a single subscript, which counts
// through all elements, it takes the array's first row, or a column such as x[2, *].
static void make_block(t_subscripts& subs, const c_data* value) {
  // The caller passes only values of more than one element, so there is a descriptor and the
  // search for an extent other than 1 ends within it. A 1 by 5 value at x[2] gives row 1 and later
  // the range 2 to 6.
  const c_array_desc& d = *value->desc;
  unsigned row = 0;
  while (subs.size() == 1 && d.extent(row) == 1) ++row;
  for (const c_subscript& s : subs)
    if (s.form != c_subscript::index) return;
  for (unsigned k = 0; k < d.ndim; ++k)
    if (k >= subs.size() && subs.size() > 1 && d.extent(k) > 1) throw c_error(err_range, value);
  for (unsigned k = 0; k < subs.size(); ++k) {
    if (k >= d.ndim || subs[k].lo < 0) continue;
    subs[k].form = c_subscript::range;
    // Added in 64 bits and cut to INT32_MAX, as a start near the limit would otherwise overflow.
    subs[k].hi = int32_t(std::min<int64_t>(int64_t(subs[k].lo) + d.extent(k + row) - 1, INT32_MAX));
  }
}

// Along one dimension the first elements of a longer array are taken, but not for all elements (*) together.
static bool takes_first_ones(const t_subscripts& subs) {
  const auto is_all = [](const c_subscript& s) { return s.form == c_subscript::all; };
  if (subs.size() == 1) return !is_all(subs[0]);
  // Exactly one of the two is * and the other is no range: x[*, 3] qualifies, x[*, *] and x[*,
  // 0:2] do not.
  return subs.size() == 2 && is_all(subs[0]) != is_all(subs[1]) &&
         std::none_of(subs.begin(), subs.end(), [](const c_subscript& s) { return s.form == c_subscript::range; });
}

void c_access::store(c_data* base, t_subscripts& subs, c_data* value) {
  if (base->flags & c_data::ASSOC) return m_machine->assoc_lhs(base, record(subs), value);
  check_target(base);
  if (value->nelem() > 1) make_block(subs, value);
  c_view view(base);
  view.select(subs);
  view.store(value, takes_first_ones(subs));
}

// ---- tags ----

c_data* c_access::structure(c_data* v) {
  if (!v->is_defined()) throw c_error(err_undefined, v);
  if (v->type == c_data::OBJREF) {
    if (v->nelem() != 1) throw c_error(err_scalar_required, v);
    // The result now differs from v, by which the tag instructions tell an object's field from a
    // plain structure's.
    v = m_machine->obj_addr(v->elems<t_ob>()->id, 1);
  }
  if (v->type != c_data::STRUCT) throw c_error(err_struct_required, v);
  return v;
}

void c_access::read_field(c_data* structure, unsigned field, c_data* result) {
  if (structure->nelem() == 1) return structure->get_field(field, result);
  c_view view(structure);
  view.tag(field);
  view.read(result);
}

void c_access::read_form(c_data* structure, unsigned field, c_data* result) {
  const c_data& proto = c_data::ms_strucs->values[structure->kind]->field(field).proto;
  const bool is_one = structure->nelem() == 1;  // whose fields have no dimensions but their own
  if (is_one && proto.is_array()) {
    result->free();
    result->create_array_desc(proto.desc);
    result->type = proto.type;
    result->kind = proto.kind;
    return;
  }
  if (is_one && structure->is_array()) return read_field(structure, field, result);
  c_view view(structure);
  view.tag(field);
  view.describe(result);
}

void c_access::store_field(c_data* structure, unsigned field, const c_data* value) {
  check_target(structure);
  if (structure->nelem() > 1) {
    c_view view(structure);
    view.tag(field);
    return view.store(value);
  }
  if (!value->is_array() || value->nelem() != 1) return structure->set_field(field, value);
  c_data element;
  element.un_to_scalar(value->type, value->kind, value->data());
  structure->set_field(field, &element);
}

// The instruction's spare units remember the last structure with its field: one those of plain structures, one those
// of objects, whose class has let the running routine in. They also tell the run loop where a plain value lies.
unsigned c_access::field(const arch::t_rcode* site, unsigned sid, bool is_object, int32_t index) {
  arch::t_rcode& unit = const_cast<arch::t_rcode*>(site)[is_object ? 5 : 4];
  uint64_t& cache = unit.cache;
  const uint32_t op = site->word0;
  const bool by_name = op == op_sel_tag_name || op == op_get_tag_name || op == op_set_tag_name;
  // The upper half is the structure id and the lower half the field: id 7 with field 2 is stored
  // as 0x700000002. A hit also skips the access test, which was passed when the entry was made. A
  // tag given by number returns the index just passed in, as that may differ at the next
  // execution.
  if (cache >> 32 == sid) return by_name ? uint32_t(cache) : index;
  unsigned found = 0;
  if (by_name && !c_data::ms_strucs->values[sid]->field_index.has(*site[3].name, &found))
    throw c_error(err_invalid_tag, *site[3].name);
  // Stands before the cache is written, so that a refused access is not remembered as allowed.
  if (is_object && !m_machine->obj_access(sid)) throw c_error(err_object_access, 1);
  cache = uint64_t(sid) << 32 | found;
  if (by_name) {
    const c_struct_field& f = c_data::ms_strucs->values[sid]->fields[found];
    unit.word0 = uint32_t(f.offset);
    unit.word1 = !f.proto.shape() && c_data::ms_types[f.proto.type].is_plain ? scalar_of(f.proto.type) : 0;
  }
  return by_name ? found : index;
}

// ---- chained accesses ----

c_data* c_access::base(const s_data_ref& r) {
  c_data* v = m_machine->un_ref(r);
  return v->flags & (c_data::PTR | c_data::REF) ? m_machine->un_ref_ptr(v, 0) : v;
}

t_list c_access::start_list(const s_data_ref& r) {
  t_list list(c_select_list::alloc());
  const c_data* variable = base(r);
  list->base = r;
  if (variable->flags & c_data::ASSOC) return list;  // refused when it is carried out, if there are tags
  list->type = variable->type;
  list->sid = variable->kind;
  return list;
}

t_list c_access::take_list(c_data* selection) {
  if (selection->kind == sel_general) {
    // Ownership moves from the cell to the list pointer; the cell is made undefined so that it no
    // longer refers to the list.
    t_list list(selection->select);
    selection->set_undef();
    return list;
  }
  t_list list = start_list(selection_base(selection));
  if (is_place(selection)) {
    list->add_place(place_of(selection));
    return list;
  }
  t_subscripts& subs = list->add(c_select::subscripts).subs;
  subs.resize(selection->kind & sel_form);
  for (unsigned k = 0; k < subs.size(); ++k) {
    subs[k].form = c_subscript::index;
    subs[k].lo = selection->value.sub[k];
  }
  return list;
}

// ---- places ----

c_data* c_access::holder(const s_place& place, c_data* base) {
  c_data* const v = structure(base);
  if (!place.is_in(v)) subscript_error(v, place.element, v->nelem());
  // The place's offsets fit only the layout of the structure it was found in, so another id has to
  // stop here, before they are added to an address.
  if (v->kind != place.in) throw c_error(err_invalid_type, base);
  return v;
}

unsigned c_access::single_structure(const c_data* selection, s_place& place) {
  if (is_place(selection)) {
    place = place_of(selection);
    return place.is_single() && place.form().type == c_data::STRUCT ? place.form().kind : 0;
  }
  // Of the subscripted forms only one scalar takes the short way: x[3] yields element 3 if x holds
  // structures and has that many. The place may be written even where 0 is returned, so it counts
  // only together with an id.
  if ((selection->kind & sel_form) != sel_index) return 0;
  const c_data* const v = base(selection_base(selection));
  place.element = selection->value.sub[0];
  place.in = v->kind;
  return v->type == c_data::STRUCT && place.is_in(v) ? v->kind : 0;
}

// Whether a place is a field of the variable itself, which then is a single structure.
static bool is_own_field(const s_place& place, const c_data* holder) {
  // s.a passes; s.a.b fails because its owner is the inner structure, and s.a[2] because it is not
  // whole.
  return place.is_whole && place.owner == place.in && holder->is_scalar();
}

void c_access::read_place(c_data* selection, c_data* base, c_data* result) {
  const s_place place = place_of(selection);
  c_data* const v = holder(place, base);
  if (place.is_single()) result->un_to_scalar(place.form().type, place.form().kind, v->elems<char>() + place.distance());
  else if (is_own_field(place, v)) read_field(v, place.field, result);
  else view(*take_list(selection)).read(result);
}

void c_access::store_place(c_data* selection, c_data* base, const c_data* value) {
  const s_place place = place_of(selection);
  c_data* const v = holder(place, base);
  if (is_own_field(place, v)) return store_field(v, place.field, value);
  check_target(v);
  // The temporary list lives until the full expression ends, so the view can rely on it throughout
  // the store.
  if (!place.is_single() || value->nelem() > 1) return view(*take_list(selection)).store(value);
  store_element({place.form().type, place.form().kind, v->elems<unsigned char>() + place.distance()}, value);
}

void c_access::apply_tag(c_view& view, const c_select& level) {
  // Taken before the view is replaced by the object's structure, whose type no longer shows that a
  // reference led there; field() needs it for the access test.
  const bool is_object = view.type == c_data::OBJREF;
  if (is_object) {
    if (view.count() != 1) throw c_error(err_scalar_required, view.owner());
    t_ob object;
    view.read(&object);
    view = c_view(m_machine->obj_addr(object.id, 0));
  }
  if (view.type != c_data::STRUCT) throw c_error(err_struct_required, view.owner());
  // The field was found in the structure that the variable held before the right side ran.
  if (level.sid && level.sid != view.sid) throw c_error(err_invalid_type, view.owner());
  // Levels without an id were added behind an object reference or an undefined value, so their
  // field is looked up, and the access tested, only now.
  view.tag(level.sid ? level.field : field(level.site, view.sid, is_object, int32_t(level.field)));
}

// The tags that lead to a place.
static std::string path_of(const s_place& place) {
  std::string path;
  int32_t offset = place.offset;
  for (unsigned id = place.in; id != place.owner;) {
    const c_struct_desc& in = *c_data::ms_strucs->values[id];
    // Finds the last field that begins at or before the offset, which relies on fields in
    // ascending order. With fields at 0, 8 and 24, offset 32 means the third, and 8 is left for
    // the structure inside it.
    unsigned i = unsigned(in.fields.size()) - 1;
    while (i && in.fields[i].offset > offset) --i;
    path += "." + in.field_names[i];
    offset -= in.fields[i].offset;
    id = in.fields[i].proto.kind;
  }
  return path + "." + c_data::ms_strucs->values[place.owner]->field_names[place.field];
}

// The tags of the levels from `first` on, up to `last`.
static std::string path_of(const c_select_list& list, unsigned first, unsigned last) {
  std::string path;
  for (unsigned i = first; i < last; ++i) {
    const c_select& level = list.levels[i];
    if (level.kind == c_select::place) path += path_of(level.to);
    if (level.kind != c_select::tag) continue;
    if (level.sid) path += "." + c_data::ms_strucs->values[level.sid]->field_names[level.field];
    else if (level.site->word0 == op_sel_tag_index) path += ".(" + std::to_string(level.field) + ")";
    else path += "." + *level.site[3].name;
  }
  return path;
}

c_view c_access::view(const c_select_list& list) {
  c_data* variable = base(list.base);
  if (variable->flags & c_data::ASSOC) throw c_error(err_assoc_not_allowed, variable);
  c_view view(variable);
  unsigned i = 0, first = 0;  // levels: the current one, and the first that belongs to the view's owner
  try {
    for (; i < list.n; ++i) {
      const c_select& level = list.levels[i];
      const c_data* const owner = view.owner();
      if (level.kind == c_select::subscripts) {
        view.select(level.subs, list.has_tags);
      } else if (level.kind == c_select::tag) {
        apply_tag(view, level);
        if (view.owner() != owner) first = i;  // an object's
      } else if (level.kind == c_select::place) {
        // A place counts from the variable and not from the view so far, so the view is made anew,
        // after holder has tested what the variable holds now.
        view = c_view(holder(level.to, variable));
        view.go_to(level.to);
      } else {
        view.merge();
      }
    }
  } catch (c_error& error) {
    // Only the levels before the failing one are named, beginning at the last change of owner, so
    // that the path starts from the view's present owner. Other errors pass unchanged.
    if (error.code == err_range && error.data) error.text = path_of(list, first, i) + error.text;
    throw;
  }
  return view;
}

}  // namespace tq
