// Names and first values of a structure's fields, in the order in which they are added. The session describes its
// built-in structures and system variables with it.
#pragma once
#include <deque>
#include <initializer_list>
#include <string>
#include <vector>
#include "core/tq_data.h"

namespace tq {

class c_fields {
public:
  std::vector<std::string> names;
  std::deque<c_data> values;

  static void store(c_data& v, uint8_t value) { v.set_u1(value); }
  static void store(c_data& v, int16_t value) { v.set_i2(value); }
  static void store(c_data& v, int value) { v.set_i4(value); }
  static void store(c_data& v, int64_t value) { v.set_i8(value); }
  static void store(c_data& v, float value) { v.set_f4(value); }
  static void store(c_data& v, double value) { v.set_f8(value); }
  static void store(c_data& v, const char* value) { v.set_sg(value); }

  template <class T>
  c_fields& add(const char* name, T value) {
    store(add(name), value);
    return *this;
  }
  // An empty scalar or, with extents, an array of the type.
  c_fields& empty(const char* name, c_data::e_type type, std::initializer_list<int32_t> extents = {}) {
    c_data& v = add(name);
    if (extents.size()) v.create_array(type, unsigned(extents.size()), extents.begin(), c_data::zero);
    else v.create_scalar(type, 0);
    return *this;
  }
  std::vector<const c_data*> protos() const {
    std::vector<const c_data*> out;
    for (const c_data& v : values) out.push_back(&v);
    return out;
  }

private:
  c_data& add(const char* name) {
    names.push_back(name);
    return values.emplace_back();
  }
};

}  // namespace tq
