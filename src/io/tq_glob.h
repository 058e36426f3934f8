// Expands file-name patterns as a shell does. Used by the file built-ins.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace tq {

class c_glob {
public:
  enum e_flag {
    mark = 0x8,         // directories end in "/"
    no_check = 0x10,    // a pattern that matches nothing stands for itself
    brace = 0x80,       // {a,b} gives both
    no_magic = 0x200,   // as no_check, for patterns without wildcards
    tilde = 0x800       // "~" and "~user" at the beginning are home directories
  };

  // The wildcards are "*", "?" and "[...]", none of which matches "/"; names that begin with "." are matched only by a
  // pattern that does too. A backslash is an ordinary character. Everything in `directory`, which stands before the
  // pattern and ends in "/" unless it is empty, is taken as it is.
  c_glob(const std::string& pattern, int flags, const std::string& directory = std::string());

  // A path whose "~" or "~user" at the beginning is replaced by that home directory, if there is one.
  static std::string expand_home(const std::string& path);

  std::vector<std::string> results;  // existing paths, in the order of the directory listings

private:
  void expand_braces(const std::string& pattern);
  void expand(const std::string& pattern);
  void walk(const std::string& path, std::string_view pattern);
  void add(std::string path);

  int m_flags;
  const std::string& m_directory;
};

}  // namespace tq
