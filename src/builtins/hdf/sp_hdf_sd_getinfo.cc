// HDF_SD_GETINFO tells what is known of a data set of an HDF file, HDF_SD_SETINFO sets its texts, calibration, fill
// value and valid range.
#include <algorithm>
#include "builtins/hdf/tq_hdf.h"
#include "builtins/tq_holds.h"

namespace tq {

// Answers questions about a data set and changes its descriptive metadata. Calibration, range and
// fill value are read straight from the attributes in which the library keeps them, through
// read_attribute, which converts one element at a time into a value prepared by its caller.
// Setting goes through the library's own functions, after elements_as has brought fill value and
// range to the type of the data set. Dimensions are reported in the language's order unless
// NOREVERSE is set.
TQ_KEYWORDS(sp_hdf_sd_getinfo, caldata, coordsys, dims, fill, format, hdf_type, label, name, natts, ndims, noreverse,
            range, type, unit);
TQ_KEYWORDS(sp_hdf_sd_setinfo, caldata, coordsys, fill, format, label, range, unit);

// ---- what the library keeps in attributes ----
// Its own functions for them copy as many values as the file holds, of whatever type, into room for one.

// Stores element `element` of the named attribute, if there is one, as element `to` of a value.
static bool read_attribute(int32 id, const char* name, int element, c_data* value, int to) {
  // When this returns false the value is unchanged, so callers can put a default there first. That
  // happens when the attribute is missing, when it has too few elements, and when it is text but
  // the value isn't.
  const int32 index = SDfindattr(id, name);
  if (index == FAIL) return false;
  const s_hdf_attribute attribute(id, index);
  if (element >= attribute.count) return false;
  const c_data have = attribute.values();
  if (have.type == c_data::STRING) {
    if (value->type != c_data::STRING) return false;
    // A text attribute arrives as one string, so an element is a character of it: element 1 of
    // "ab" is "b".
    value->elems<std::string>()[to] = have.value.sg->substr(size_t(element), 1);
    return true;
  }
  const int size = c_data::ms_types[have.type].size;
  // The target of a text is a std::string object, that of a number a place in bytes: with to = 1
  // and 4-byte numbers, 4 bytes behind the start.
  char* const target = value->type == c_data::STRING ? reinterpret_cast<char*>(value->elems<std::string>() + to)
                                                     : value->elems<char>() + to * c_data::ms_types[value->type].size;
  c_data::cvt(have.type, 0, have.elems<char>() + element * size, value->type, 0, target);
  return true;
}

static void read_calibration(const s_arg& a, int32 id, c_data& result) {
  c_fields f;
  f.add("CAL", 0.0).add("CAL_ERR", 0.0).add("OFFSET", 0.0).add("OFFSET_ERR", 0.0).add("NUM_TYPE", 0);
  // The order must match that of the fields added above, since the index alone joins them. A field
  // whose attribute is missing keeps its 0.
  const char* const attributes[] = {_HDF_ScaleFactor, _HDF_ScaleFactorErr, _HDF_AddOffset, _HDF_AddOffsetErr,
                                    _HDF_CalibratedNt};
  result.create_struct(a.session->define_struct("", f.names, f.protos()));
  for (unsigned i = 0; i < f.values.size(); ++i) {
    read_attribute(id, attributes[i], 0, &f.values[i], 0);
    result.set_field(i, &f.values[i]);
  }
}

static void read_range(const s_hdf_set& set, c_data& result) {
  c_data range;
  range.create_vector(c_hdf4::tqtype(set.type), 2, c_data::zero);
  // Both limits must come from the same source. If the first attribute holds just one element, the
  // second read fails, and the separate minimum and maximum must then both be there to overwrite
  // the pair. If neither source is complete, the result isn't touched.
  const bool both = read_attribute(set.id, _HDF_ValidRange, 0, &range, 0) &&
                    read_attribute(set.id, _HDF_ValidRange, 1, &range, 1);
  if (both || (read_attribute(set.id, _HDF_ValidMin, 0, &range, 0) &&
               read_attribute(set.id, _HDF_ValidMax, 0, &range, 1)))
    result.move(&range);
}

static void read_fill(const s_hdf_set& set, c_data& result) {
  c_data fill;
  if (c_hdf4::is_text(set.type)) fill.set_sg("");
  else fill.create_scalar(c_hdf4::tqtype(set.type));
  if (read_attribute(set.id, _FillValue, 0, &fill, 0)) result.move(&fill);
}

void sp_hdf_sd_getinfo(const s_arg& a) {
  using namespace sp_hdf_sd_getinfo_key;
  const s_hdf_set set(c_hdf4::id_arg(a));
  constexpr int limit = c_hdf4::text_limit;
  // The arrays are zeroed and longer than the limit passed to the library, so a text that fills
  // the limit still ends with a zero.
  char label[limit + 2] = {}, unit[limit + 2] = {}, format[limit + 2] = {}, coordsys[limit + 2] = {};
  c_hdf4::check(SDgetdatastrs(set.id, label, unit, format, coordsys, limit));

  c_hdf_answers answers(a);
  answers.add(sp_hdf_sd_getinfo_key::k_caldata, [&](c_data& v) { read_calibration(a, set.id, v); });
  answers.add(k_name, set.name);
  answers.add(k_ndims, int32(set.dims.size()));
  answers.add(k_natts, set.n_attributes);
  answers.add(k_dims, [&](c_data& v) {
    // A set without dimensions answers with a scalar 0, as there would be no elements for a
    // vector.
    if (set.dims.empty()) return v.set_i4(0);
    v.create_vector(c_data::LONG, int32(set.dims.size()), c_data::no_zero);
    if (a.key_set(k_noreverse)) std::copy(set.dims.begin(), set.dims.end(), v.elems<int32_t>());
    else std::reverse_copy(set.dims.begin(), set.dims.end(), v.elems<int32_t>());
  });
  answers.add(k_hdf_type, c_hdf4::hdftype(set.type));
  answers.add(sp_hdf_sd_getinfo_key::k_coordsys, std::string(coordsys));
  answers.add(sp_hdf_sd_getinfo_key::k_format, std::string(format));
  answers.add(sp_hdf_sd_getinfo_key::k_label, std::string(label));
  answers.add(sp_hdf_sd_getinfo_key::k_unit, std::string(unit));
  answers.add(sp_hdf_sd_getinfo_key::k_range, [&](c_data& v) { read_range(set, v); });
  answers.add(k_type, c_hdf4::langtype(set.type));
  answers.add(sp_hdf_sd_getinfo_key::k_fill, [&](c_data& v) { read_fill(set, v); });
  answers.store();
}

static void set_calibration(int32 id, const c_data* calibration, int position) {
  calibration->check_scalar(position);
  if (calibration->type != c_data::STRUCT) {
    calibration->check_def(position);
    throw c_error(err_struct_required, position);
  }
  double numbers[4];
  c_data field;
  // Fields count by position, not by name: four of type DOUBLE, then a LONG, in the order in which
  // read_calibration builds its structure.
  for (unsigned i = 0; i < 5; ++i) {
    calibration->get_field(i, &field);
    field.check_scalar();
    field.check_type(i < 4 ? c_data::DOUBLE : c_data::LONG);
    if (i < 4) numbers[i] = field.value.f8;
  }
  // After the loop, field still holds the fifth one, the number type.
  c_hdf4::check(SDsetcal(id, numbers[0], numbers[1], numbers[2], numbers[3], field.value.i4));
}

// The first n elements as the data set's type; of texts in a data set of characters, the first character of each.
static std::vector<char> elements_as(const s_arg& a, const c_data* v, int n, int32 type) {
  const c_data::e_type t = c_hdf4::storage(type);
  // The caller must make sure that v has at least n elements: FILL is checked to be a scalar, and
  // RANGE to have two or more.
  std::vector<char> elements(size_t(n * c_data::ms_types[t].size));
  if (c_hdf4::is_text(type) && v->type == c_data::STRING) {
    const std::vector<std::string> texts = texts_of(v);
    // An empty text gives a zero byte, as c_str() always ends with one.
    for (int i = 0; i < n; ++i) elements[size_t(i)] = texts[size_t(i)].c_str()[0];
  } else {
    c_data::cvt(n, v->type, int(v->kind), v->data(), t, 0, elements.data());
    warn_of_lost_numbers(a, v, t);
  }
  return elements;
}

void sp_hdf_sd_setinfo(const s_arg& a) {
  using namespace sp_hdf_sd_setinfo_key;
  namespace key = sp_hdf_sd_setinfo_key;
  const s_hdf_set set(int_arg(a, 0));
  c_hdf4::tqtype(set.type);
  c_hdf4::check_writing(set.id);
  if (const c_data* calibration = a.key(key::k_caldata))
    set_calibration(set.id, calibration, s_arg::key_pos(key::k_caldata));
  // The texts are fetched here but stored last, in one call. Those not given are null, which the
  // library takes as leave unchanged.
  const char* const coordsys = c_hdf4::text_key(a, key::k_coordsys);
  const char* const format = c_hdf4::text_key(a, key::k_format);
  const char* const label = c_hdf4::text_key(a, key::k_label);
  const char* const unit = c_hdf4::text_key(a, key::k_unit);
  if (const c_data* fill = a.key(key::k_fill)) {
    fill->check_scalar(s_arg::key_pos(key::k_fill));
    c_hdf4::check(SDsetfillvalue(set.id, elements_as(a, fill, 1, set.type).data()));
  }
  if (const c_data* range = a.key(key::k_range)) {
    range->check_array(s_arg::key_pos(key::k_range));
    if (range->nelem() < 2) throw c_error(err_size_mismatch, s_arg::key_pos(key::k_range));
    std::vector<char> limits = elements_as(a, range, 2, set.type);
    double numbers[2];
    // The limits are compared after conversion to the type of the set, as they will be stored, and
    // doubles serve for the comparison whatever that type is.
    c_data::cvt(2, c_hdf4::storage(set.type), 0, limits.data(), c_data::DOUBLE, 0, numbers);
    // Limits may come in either order. The buffer holds exactly two elements, so the second begins
    // at half its size, and only the pointers are swapped. For [10, -5] in 2-byte integers, least
    // starts at byte 0 and most at byte 2; as 10 > -5 they change places, and most points to 10.
    char *least = limits.data(), *most = least + limits.size() / 2;
    if (numbers[0] > numbers[1]) std::swap(least, most);
    // The library takes the maximum first.
    c_hdf4::check(SDsetrange(set.id, most, least));
  }
  if (label || unit || format || coordsys) c_hdf4::check(SDsetdatastrs(set.id, label, unit, format, coordsys));
}

}  // namespace tq
