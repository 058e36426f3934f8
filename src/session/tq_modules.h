// Loadable modules: what their description files say of them, and the variables that they make.
#pragma once
#include <string>
#include <unordered_set>
#include <vector>

namespace tq {

class c_data;

class c_dlm {
public:
  enum e_state { registered = 0, loaded = 1, failed = 2 };  // failed also while its routines are looked up

  std::string name;
  std::string library;  // its shared object
  std::vector<std::string> functions;  // as written in the description
  std::vector<std::string> procedures;
  int state = registered;
};

// The variables that modules hold. A static one lives longer than the session in which its module was loaded.
std::unordered_set<c_data*>& module_variables();

}  // namespace tq
