// CDF_VARGET reads a part of a variable of a CDF file: records, and in each a box of its array.
#include "builtins/cdf/tq_slab_args.h"
#include "builtins/elementary/tq_elementary.h"

namespace tq {

TQ_KEYWORDS(sp_cdf_varget, count, interval, offset, rec_count, rec_interval, rec_start, string, zvariable);

void sp_cdf_varget(const s_arg& a) {
  check_target(a, 2);
  c_cdf_file& file = c_cdf::check_attribute(a, 1);
  s_cdf_variable& v = variable_arg(a, file, k_zvariable);
  c_slab_args args(a, file, v);
  s_cdf_slab& slab = args.slab;
  slab.rec_start = record_key(a, k_rec_start, 0, [&](int32_t r) { return r >= 0 && r <= v.max_rec; });
  slab.rec_interval = record_key(a, k_rec_interval, 1, [](int32_t n) { return n >= 1; });
  slab.rec_count = record_key(a, k_rec_count, 1, [&](int32_t n) {
    return n >= 1 && (int64_t(n) - 1) * slab.rec_interval + slab.rec_start <= v.max_rec;
  });
  args.read_offset(k_offset);
  args.read_interval(k_interval);
  for (size_t i = 0; i < v.dims.size(); ++i) slab.count[i] = args.up_to_end(i);
  args.read_count(k_count);

  std::vector<int32_t> dims = c_cdf::reordered(file, std::vector<int32_t>(slab.count.begin(), slab.count.end()));
  if (slab.rec_count != 1) dims.push_back(slab.rec_count);
  // Values go straight to the variable, whose old memory may serve again.
  c_data constant, *value = a.args[2]->segment == c_data::seg_const ? &constant : a.args[2];
  const bool as_text = a.key_set(k_string) && cdf_is_text(v.type);
  c_cdf::alloc(value, v.type, v.n_elems, std::move(dims));
  const int status = file.read(v, slab, value->data());
  if (as_text) {
    c_data text;
    cdf_convert(sf_string, value, &text);
    s_arg::put(value, std::move(text));
  }
  c_cdf::error(a, status);
}

}  // namespace tq
