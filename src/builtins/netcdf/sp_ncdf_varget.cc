// NCDF_VARGET, NCDF_VARGET1 and NCDF_VARPUT move the values of a netCDF variable: all, a box with steps, or one.
#include "builtins/cdf/tq_cdf.h"
#include "builtins/elementary/tq_elementary.h"
#include "builtins/netcdf/tq_netcdf.h"
#include "builtins/tq_holds.h"

namespace tq {

// Moves values between a variable and the caller's data. An s_part starts out as the whole
// variable and is narrowed by the keywords, in the order offset, stride, count, since each test of
// a count uses the start and stride already chosen. Reading then allocates a value of the
// resulting extents and fills it; writing also fits the part to the extents of the given value.
// The lists stay in netCDF order, slowest dimension first, and are reversed where they meet the
// caller's.
TQ_LATE(netcdf_library, nc_get_var1);
TQ_LATE(netcdf_library, nc_get_vars);
TQ_LATE(netcdf_library, nc_inq_dimlen);
TQ_LATE(netcdf_library, nc_inq_unlimdim);
TQ_LATE(netcdf_library, nc_inq_vardimid);
TQ_LATE(netcdf_library, nc_inq_varndims);
TQ_LATE(netcdf_library, nc_inq_vartype);
TQ_LATE(netcdf_library, nc_put_varm);
TQ_LATE(netcdf_library, nc_put_vars);

TQ_KEYWORDS(sp_ncdf_varget, count, offset, stride);
TQ_KEYWORDS(sp_ncdf_varget1, offset);
TQ_KEYWORDS(sp_ncdf_varput, count, offset, stride);

namespace {

// A variable and the part of it that a call moves. Lists are in the order of netCDF.
struct s_part {
  // The order matters: members are initialized as they are declared, and variable is looked up
  // with id.
  int id, variable, n_dims = 0;
  nc_type type;
  std::vector<int> dims;
  std::vector<size_t> lengths, start, count;
  std::vector<ptrdiff_t> stride;
  // Empty means that the elements are taken one after the other, and nc_put_vars is used instead
  // of nc_put_varm.
  std::vector<ptrdiff_t> steps;  // between elements of a value of which only a part is written

  // Begins with the whole variable: start 0, stride 1 and count equal to the lengths. For a scalar
  // variable the lists stay empty.
  explicit s_part(const s_arg& a) : id(c_netcdf::id_arg(a, 2)), variable(c_netcdf::varnum(id, a.args[1])) {
    c_netcdf::check(nc_inq_vartype(id, variable, &type));
    c_netcdf::check(nc_inq_varndims(id, variable, &n_dims));
    dims.resize(n_dims);
    lengths.resize(n_dims);
    c_netcdf::check(nc_inq_vardimid(id, variable, dims.data()));
    for (int i = 0; i < n_dims; ++i) c_netcdf::check(nc_inq_dimlen(id, dims[i], &lengths[i]));
    start.assign(n_dims, 0);
    stride.assign(n_dims, 1);
    count = lengths;
  }

  // How many steps from the start on stay inside dimension i.
  size_t up_to_end(int i) const { return (lengths[i] - 1 - start[i]) / stride[i] + 1; }

