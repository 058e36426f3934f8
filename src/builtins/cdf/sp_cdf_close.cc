// CDF_CLOSE and CDF_DELETE end the use of a CDF file; the latter deletes it.
#include "builtins/cdf/tq_cdf.h"

namespace tq {

void sp_cdf_close(const s_arg& a) { c_cdf::close(a); }
void sp_cdf_delete(const s_arg& a) { c_cdf::remove(a); }

}  // namespace tq
