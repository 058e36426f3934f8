// Pending selections: cells that stand for a[i], a[i].b and the like until the access is carried out, and records of
// files.
#include <algorithm>
#include "core/tq_mismatch.h"
#include "io/tq_io.h"
#include "session/tq_session.h"
#include "subscript/tq_access.h"

namespace tq {

// ---- the cell ----

s_data_ref selection_base(const c_data* sel) {
  // A general selection keeps its base in its list. The others pack it into the cell: the mask
  // takes the kind of reference out of `kind`, which also holds the form.
  if (sel->kind == sel_general) return sel->select->base;
  s_data_ref r;
  r.kind = sel->kind & (c_data::ref_cell | c_data::ref_enclosed | c_data::ref_heap);
  if (r.kind == c_data::ref_cell) r.cell = sel->target;
  else r.heap_id = sel->heap_id;
  return r;
}

static void set_ref(c_data* v, uint32_t form, const s_data_ref& r) {
  // r is read after free(), so it must not lie in anything that the cell itself owns.
  v->free();
  v->kind = form | r.kind;
  if (r.kind == c_data::ref_cell) v->target = r.cell;
  else v->heap_id = r.heap_id;
}

void c_data::new_ref(const s_data_ref& r) {
  set_ref(this, 0, r);
  set_form(UNDEFINED, UNDEF | REF);
}

void c_data::set_sel_sub(int form, const s_data_ref& r, int i, int j) {
  set_ref(this, form, r);
  set_form(UNDEFINED, UNDEF | SEL);
  value.sub[0] = i;
  value.sub[1] = j;
}

void set_place(c_data* sel, const s_data_ref& r, const s_place& place) {
  // An owner has to fit into 24 bits: 16777215 passes, 16777216 is refused. The test comes before
  // the cell is changed.
  if (place.owner >> 24) throw c_error(err_too_many_elements);
  set_ref(sel, 0, r);
  sel->set_form(c_data::UNDEFINED, c_data::UNDEF | c_data::SEL);
  put_place(sel, place);
}

// The cell takes over the list, and free_sel gives it up. l must not be the list that the cell
// already holds, as free() comes first.
void c_data::set_sel_gen(c_select_list* l) {
  free();
  set_form(UNDEFINED, UNDEF | SEL | ALLOC);
  kind = sel_general;
  select = l;
}

void c_data::free_sel() { c_select_list::free(select); }

// The list itself is copied, so that each cell has one of its own to free.
void c_data::clone_sel_gen(const c_data* src) {
  if (src == this) return;
  c_select_list* l = c_select_list::alloc();
  l->copy(*src->select);
  set_sel_gen(l);
}

void c_data::clone_sel(const c_data* src) {
  if (src == this) return;
  if (src->kind == sel_general) return clone_sel_gen(src);
  free();
  set_form(UNDEFINED, UNDEF | SEL);
  kind = src->kind;
  desc = src->desc;
  value = src->value;
}

// ---- carrying it out ----

static bool is_element(const c_data* sel) {
  const uint32_t form = sel->kind & sel_form;
  return form == sel_index || form == sel_index_2;
}

// The bits of the form are themselves the number of subscripts, so the values of sel_index and
// sel_index_2 matter. Only valid where is_element holds.
static unsigned n_subscripts(const c_data* element) { return element->kind & sel_form; }

static t_subscripts subscripts_of(const c_data* sel) {
  t_subscripts subs(n_subscripts(sel));
  for (unsigned k = 0; k < subs.size(); ++k) {
    subs[k].form = c_subscript::index;
    subs[k].lo = sel->value.sub[k];
  }
  return subs;
}

static bool is_subscripts(const c_select_list& list) {
  return list.n == 1 && list.levels[0].kind == c_select::subscripts;
}

// A tag of a variable alone. The value is that of reading it: a single structure gives the field without dimensions of
// its own.
static bool is_field_of(const c_data* base, const c_select_list& list) {
  if (list.n != 1 || list.levels[0].kind != c_select::tag) return false;
  // The field's index belongs to the structure sid, so the short way is open only while the
  // variable has that structure. Otherwise the callers go through a view.
  return base->is_defined() && base->type == c_data::STRUCT && base->kind == list.levels[0].sid;
}

// Replaces the selection by its value, which is gathered in a temporary because the cell holds the
// base and the subscripts until the reading is over.
void c_machine::rhs_sel(c_data* sel) {
  c_access access(this);
  c_data value(c_data::seg_temp);
  c_data* const base = access.base(selection_base(sel));
  if (is_element(sel)) {
    if (base->flags & c_data::ASSOC) access.read(base, subscripts_of(sel), &value);
    else c_access::read_element(base, c_access::element(base, n_subscripts(sel), sel->value.sub), &value);
  } else if (is_place(sel)) {
    access.read_place(sel, base, &value);
  } else {
    const t_list list = access.take_list(sel);
    if (is_subscripts(*list)) access.read(base, list->levels[0].subs, &value);
    else if (is_field_of(base, *list)) c_access::read_field(base, list->levels[0].field, &value);
    else access.view(*list).read(&value);
  }
  // A temporary base can go only now, as the reads above take their elements from it.
  base->reset_if_tmp();
  sel->free_and_move(&value);
}

void c_machine::sel_form(c_data* sel) {
  c_access access(this);
  c_data* const base = access.base(selection_base(sel));
  // rhs_sel starts again from the cell, so this has to come before take_list.
  if (is_element(sel) || base->flags & c_data::ASSOC) return rhs_sel(sel);
  c_data value(c_data::seg_temp);
  const t_list list = access.take_list(sel);
  if (is_field_of(base, *list)) c_access::read_form(base, list->levels[0].field, &value);
  else access.view(*list).describe(&value);
  base->reset_if_tmp();
  sel->free_and_move(&value);
}

// Subscripts of subscripts are no place to store in; those of a field are.
static void check_levels(const c_select_list& list) {
  // For a[i][j] the flag is set by the first level and the second throws. For a[i].b[j] the tag
  // clears it in between, so the store is allowed. A separator leaves the flag as it is.
  bool subscripted = false;
  for (unsigned i = 0; i < list.n; ++i) {
    const c_select& level = list.levels[i];
    if (level.kind == c_select::subscripts && subscripted) throw c_error(err_invalid_lhs);
    if (level.kind != c_select::separator)
      subscripted = level.kind == c_select::subscripts || (level.kind == c_select::place && !level.to.is_whole);
  }
}

void c_machine::lhs_sel(c_data* sel, c_data* value) {
  if (!value->is_defined()) throw c_error(err_undefined, value);
  c_access access(this);
  c_data* base = access.base(selection_base(sel));
  if (is_element(sel)) {
    // The direct way below stores exactly one element, so a value with more of them takes the
    // general way with full subscripts.
    if (base->flags & c_data::ASSOC || value->nelem() > 1) {
      t_subscripts subs = subscripts_of(sel);
      access.store(base, subs, value);
    } else {
      c_access::check_target(base);
      unsigned char* const element = c_access::element(base, n_subscripts(sel), sel->value.sub);
      c_access::store_element({base->type, base->kind, element}, value);
    }
  } else if (is_place(sel)) {
    access.store_place(sel, base, value);
  } else {
    const t_list list = access.take_list(sel);
    if (is_subscripts(*list)) {
      access.store(base, list->levels[0].subs, value);
    } else {
      check_levels(*list);
      c_view view = access.view(*list);
      // What is checked is the owner that the view reports, not the base, and this must happen
      // before anything is stored.
      c_access::check_target(view.owner());
      view.store(value);
    }
  }
  sel->reset();
}

// ---- records of files ----

// The file's unit, at the place of the record.
static c_file_unit* record_unit(const c_machine* machine, const c_data* file, int64_t record) {
  if (record < 0) throw c_error(err_range, file);
  if (!c_data::ms_types[file->type].is_numeric) throw c_error(err_not_implemented, "assoc for non-numeric types");
  c_file_unit* const unit = machine->session->get_file_unit(file->value.file.unit);
  // Records follow one another from the file's offset: with offset 512 and 100 elements of 4
  // bytes, record 3 starts at 512 + 3 * 400 = 1712.
  unit->set_pos(file->value.file.offset + record * c_data::ms_types[file->type].size * file->desc->nelem);
  return unit;
}

void c_machine::assoc_rhs(c_data* file, int64_t record, c_data* result) {
  c_file_unit* unit = record_unit(this, file, record);
  c_data value(c_data::seg_temp);
  value.create_array(file->type, file->desc, c_data::zero);
  c_data* target = &value;
  unit->read(1, &target);
  result->assign(&value);
}

void c_machine::assoc_lhs(c_data* file, int64_t record, c_data* value) {
  if (record < 0) throw c_error(err_range, file);
  if (value->type != file->type) throw c_error(err_invalid_type, value);
  // Nothing is converted on the way out, so type and count must match exactly. The shape is not
  // compared: 2 by 3 elements may fill a record of 6.
  if (value->nelem() != file->desc->nelem) throw wrong_count(value->nelem(), file->desc->nelem);
  record_unit(this, file, record)->write(1, &value);
}

}  // namespace tq
