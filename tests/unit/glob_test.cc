// Expansion of file-name patterns with the flags that no program of the language can set.
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include "io/tq_glob.h"

using tq::c_glob;
namespace fs = std::filesystem;

TEST(glob, braces_and_marks) {
  // The working directory belongs to the whole test process, so it is kept here and restored
  // before the folder is removed.
  const fs::path here = fs::current_path(), folder = fs::temp_directory_path() / "tq_glob_test";
  fs::create_directories(folder / "sub");
  fs::current_path(folder);
  for (const char* name : {"a1", "a2", "b1", "{}", "ab", "a,"}) std::ofstream(name).put('x');

  const auto found = [](const char* pattern, int flags) {
    std::string joined;
    for (const std::string& path : c_glob(pattern, flags).results) joined += path + " ";
    return joined;
  };
  // Results come in the order of the alternatives, not sorted: b1 before a1.
  EXPECT_EQ(found("{b,a}1", c_glob::brace), "b1 a1 ");
  // The comma inside [2,] does not split the braces: the alternatives are a[2,], which matches
  // "a2" and "a,", and ab.
  EXPECT_EQ(found("a{[2,],b}", c_glob::brace | c_glob::no_check), "a2 a, ab ");
  EXPECT_EQ(found("{a{b,2},none,b1}", c_glob::brace), "ab a2 b1 ");
  EXPECT_EQ(found("{}", c_glob::brace), "{} ");
  EXPECT_EQ(found("ab{1,2", c_glob::brace), "ab ");
  EXPECT_EQ(found("{b,a}1", 0), "");
  EXPECT_EQ(found("s*", c_glob::mark), "sub/ ");
  // With no_magic a pattern without matches is returned itself, provided that it has no wildcard.
  EXPECT_EQ(found("x*", c_glob::no_magic), "");
  EXPECT_EQ(found("x", c_glob::no_magic), "x ");

  fs::current_path(here);
  fs::remove_all(folder);
}
