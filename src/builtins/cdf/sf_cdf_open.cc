// CDF_OPEN: opens an existing CDF file.
#include "builtins/cdf/tq_cdf.h"

namespace tq {

void sf_cdf_open(const s_arg& a) { a.result->set_u8(c_cdf::add_id(a, c_cdf_file::open(c_cdf::file_arg(a)))); }

}  // namespace tq
