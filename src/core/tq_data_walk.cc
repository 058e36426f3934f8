// The walk over the leaves of a value, for everything that moves values in and out: files, units, other sessions, and
// for the search of heap references.
#include "core/tq_data.h"

namespace tq {

static const c_struct_desc* struct_of(const c_data& v) {
  return v.type == c_data::STRUCT ? c_data::ms_strucs->values[v.kind] : nullptr;
}

// A structure has no leaves exactly when it has no size.
static bool has_leaves(const c_data& v) { return v.type != c_data::STRUCT || struct_of(v)->size > 0; }

// Complex numbers count as two real ones, unless they are wanted as they are.
static void set_run(c_data_s11n::s_elem& e, c_data::e_type t, int64_t n, void* p) {
  const bool split = !(e.mode & c_data_s11n::keep_complex) && (t == c_data::COMPLEX || t == c_data::DCOMPLEX);
  e.type = !split ? t : t == c_data::COMPLEX ? c_data::FLOAT : c_data::DOUBLE;
  e.count = int(split ? 2 * n : n);
  e.data = p;
}

static void scalar_run(c_data_s11n::s_elem& e, c_data::e_type t, void* p) {
  set_run(e, t, 1, p);
  if (t == c_data::COMPLEX || t == c_data::DCOMPLEX) e.flags |= c_data_s11n::complex_scalar;
}

bool c_data_s11n::next(s_elem& e) {
  e.flags = e.begins = e.ends = 0;
  if (!started) {
    started = true;
    if (!root->is_defined()) throw c_error(err_undefined, root);
    if (!has_leaves(*root)) return false;
    if (root->is_scalar() && root->type != c_data::STRUCT) {
      scalar_run(e, root->type, root->data());
      e.flags |= last;
      return true;
    }
    open(*root, root->elems<char>());
  }
  if (levels.empty()) return false;
  find_run(e);
  close_levels(e);
  return true;
}

void c_data_s11n::open(const c_data& form, char* base) {
  const c_struct_desc* d = struct_of(form);
  const int n = form.is_array() ? form.desc->nelem : int(d->fields.size());
  levels.push_back({base, form.shape(), form.type, d, form.kind, n});
}

// Descends from the innermost open level to the next run of plain elements.
void c_data_s11n::find_run(s_elem& e) {
  for (;;) {
    c_level& level = levels.back();
    if (level.shape && level.type != c_data::STRUCT) return array_run(level, e);
    if (level.shape) {
      char* element = level.base + int64_t(level.index++) * level.sdesc->size;
      levels.push_back({element, nullptr, c_data::STRUCT, level.sdesc, level.struct_id, int(level.sdesc->fields.size())});
      continue;
    }
    const c_struct_field& field = level.sdesc->fields[level.index++];
    if (!has_leaves(field.proto)) continue;
    if (!level.begun) {
      level.begun = true;
      e.flags |= struct_begins;
      ++e.begins;
      e.struct_id = level.struct_id;
    }
    char* p = level.base + field.offset;
    if (field.proto.is_scalar() && field.proto.type != c_data::STRUCT) return scalar_run(e, field.proto.type, p);
    open(field.proto, p);
  }
}

// The whole array, or its next row.
void c_data_s11n::array_run(c_level& level, s_elem& e) {
  const c_array_desc* d = level.shape;
  e.flags |= array_data;
  if (e.mode & by_rows && d->ndim > 1) {
    const int64_t row = d->extent(0);
    level.end = int(d->nelem / row);
    set_run(e, level.type, row, level.base + level.index++ * row * c_data::ms_types[level.type].size);
    if (level.index % d->extent(1) == 0) e.flags |= plane_ends;
  } else {
    set_run(e, level.type, d->nelem, level.base);
    level.index = level.end;
    if (d->ndim > 1 && levels.size() > 1) e.flags |= plane_ends;
  }
}

// Leaves every level that has nothing more to give.
void c_data_s11n::close_levels(s_elem& e) {
  for (; !levels.empty(); levels.pop_back()) {
    c_level& level = levels.back();
    if (!level.shape) {
      while (level.index < level.end && !has_leaves(level.sdesc->fields[level.index].proto)) ++level.index;
      if (level.index < level.end) return;
      e.flags |= struct_ends;
      ++e.ends;
    } else if (level.index < level.end) {
      return;
    }
  }
  e.flags |= last;
}

}  // namespace tq
