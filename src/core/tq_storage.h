// An array that grows without ever moving its elements. Everything that grows while code runs lies in one:
// the value stack, heap slots, system variables, variables of commands and common blocks. So the address of a
// cell stays good for as long as the cell lives.
#pragma once
#include <sys/mman.h>
#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>
#include "core/tq_error.h"

namespace tq {

template <class T>
class c_fixed_vector {
public:
  // `reserve` elements of address space are taken at the first growth; memory only as pages are touched.
  explicit c_fixed_vector(size_t reserve = size_t(1) << 16) : m_reserve(reserve) {}
  c_fixed_vector(const c_fixed_vector&) = delete;
  c_fixed_vector& operator=(const c_fixed_vector&) = delete;
  ~c_fixed_vector() {
    clear();
    if (m_data) munmap(static_cast<void*>(m_data), reserved_bytes());
  }

  size_t size() const { return m_size; }
  bool empty() const { return m_size == 0; }
  T* data() { return m_data; }
  const T* data() const { return m_data; }
  T& operator[](size_t i) { return m_data[i]; }
  const T& operator[](size_t i) const { return m_data[i]; }
  T* begin() { return m_data; }
  T* end() { return m_data + m_size; }
  const T* begin() const { return m_data; }
  const T* end() const { return m_data + m_size; }
  T& back() { return m_data[m_size - 1]; }

  template <class... A>
  T& emplace_back(A&&... args) {
    if (!m_data) map();
    if (m_size == m_reserve) throw c_error(err_too_many_elements);
    T* p = new (static_cast<void*>(m_data + m_size)) T(std::forward<A>(args)...);
    ++m_size;
    return *p;
  }
  void push_back(const T& value) { emplace_back(value); }
  void pop_back() { m_data[--m_size].~T(); }
  void resize(size_t n) {
    while (m_size < n) emplace_back();
    while (m_size > n) pop_back();
  }
  void clear() { resize(0); }

private:
  // Takes at most half of the address space that is left, and a small part of it must do where the system refuses
  // more, so that others find some too.
  void map() {
    for (;; m_reserve = m_reserve / 64 < 65536 ? 65536 : m_reserve / 64) {
      const size_t size = reserved_bytes();
      void* p = mmap(nullptr, 2 * size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
      if (p != MAP_FAILED) {
        m_data = reinterpret_cast<T*>(keep_half(static_cast<char*>(p), size));
        return;
      }
      if (m_reserve <= 65536) throw std::bad_alloc();
    }
  }

  // The system provides large pages much faster, so that only the first few elements lie on small ones.
  static char* keep_half(char* p, size_t size) {
    constexpr size_t large_page = size_t(2) << 20, first = large_page / 8;
    const bool is_large = size > large_page;
    const size_t before = is_large ? -(reinterpret_cast<uintptr_t>(p) + first) % large_page : 0;
    if (before) munmap(p, before);
    munmap(p + before + size, size - before);
    if (is_large) madvise(p + before + first, size - first, MADV_HUGEPAGE);
    return p + before;
  }

  size_t reserved_bytes() const { return (m_reserve * sizeof(T) + 4095) / 4096 * 4096; }

  T* m_data = nullptr;
  size_t m_size = 0;
  size_t m_reserve;
};

}  // namespace tq
