// Pools of objects that the interpreter makes and drops at a high rate: array descriptors, strings of scalar
// values, select lists, tokens. An element keeps the storage that it has grown. Interpreter thread only.
#pragma once
#include <cstddef>
#include <memory>
#include <vector>

namespace tq {

template <class T>
class c_pool {
public:
  T* alloc() {
    if (m_free.empty()) grow();
    T* p = m_free.back();
    m_free.pop_back();
    return p;
  }
  // The caller has put the element back into its empty state.
  void free(T* p) { m_free.push_back(p); }

private:
  static constexpr size_t block = 128;
  void grow() {
    m_blocks.push_back(std::make_unique<T[]>(block));
    m_free.reserve(m_blocks.size() * block);
    for (size_t i = block; i-- > 0;) m_free.push_back(&m_blocks.back()[i]);
  }
  std::vector<std::unique_ptr<T[]>> m_blocks;
  std::vector<T*> m_free;
};

}  // namespace tq