  // Takes the numbers of a keyword that all pass a test; false when there is none, or nothing to choose from.
  template <class T, class F>
  bool read(const s_arg& a, int key, std::vector<T>& numbers, const c_error& wrong, F&& holds) const {
    const c_data* k = n_dims ? list_key(a, key, n_dims) : nullptr;
    if (!k) return false;
    std::vector<int32_t> given = numbers_of<int32_t>(k);
    // Reversed before the test, so that i means the same dimension here as in lengths, start and
    // stride.
    std::reverse(given.begin(), given.end());
    for (int i = 0; i < n_dims; ++i)
      if (!holds(i, given[i])) throw wrong;
    // Stored only after all numbers have passed, as a negative one would turn into a huge size_t.
    numbers.assign(given.begin(), given.end());
    return true;
  }
  bool read_offset(const s_arg& a, int key, const c_error& wrong) {
    // The sign is tested before the cast. In a dimension of length 0 no offset passes.
    return read(a, key, start, wrong, [&](int i, int32_t n) { return n >= 0 && size_t(n) < lengths[i]; });
  }
  bool read_stride(const s_arg& a, int key, const c_error& wrong) {
    return read(a, key, stride, wrong, [](int, int32_t n) { return n >= 1; });
  }
  bool read_count(const s_arg& a, int key, const c_error& wrong) {
    // The last element must lie inside: with length 10, start 3 and stride 4, a count of 2 ends at
    // 3 + 4 = 7 and passes, while 3 would end at 11 and throws.
    return read(a, key, count, wrong, [&](int i, int32_t n) {
      return n >= 1 && (size_t(n) - 1) * size_t(stride[i]) + start[i] < lengths[i];
    });
  }
};

c_error range_error(int key) { return c_error(err_range, s_arg::key_pos(key)); }

}  // namespace

void sp_ncdf_varget(const s_arg& a) {
  check_target(a, 2);
  namespace key = sp_ncdf_varget_key;
  s_part part(a);
  const bool has_offset = part.read_offset(a, key::k_offset, range_error(key::k_offset));
  const bool has_stride = part.read_stride(a, key::k_stride, range_error(key::k_stride));
  // A new start or stride makes the full lengths too long, so the default count becomes what still
  // fits: length 10, start 3 and stride 4 give (10 - 1 - 3) / 4 + 1 = 2, the elements 3 and 7. A
  // length of 0 is kept apart because up_to_end would wrap around below zero.
  if (has_offset || has_stride)
    for (int i = 0; i < part.n_dims; ++i) part.count[i] = part.lengths[i] ? part.up_to_end(i) : 0;
  part.read_count(a, key::k_count, range_error(key::k_count));
  c_data value;
  c_netcdf::alloc(&value, part.type, part.count);
  // The far corner of the box, such as 3 + (2 - 1) * 4 = 7. In a file that was cut off,
  // check_element throws when this element is not there, before the library reads.
  std::vector<size_t> last = part.start;
  for (int i = 0; i < part.n_dims; ++i) last[i] += (part.count[i] - 1) * part.stride[i];
  c_netcdf::check_element(part.id, part.variable, last);
  c_netcdf::check(
      nc_get_vars(part.id, part.variable, part.start.data(), part.count.data(), part.stride.data(), value.data()));
  s_arg::put(a.args[2], std::move(value));
}

void sp_ncdf_varget1(const s_arg& a) {
  check_target(a, 2);
  namespace key = sp_ncdf_varget1_key;
  s_part part(a);
  // Without an offset, start stays at zeros and the first element is read.
  part.read_offset(a, key::k_offset, range_error(key::k_offset));
  c_data value;
  c_netcdf::alloc(&value, part.type, {});
  c_netcdf::check_element(part.id, part.variable, part.start);
  c_netcdf::check(nc_get_var1(part.id, part.variable, part.start.data(), value.data()));
  s_arg::put(a.args[2], std::move(value));
}

// The extents of a value along the dimensions of the variable, the fastest of which it covers.
static std::vector<size_t> extents_of(const c_data* value, int n_dims) {
  // Dimensions that the value lacks get the extent 1: a value of 4 by 3 elements for a variable
  // with three dimensions gives {1, 3, 4}. A scalar gives 1 throughout.
  std::vector<size_t> extents(n_dims, 1);
  const int n = value->is_array() ? int(value->desc->ndim) : 0;
  if (n > n_dims) throw c_error(err_too_many_dims, s_arg::pos(2));
  for (int i = 0; i < n; ++i) extents[n_dims - 1 - i] = value->desc->extent(i);
  return extents;
}

// Without a count, the value's own extents tell how much is written.
static void choose_target(const s_arg& a, const c_data* value, s_part& part) {
  namespace key = sp_ncdf_varput_key;
  const std::vector<size_t> extents = extents_of(value, part.n_dims);
  int unlimited = -1;
  c_netcdf::check(nc_inq_unlimdim(part.id, &unlimited));
  // A file without an unlimited dimension reports -1, which matches no dimension id.
  const bool has_records = part.n_dims && part.dims[0] == unlimited;
  // Writing may add records, so the present number of records must limit neither offset nor count.
  if (has_records) part.lengths[0] = SIZE_MAX;
  for (int i = 0; i < part.n_dims; ++i) part.count[i] = std::min(extents[i], part.lengths[i]);
  const bool has_offset = part.read_offset(a, key::k_offset, c_error(err_netcdf, "invalid offset"));
  const bool has_stride = part.read_stride(a, key::k_stride, c_error(err_netcdf, "invalid stride"));
  const bool has_count = part.read_count(a, key::k_count, c_error(err_netcdf, "invalid count"));
  // The first choice of count took no account of where writing starts: an extent of 5 with length
  // 10, start 3 and stride 4 comes down to min(5, 2) = 2.
  if ((has_offset || has_stride) && !has_count)
    for (int i = 0; i < part.n_dims; ++i) part.count[i] = std::min(extents[i], part.up_to_end(i));
  // The library reads as many elements as the counts multiply to, without knowing the size of the
  // value, so a product that overflows or exceeds its elements throws.
  size_t wanted = 1;
  for (const size_t n : part.count)
    if (__builtin_mul_overflow(wanted, n, &wanted) || wanted > size_t(value->nelem()))
      throw c_error(err_netcdf, "invalid count");

  // A count takes the elements as they come, such as those of a series along the last dimension.
  if (has_count || part.count == extents) return;
  a.machine->warning("the value reaches beyond the variable, only a part of it is written");
  // Steps count elements of the whole value, so that the part left out is jumped over: extents {1,
  // 3, 4} give steps {12, 4, 1}, and a count of {1, 3, 2} takes the elements 0, 1, 4, 5, 8 and 9.
  part.steps.assign(part.n_dims, 1);
  for (int i = part.n_dims - 1; i > 0; --i) part.steps[i - 1] = part.steps[i] * ptrdiff_t(extents[i]);
}

void sp_ncdf_varput(const s_arg& a) {
  for (int i = 0; i < 2; ++i) a.args[i]->check_scalar(s_arg::pos(i));
  c_data* value = a.args[2];
  value->check_def(s_arg::pos(2));
  s_part part(a);
  const c_data::e_type type = c_netcdf::tqtype(part.type);
  c_data bytes;
  // NC_BYTE and NC_CHAR are both BYTE here, so texts are written to either as bytes.
  if (value->type == c_data::STRING && type == c_data::BYTE) {
    if (value->is_array()) {
      cdf_convert(sf_ubyte, value, &bytes);
    } else {
      // A single text gives just its first character, and only to a variable without dimensions.
      if (part.n_dims) throw c_error(err_invalid_dimension, s_arg::pos(2));
      bytes.set_u1(uint8_t(value->value.sg->c_str()[0]));
    }
    // From here on value points into the local bytes, which must live until the library has
    // written them.
    value = &bytes;
  }
  // Follows the conversion of texts, since the extents must be those of the bytes that are
  // written.
  choose_target(a, value, part);
  warn_of_lost_numbers(a, value, type);
  c_auto_mem<8> scratch;
  // The library's untyped calls expect memory in the variable's own type, so the value is brought
  // to that type first.
  const void* values = arg_same(value->type, value, type, c_data::ms_types[type].size, scratch);
  const size_t *start = part.start.data(), *count = part.count.data();
  const ptrdiff_t *stride = part.stride.data(), *steps = part.steps.data();
  c_netcdf::check(part.steps.empty() ? nc_put_vars(part.id, part.variable, start, count, stride, values)
                                     : nc_put_varm(part.id, part.variable, start, count, stride, steps, values));
}

}  // namespace tq
