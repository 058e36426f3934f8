// Memory of values and scratch areas.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>

namespace tq {

// The allocator of all element storage. Blocks are aligned to 32 bytes, carry guard words that are tested when
// they are released (error 31), and are counted for MEMORY. Not cleared. Interpreter thread only, but for alloc32 and
// what it gives, which workers may use.
// Where memory is exhausted the request fails with an error and the session lives on.
class c_util {
public:
  static void* alloc(size_t size, size_t& capacity);  // capacity: the usable bytes, at least size
  static void* alloc(size_t size);
  static void free(void* p);  // p is not null
  static void* alloc32(size_t size);  // always a block of its own
  static void free32(void* p);
  // Bytes in use, their highest number since the last call, and the blocks taken and released.
  static void get_info(int64_t& curr, int64_t& high, int64_t& allocs, int64_t& frees);
  [[noreturn]] static void no_memory();  // the error for exhausted memory
  static void give_back();  // what is kept for the next arrays, to the system

  static bool is_validname(const std::string& name);  // an identifier and no reserved word
  static void str_lower(std::string& s);
  static void str_upper(std::string& s);
};

// A scratch area that starts in an inline buffer and moves to the heap when more is asked for. Growing does not
// keep the contents.
class c_auto_mem_base {
public:
  c_auto_mem_base(const c_auto_mem_base&) = delete;
  c_auto_mem_base& operator=(const c_auto_mem_base&) = delete;
  void* alloc(size_t n);
  void* alloc(size_t n, size_t elem_size);  // error 142 beyond 2^31-1 bytes
  void reserve(size_t n) { alloc(n); }
  void free();

  void* data;
  size_t size = 0;
  size_t capacity;

protected:
  c_auto_mem_base(void* inline_buffer, size_t n) : data(inline_buffer), capacity(n) {}
  ~c_auto_mem_base() noexcept(false) { free(); }  // reports damage like any release

private:
  void* m_block = nullptr;
};

template <int N>  // kilobytes
class c_auto_mem : public c_auto_mem_base {
public:
  c_auto_mem() : c_auto_mem_base(m_buffer, sizeof m_buffer) {}

private:
  alignas(32) unsigned char m_buffer[N * 1024 - 32];
};

}  // namespace tq
