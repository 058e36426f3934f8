// CDF_EXISTS, CDF_ERROR, CDF_LIB_INFO and CDF_SET_CDF27_BACKWARD_COMPATIBLE, which need no open file.
#include "builtins/cdf/tq_cdf.h"

namespace tq {

void sf_cdf_exists(const s_arg& a) { a.result->set_i2(1); }

void sf_cdf_error(const s_arg& a) {
  a.result->set_sg(cdf_status_text(int_arg(a, 0)));
}

TQ_KEYWORDS(sp_cdf_lib_info, copyright, increment, release, subincrement, version);

void sp_cdf_lib_info(const s_arg& a) {
  const auto output = [&](int key) {
    if (a.key(key)) a.key(key)->check_var(s_arg::key_pos(key));
    return a.key(key);
  };
  if (c_data* v = output(k_release)) v->set_i4(c_cdf_file::newest_release);
  if (c_data* v = output(k_version)) v->set_i4(c_cdf_file::newest_version);
  if (c_data* v = output(k_increment)) v->set_i4(0);
  if (c_data* v = output(k_subincrement)) v->set_sg(" ");
  if (c_data* v = output(k_copyright)) v->set_sg(c_cdf_file::own_copyright);
}

TQ_KEYWORDS(sp_cdf_set_cdf27_backward_compatible, no, yes);

void sp_cdf_set_cdf27_backward_compatible(const s_arg& a) {
  c_cdf_file::set_version2(chosen_key(a, {k_yes, k_no}) == k_yes);
}

}  // namespace tq
