// For C++ code that needs routines of the language by name.
#pragma once
#include <string>

namespace tq {

class c_module;

// The user routine of this name, in upper case, which is compiled if need be. Kind: arch::call_fun or arch::call_pro.
c_module* find_routine(const std::string& name, int kind);

// The file of this name, or one with capitals in it, where routines are searched for. For messages: it takes its time.
std::string file_like(const std::string& name);

}  // namespace tq
