// Tables from names to small dense numbers, used for variables, labels, routines, structures and the rest.
// Interpreter thread only.
#pragma once
#include <map>
#include <string>
#include <utility>
#include <vector>
#include "core/tq_error.h"

namespace tq {

// Gives each new name the next number, or one that the caller chose. Names are whole byte strings.
template <class K>
class c_symbol_table {
public:
  std::map<std::string, K> names;
  K next_id = 0;
  K first_id = 0;  // where clear() starts again

  K id(const std::string& name) {
    auto [at, is_new] = names.try_emplace(name, next_id);
    if (is_new) ++next_id;
    return at->second;
  }
  K id(const std::string& name, K value) { return names.try_emplace(name, value).first->second; }

  bool has(const std::string& name) const { return names.count(name) != 0; }
  bool has(const std::string& name, K* id) const {
    auto at = names.find(name);
    if (at == names.end()) return false;
    *id = at->second;
    return true;
  }
  bool has(K id) const {
    for (auto& entry : names)
      if (entry.second == id) return true;
    return false;
  }
  // The first name in byte order that carries the id, or the empty string. A walk over all names.
  const std::string& name(K id) const {
    static const std::string none;
    for (auto& entry : names)
      if (entry.second == id) return entry.first;
    return none;
  }
  void clear() {
    names.clear();
    next_id = first_id;
  }
};

// A symbol table with a value for each name, reachable by name and by number.
template <class K, class V, class C = std::vector<V>>
class c_assoc_array : public c_symbol_table<K> {
public:
  C values;

  K add(const std::string& name, V value) {
    K i = this->id(name);
    if (i < values.size()) values[i] = std::move(value);
    else if (i == values.size()) values.push_back(std::move(value));
    else throw c_error(err_never_happens);
    return i;
  }
  V& operator[](const std::string& name) { return values[index(name)]; }
  const V& operator[](const std::string& name) const { return values[index(name)]; }
  void clear() {
    values.clear();
    c_symbol_table<K>::clear();
  }

private:
  K index(const std::string& name) const {
    K i;
    if (!this->has(name, &i)) throw c_error(err_assoc_lookup, name);
    return i;
  }
};

}  // namespace tq
