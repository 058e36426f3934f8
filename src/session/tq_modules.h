// A loadable module: what its description file says of it.
#pragma once
#include <string>
#include <vector>

namespace tq {

class c_dlm {
public:
  enum e_state { registered = 0, loaded = 1, failed = 2 };  // failed also while it is being loaded

  std::string name;
  std::string library;  // its shared object
  std::vector<std::string> functions;  // as written in the description
  std::vector<std::string> procedures;
  int state = registered;
};

}  // namespace tq
