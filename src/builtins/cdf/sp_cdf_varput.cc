// CDF_VARPUT writes values into a variable of a CDF file, whose records follow the last dimension of the data.
#include "builtins/cdf/tq_slab_args.h"
#include "builtins/elementary/tq_elementary.h"
#include "builtins/tq_holds.h"

namespace tq {

TQ_KEYWORDS(sp_cdf_varput, count, interval, offset, rec_interval, rec_start, zvariable);

// The counts that the shape of the data gives: its dimensions are those of the variable, and one more for records.
static void shape_to_counts(const c_data* data, const c_cdf_file& file, const s_cdf_variable& v, s_cdf_slab& slab) {
  std::vector<int64_t> dims;
  for (unsigned i = 0; data->is_array() && i < data->desc->ndim; ++i) dims.push_back(data->desc->extent(i));
  if (cdf_is_text(v.type)) {
    if (dims.empty()) throw c_error(err_too_few_dims, s_arg::pos(2));
    if (dims[0] != v.n_elems) throw c_error(err_message, "first dimension does not match NumElem");
    dims.erase(dims.begin());
  }
  const size_t n_dims = v.dims.size();
  if (dims.size() > n_dims + 1) throw c_error(err_too_many_dims, s_arg::pos(2));
  if (dims.size() == n_dims + 1) {
    slab.rec_count = int32_t(dims.back());
    dims.pop_back();
  }
  dims.resize(n_dims, 1);
  slab.count = c_cdf::reordered(file, dims);
}

void sp_cdf_varput(const s_arg& a) {
  c_cdf::check_id_type(a);
  a.args[1]->check_scalar(s_arg::pos(1));
  c_data* data = a.args[2];
  data->check_def(s_arg::pos(2));
  c_data bytes;
  if (data->type == c_data::STRING) {
    cdf_convert(sf_ubyte, data, &bytes);
    data = &bytes;
  }
  c_cdf_file& file = c_cdf::check_id(a);
  s_cdf_variable& v = variable_arg(a, file, k_zvariable);
  const c_data::e_type type = c_cdf::tqtype(v.type, c_cdf::as_bytes);
  if (data->type != type) data->check_pod(s_arg::pos(2));  // EPOCH16 values are complex ones
  c_auto_mem<8> scratch;
  const void* values = arg_same(data->type, data, type, c_data::ms_types[type].size, scratch);

  c_slab_args args(a, file, v);
  s_cdf_slab& slab = args.slab;
  shape_to_counts(data, file, v, slab);
  slab.rec_start = record_key(a, k_rec_start, 0, [](int32_t r) { return r >= 0; });
  slab.rec_interval = record_key(a, k_rec_interval, 1, [](int32_t n) { return n >= 1; });
  args.read_offset(k_offset);
  args.read_interval(k_interval);
  args.read_count(k_count);
  int64_t wanted = int64_t(slab.rec_count) * v.n_elems;
  for (const int64_t n : slab.count)
    if (__builtin_mul_overflow(wanted, n, &wanted)) throw c_error(err_size_mismatch);
  if (wanted > data->nelem()) throw c_error(err_size_mismatch, s_arg::pos(2));
  warn_of_lost_numbers(a, data, type);
  file.write(v, slab, values);
}

}  // namespace tq
