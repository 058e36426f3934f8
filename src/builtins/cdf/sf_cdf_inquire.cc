// CDF_INQUIRE and CDF_DOC describe a CDF file.
#include "builtins/cdf/tq_cdf.h"

namespace tq {

// Of encodings and decodings alike; numbers without a name are unknown.
static std::string machine_name(int code) {
  static const char* const names[] = {nullptr, "NETWORK", "SUN", "VAX", "DECSTATION", "SGi", "IBMPC", "IBMRS", "HOST",
                                      "MAC", nullptr, "HP", "NeXT", "ALPHAOSF1", "ALPHAVMSd", "ALPHAVMSg", "ALPHAVMSi"};
  return unsigned(code) < std::size(names) && names[code] ? names[code] : "";
}

static std::string coding_name(int code, const char* suffix) {
  const std::string machine = machine_name(code);
  return machine.empty() ? "UNKNOWN" : machine + suffix;
}

void sf_cdf_inquire(const s_arg& a) {
  const c_cdf_file& file = c_cdf::check_id(a);
  const int32_t n_dims = int32_t(file.r_dims.size());
  c_fields f;
  f.add("NDIMS", n_dims);
  f.add("DECODING", coding_name(file.decoding, "_DECODING").c_str());
  f.add("ENCODING", coding_name(file.encoding, "_ENCODING").c_str());
  f.add("MAJORITY", file.row_major ? "ROW_MAJOR" : "COLUMN_MAJOR");
  f.add("MAXREC", file.max_rec(cdf_r)).add("NVARS", file.n_variables(cdf_r)).add("NZVARS", file.n_variables(cdf_z));
  f.add("NATTS", file.n_attributes());
  if (n_dims) {
    f.empty("DIM", c_data::LONG, {n_dims});
    std::ranges::copy(c_cdf::reordered(file, file.r_dims), f.values.back().elems<int32_t>());
  } else {
    f.add("DIM", 0);
  }
  a.session->make_struct("", f, a.result);
}

TQ_KEYWORDS(sp_cdf_doc, increment);

void sp_cdf_doc(const s_arg& a) {
  const c_cdf_file& file = c_cdf::check_id(a);
  if (a.key(k_increment)) a.key(k_increment)->check_var(s_arg::key_pos(k_increment));
  c_data version, release, copyright, increment;
  version.set_i4(file.version);
  release.set_i4(file.release);
  copyright.set_sg(file.copyright);
  increment.set_i4(file.increment);
  s_arg::put({{a.args[1], &version}, {a.args[2], &release}, {a.args[3], &copyright}, {a.key(k_increment), &increment}});
}

}  // namespace tq
