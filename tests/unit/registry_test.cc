// A routine or keyword list that no row of the registry leads to would build, and be unknown to every program.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <string>

#include "session/tq_session.h"

// Runs nm over the shared library that holds the registry, keeps the symbols in namespace tq whose
// names begin with sf_ or sp_, and looks up each address among the entries and keyword lists of
// sc_data.
TEST(Registry, HasARowForEveryRoutineAndKeywordList) {
  Dl_info library;
  ASSERT_TRUE(dladdr(reinterpret_cast<const void*>(tq::sc_data[0].entry), &library));
  FILE* const symbols = popen((std::string("nm -D -j --defined-only ") + library.dli_fname).c_str(), "r");
  int n = 0;
  for (char line[1000]; fgets(line, sizeof line, symbols);) {
    const std::string symbol(line, strcspn(line, "\n"));
    const size_t name = symbol.find_first_not_of("0123456789", strlen("_ZN2tq"));
    // The prefix test comes first because name may be npos, for which compare would throw.
    if (symbol.compare(0, 6, "_ZN2tq") || (symbol.compare(name, 3, "sf_") && symbol.compare(name, 3, "sp_"))) continue;
    const void* const address = dlsym(RTLD_DEFAULT, symbol.c_str());
    const bool has_row = std::any_of(tq::sc_data, tq::sc_data + tq::sc_data_count, [&](const tq::s_builtin& row) {
      return row.keys == address || reinterpret_cast<const void*>(row.entry) == address;
    });
    EXPECT_TRUE(has_row) << symbol;
    ++n;
  }
  EXPECT_EQ(pclose(symbols), 0);
  // Without a minimum, an empty listing would pass with nothing checked.
  EXPECT_GE(n, tq::sc_data_count);
}
