// Data files are outside input, and a damaged one can crash the library that reads it. So another process opens each
// file first.
#pragma once
#include <string>

namespace tq {

enum class e_file_library : char { hdf4 = 'h', netcdf = 'n' };

// What the examiner answers with.
enum class e_file_state : char {
  sound,    // the library comes through the file, be it with an error; also where that can't be tried
  cut_off,  // so it does, but the file ends before its values do
  unread,   // so it does, but takes the last values for 0
  damaged
};
e_file_state examine_file(e_file_library library, const std::string& file);

}  // namespace tq
