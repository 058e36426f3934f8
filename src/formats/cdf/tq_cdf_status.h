// Statuses of the CDF layer. Errors are thrown as c_error with the status's text; what only informs is returned.
#pragma once
#include <string>
#include "core/tq_error.h"

namespace tq {

enum e_cdf_status : int {
#define TQ_CDF_STATUS(name, number, text) cdf_##name = number,
#include "formats/cdf/tq_cdf_status.def"
#undef TQ_CDF_STATUS
};

std::string cdf_status_text(int status);

[[noreturn]] inline void cdf_fail(e_cdf_status status) { throw c_error(err_message, cdf_status_text(status)); }

inline void cdf_require(bool holds, e_cdf_status otherwise) {
  if (!holds) cdf_fail(otherwise);
}

}  // namespace tq
