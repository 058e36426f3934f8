// SIZE(value): shape, type and file binding of a value: as a vector, as one of its items, or as a structure.
#include "builtins/runtime/tq_runtime.h"
#include "session/tq_session.h"

namespace tq {

// Describes a value in one of three forms: a structure, a single item, or a vector of everything.
// At most one item keyword is chosen, and STRUCTURE decides first, so an item given with it limits
// which fields are filled. L64 goes along as is_wide to the functions that store integers.
TQ_KEYWORDS(sf_size, dimensions, file_lun, file_offset, l64, n_dimensions, n_elements, sname, structure,
            tname, type);

namespace {

bool is_structure(const c_data* v) { return v->type == c_data::STRUCT && v->is_scalar(); }

// Empty for a scalar, whose descriptor is not read.
std::vector<int64_t> extents(const c_data* v) {
  std::vector<int64_t> all;
  for (unsigned i = 0; v->is_array() && i < v->desc->ndim; ++i) all.push_back(v->desc->extent(i));
  return all;
}

// A single structure is described as a vector of one.
std::vector<int64_t> described_extents(const c_data* v) { return is_structure(v) ? std::vector<int64_t>{1} : extents(v); }

std::string structure_name(const c_data* v) {
  if (v->type != c_data::STRUCT || v->is_meta()) return "";
  const std::string& name = v->get_struct_name();
  // An anonymous structure has an internal name that starts with '#', which is shown as an empty
  // string.
  return name[0] == '#' ? "" : name;
}

void get_item(const c_data* v, int item, bool is_wide, c_data* result) {
  const bool of_file = item == k_file_lun || item == k_file_offset;
  // The unit and offset are read from the value only when it is bound to a file, so this check has
  // to come before the switch.
  if (of_file && !(v->flags & c_data::ASSOC)) throw c_error(err_assoc_required, s_arg::pos(0));
  switch (item) {
    case k_dimensions: {
      // A single structure gives 0 here like any scalar, since extents is asked, while
      // N_DIMENSIONS below counts it as a vector of one.
      const auto all = extents(v);
      if (all.empty()) set_integer(result, 0, is_wide);
      else set_integers(result, all, is_wide);
      break;
    }
    case k_file_lun: set_integer(result, v->value.file.unit, is_wide); break;
    case k_file_offset: set_integer(result, v->value.file.offset, is_wide); break;
    case k_n_dimensions: set_integer(result, int64_t(described_extents(v).size()), is_wide); break;
    case k_n_elements: result->set_i4(v->nelem()); break;
    case k_sname: result->set_sg(structure_name(v)); break;
    case k_tname: result->set_sg(v->type == c_data::UNDEFINED ? "undefined" : c_data::ms_types[v->type].name); break;
    case k_type: result->set_i4(c_data::ms_types[v->type].code); break;
  }
}

// Without an item the name, type, counts and dimensions are filled, and the fields that are not
// common stay as created. With an item only its own field is filled.
void fill_structure(const s_arg& a, const c_data* v, int item, bool is_wide) {
  // These are positions for set_field, so their order has to be that of the fields in both TQ_SIZE
  // and TQ_SIZE64.
  enum e_field { type_name, structure_name, type, file_lun, file_offset, n_elements, n_dimensions, dimensions };
  static const std::pair<int, e_field> fields[] = {{k_sname, structure_name},  {k_type, type},
                                                   {k_file_lun, file_lun},     {k_file_offset, file_offset},
                                                   {k_n_elements, n_elements}, {k_n_dimensions, n_dimensions}};
  a.result->create_struct(a.session->get_struct(is_wide ? "TQ_SIZE64" : "TQ_SIZE"));
  c_data value;
  for (const auto& [key, field] : fields) {
    const bool is_common = key == k_type || key == k_n_elements || key == k_n_dimensions;
    if (item != key && !(item < 0 && is_common)) continue;
    get_item(v, key, is_wide, &value);
    a.result->set_field(field, &value);
  }
  if (item < 0 || item == k_tname) {
    if (item < 0) value.set_sg(c_data::ms_types[v->type].name);
    else get_item(v, k_tname, is_wide, &value);
    a.result->set_field(type_name, &value);
  }
  if (item < 0 || item == k_dimensions) {
    auto all = item < 0 ? described_extents(v) : extents(v);
    // The field holds eight numbers, so extents 3 and 4 become 3, 4, 0, 0, 0, 0, 0, 0.
    all.resize(8);
    set_integers(&value, all, is_wide);
    a.result->set_field(dimensions, &value);
  }
}

}  // namespace

void sf_size(const s_arg& a) {
  const c_data* v = a.args[0];
  const bool is_wide = a.key_set(k_l64);
  const int item =
      chosen_key(a, {k_dimensions, k_file_lun, k_file_offset, k_n_dimensions, k_n_elements, k_sname, k_tname, k_type});
  if (a.key_set(k_structure)) return fill_structure(a, v, item, is_wide);
  if (item >= 0) return get_item(v, item, is_wide, a.result);
  std::vector<int64_t> all = described_extents(v);
  // The number of dimensions goes in front, then come the extents, the type code and the number of
  // elements. A 3 by 4 array gives 2, 3, 4, its code, 12; a scalar gives 0, its code, 1.
  all.insert(all.begin(), int64_t(all.size()));
  all.push_back(c_data::ms_types[v->type].code);
  all.push_back(v->nelem());
  set_integers(a.result, all, is_wide);
}

}  // namespace tq
