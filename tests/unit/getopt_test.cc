// Words of the command line as the option parser sorts them.
#include <gtest/gtest.h>

#include "core/tq_error.h"
#include "session/tq_getopt.h"

using tq::c_getopt;

// In the list a name with ':' takes a number, one with '=' a text, and a bare one is a switch that
// reads as 0 or 1.
static c_getopt parse(const std::vector<std::string>& words) {
  return c_getopt("hv", "ncpu:,gui,fg,host=,logfile=,", words);
}

TEST(getopt, values) {
  const c_getopt o = parse({"--ncpu=4", "a b.pro", "--host", "--fg", "--gui=", "-v", "--logfile=x", "-", "c.pro"});
  EXPECT_EQ(o.get_int_opt("ncpu"), 4);
  // Since --host swallows "--fg", the switch fg stays 0 below.
  EXPECT_EQ(o.get_string_opt("host"), "--fg");  // a text option takes the next word, whatever it is
  EXPECT_EQ(o.get_int_opt("fg"), 0);
  EXPECT_EQ(o.get_int_opt("gui"), 1);
  EXPECT_EQ(o.get_int_opt("v"), 1);
  EXPECT_EQ(o.get_int_opt("h"), 0);
  EXPECT_EQ(o.get_string_opt("logfile"), "x");
  // The lone "-" is dropped: it is neither a file nor undefined.
  EXPECT_EQ(o.files, (std::vector<std::string>{"a b.pro", "c.pro"}));
  EXPECT_EQ(o.undefined, "");
  EXPECT_THROW(o.get_int_opt("host"), tq::c_error);
}

TEST(getopt, numbers) {
  EXPECT_EQ(parse({"--ncpu"}).get_int_opt("ncpu"), 1);
  // The word after --ncpu is read as far as it is a number: "--gui" gives 0 and "3x" gives 3,
  // which replaces the earlier 2.
  EXPECT_EQ(parse({"--ncpu", "--gui"}).get_int_opt("ncpu"), 0);
  EXPECT_EQ(parse({"--ncpu=2", "--ncpu", "3x"}).get_int_opt("ncpu"), 3);
  EXPECT_EQ(parse({"--gui=0"}).get_int_opt("gui"), 0);
}

TEST(getopt, undefined_words_end_the_parsing) {
  // "-vx" is reported whole although v is defined, and "--gu" is not taken as short for --gui.
  for (const char* word : {"-vx", "--", "--nothing=1", "--logfile=a=b", "--gu"}) {
    const c_getopt o = parse({word, "a.pro"});
    EXPECT_EQ(o.undefined, word);
    EXPECT_TRUE(o.files.empty());
  }
}

TEST(getopt, arguments_of_the_program) {
  // -arg passes on just the next word, -args all that follow, so neither -v nor -h counts as an
  // option here.
  const c_getopt o = parse({"-arg", "-v", "a.pro", "-args", "b", "--c", "-h"});
  EXPECT_EQ(o.arguments, (std::vector<std::string>{"-v", "b", "--c", "-h"}));
  EXPECT_EQ(o.files, (std::vector<std::string>{"a.pro"}));
  EXPECT_EQ(o.get_int_opt("v"), 0);
  EXPECT_TRUE(parse({"-arg"}).arguments.empty());
}
