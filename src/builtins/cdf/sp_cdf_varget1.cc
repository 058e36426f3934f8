// CDF_VARGET1 reads one value of a variable of a CDF file.
#include "builtins/cdf/tq_slab_args.h"

namespace tq {

// Reads a single element into a temporary, using the counts of 1 that c_slab_args starts with, and
// replaces the third argument only after the read.
TQ_KEYWORDS(sp_cdf_varget1, offset, rec_start, string, zvariable);

void sp_cdf_varget1(const s_arg& a) {
  check_target(a, 2);
  c_cdf_file& file = c_cdf::check_attribute(a, 1);
  s_cdf_variable& v = variable_arg(a, file, k_zvariable);
  c_slab_args args(a, file, v);
  args.slab.rec_start = int_key(a, k_rec_start, 0);
  args.read_offset(k_offset);
  c_data value;
  // Without STRING, characters arrive as bytes; storage() finds the memory in both cases.
  c_cdf::alloc(&value, v.type, v.n_elems, a.key_set(k_string) ? c_cdf::as_text : c_cdf::as_bytes);
  const int status = file.read(v, args.slab, c_cdf::storage(&value));
  s_arg::put(a.args[2], std::move(value));
  c_cdf::error(a, status);
}

}  // namespace tq
