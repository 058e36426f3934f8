// For C++ code that needs routines of the language by name.
#pragma once
#include <set>
#include <string>

namespace tq {

class c_module;

// The user routine of this name, in upper case, which is compiled if need be. Kind: arch::call_fun or arch::call_pro.
c_module* find_routine(const std::string& name, int kind);

// The file of this name, or one with capitals in it, where routines are searched for. For messages: it takes its time.
std::string file_like(const std::string& name);

// The names behind this word, FUNCTION or PRO, where they begin a line of the file.
std::set<std::string> routines_in(const std::string& path, const std::string& word);

}  // namespace tq
