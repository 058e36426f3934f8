// FILE_LINES: the number of lines of text files.
#include <algorithm>

#include "builtins/io/tq_files.h"
#include "io/tq_io.h"
#include "io/tq_stream.h"

namespace tq {

// Resolves every pattern to files first, then shapes the result and counts the lines of one file
// after another. The list of files runs parallel to the counts and goes to the keyword FILES at
// the end.
TQ_KEYWORDS(sf_file_lines, compress, files, noexpand_path);

static int64_t count_lines(const std::string& name, c_file_unit::e_mode mode) {
  c_file_unit unit;
  unit.open(name, mode);
  int64_t n = 0;
  for (std::string line; unit.read_line(line, 0);) ++n;
  unit.close();
  return n;
}

// ON_IOERROR leaves errors of this kind alone: its label may lead back to the call.
static c_error missing(const std::string& name) { return c_error(err_message, "can not open file: " + name); }

void sf_file_lines(const s_arg& a) {
  const bool as_is = a.key_set(k_noexpand_path);
  const c_data* names = a.args[0];
  const std::vector<std::string> patterns = texts_arg(a, 0);
  std::vector<std::string> files;
  for (const std::string& pattern : patterns) {
    std::vector<std::string> found = find_files({pattern}, as_is);
    if (found.empty()) {  // a slave's master may still have the file
      found = c_glob(pattern, c_glob::no_magic).results;
      // A name that is found but can't be opened ends the call before anything is counted. A
      // pattern without any result is passed over, and only fails below when no pattern gave a
      // file.
      if (!found.empty() && !c_stream::open_file(pattern, c_stream::for_reading, false)) throw missing(pattern);
    }
    std::ranges::move(found, std::back_inserter(files));
  }
  if (files.empty()) throw missing(patterns[0]);

  const int32_t n = int32_t(files.size());
  c_data counted;
  if (names->is_scalar() && n == 1) {
    // The loop below writes through elems, so a scalar too needs its type set beforehand.
    a.result->set_i8(0);
    counted.set_sg("");
  } else if (as_is) {
    // The counts take the shape of the names here, which relies on one file for each name.
    a.result->create_array(c_data::LONG64, names->desc, c_data::zero);
    counted.create_array(c_data::STRING, names->desc, c_data::zero);
  } else {
    a.result->create_vector(c_data::LONG64, n, c_data::zero);
    counted.create_vector(c_data::STRING, n, c_data::zero);
  }
  for (int32_t i = 0; i < n; ++i) {
    a.result->elems<int64_t>()[i] =
        count_lines(files[i], a.key_set(k_compress) ? c_file_unit::gzip_read : c_file_unit::file_read);
    counted.elems<std::string>()[i] = files[i];
  }
  s_arg::put(a.key(k_files), std::move(counted));
}

}  // namespace tq
