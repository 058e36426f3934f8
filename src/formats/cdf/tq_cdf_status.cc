// The texts of the CDF layer's statuses.
#include "formats/cdf/tq_cdf_status.h"

namespace tq {

std::string cdf_status_text(int status) {
  switch (status) {
#define TQ_CDF_STATUS(name, number, text) \
  case number: return text;
#include "formats/cdf/tq_cdf_status.def"
#undef TQ_CDF_STATUS
  }
  return "BAD_CDFSTATUS: unknown status " + std::to_string(status);
}

}  // namespace tq
