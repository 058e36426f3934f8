// FILE_SEARCH and FINDFILE: the files that match patterns, sorted.
#include "builtins/io/tq_files.h"

namespace tq {

// Both functions take their paths from a search by patterns and end in store_found, which returns
// the list and puts its length into COUNT, 0 included; FINDFILE asks for nothing but existence.
TQ_KEYWORDS(sf_file_search, count, test_directory, test_read, test_regular, test_write);
TQ_KEYWORDS(sf_findfile, count);

static void store_found(const s_arg& a, int count_key, const std::vector<std::string>& found) {
  set_texts(a.result, found);
  c_data count;
  count.set_i4(int32_t(found.size()));
  s_arg::put(a.key(count_key), std::move(count));
}

void sf_file_search(const s_arg& a) {
  const std::vector<std::string> names = texts_arg(a, 0);
  const s_file_tests tests = {a.key_set(k_test_directory), a.key_set(k_test_read), a.key_set(k_test_regular),
                              a.key_set(k_test_write)};
  // With one argument the names are the patterns; with two they are the tops of trees, and the
  // second argument is the pattern.
  if (a.count < 2) return store_found(a, sf_file_search_key::k_count, search_files(names, tests));
  store_found(a, sf_file_search_key::k_count, search_trees(names, text_arg(a, 1), tests));
}

void sf_findfile(const s_arg& a) { store_found(a, sf_findfile_key::k_count, search_files(texts_arg(a, 0), {})); }

}  // namespace tq
