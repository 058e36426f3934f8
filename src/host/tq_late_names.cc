// The names under which the system knows the libraries that are loaded late. The build looks them up.
#include "host/tq_late_library.h"

namespace tq {

const char netcdf_file[] = TQ_SONAME_NETCDF;
const char tiff_file[] = TQ_SONAME_TIFF;
const char hdf_file[] = TQ_SONAME_MFHDFALT;
const char hdf_base_file[] = TQ_SONAME_DFALT;
const char sleef_file[] = TQ_SONAME_SLEEF;

}  // namespace tq
