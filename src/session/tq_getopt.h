// The words of the command line and of TQ_OPTION, sorted into options, batch files and arguments of the program.
// Built once at start-up; every part of the system asks it for its options by name.
#pragma once
#include <map>
#include <string>
#include <vector>

namespace tq {

class c_getopt {
public:
  // shorts: a letter for each short option. longs: names separated by commas; a name that ends in "=" takes a text,
  // one that ends in ":" an integer, any other is a flag.
  c_getopt(const std::string& shorts, const std::string& longs, const std::vector<std::string>& words);

  int get_int_opt(const std::string& name) const;  // integers, flags and short options
  const std::string& get_string_opt(const std::string& name) const;
  static int s2i(const std::string& text);  // the decimal number at its start, else 0

  std::vector<std::string> files;      // words that are no options
  std::vector<std::string> arguments;  // behind -arg and -args
  std::string undefined;               // the first word that names no option; parsing ends there

private:
  void declare(std::string name);
  void parse(const std::vector<std::string>& words);
  bool parse_long(const std::vector<std::string>& words, size_t& i);
  bool parse_short(const std::string& word);

  std::map<char, int> m_shorts;
  std::map<std::string, int> m_ints;
  std::map<std::string, std::string> m_strings;
  std::vector<std::string> m_with_value;
};

}  // namespace tq
