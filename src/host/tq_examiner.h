// Data files are outside input, and a damaged one can crash the library that reads it. So another process opens each
// file first.
#pragma once
#include <string>

namespace tq {

enum class e_file_library : char { hdf4 = 'h', netcdf = 'n' };

// Whether the library comes through the file, be it with an error. Also true where that can't be tried.
bool survives_opening(e_file_library library, const std::string& file);

}  // namespace tq
