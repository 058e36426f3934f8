// For C++ code that calls routines of the language by name.
#pragma once
#include <string>

namespace tq {

class c_module;

// The user routine of this name, in upper case, which is compiled if need be. Kind: arch::call_fun or arch::call_pro.
c_module* find_routine(const std::string& name, int kind);

}  // namespace tq
