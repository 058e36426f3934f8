// The connection between a master and a slave, and how everything that they exchange stands on it: messages, values,
// definitions of structures, common blocks and compiled routines. One thread at a time uses a connection.
#pragma once
#include <cstdint>
#include <string>
#include <vector>
#include "core/tq_data.h"

namespace tq {

class c_common;
class c_module;

// Whole ranges of bytes over a connected stream socket. A peer that has gone, or that has done nothing for
// `most_wait` seconds in the middle of a transfer, ends the connection: error 130, now and for all that follows.
class c_socket {
public:
  static constexpr int patience = 30, for_long = 1000000;

  explicit c_socket(int fd);
  ~c_socket();
  c_socket(const c_socket&) = delete;

  void write(const void* data, int64_t n);
  int64_t read(void* data, int64_t min, int64_t max);  // returns the count, at least min
  int fd() const { return m_fd; }
  bool is_broken() const { return m_broken; }
  [[noreturn]] void fail();

  int most_wait = patience;
  bool ends_with_interrupt = false;  // Ctrl-C ends a transfer that has come to a stop, and the connection with it

protected:
  int64_t read_arrived(char* data, int64_t max);  // waits for nothing: returns 0 when nothing is there
  bool has_arrived() const { return m_next < m_arrived.size(); }
  bool m_broken = false;

private:
  int wait(int events);
  void take_in();

  const int m_fd;
  std::vector<char> m_arrived;  // while a write waited: the peer may be waiting for us to read
  size_t m_next = 0;            // the first byte of it that has not been read yet
};

enum e_dtq_op : uint32_t {
  OP_NOP, OP_CLONE, OP_EXECUTE, OP_OUTPUT, OP_PUTVAR, OP_GETVAR, OP_MODULE, OP_COMMON, OP_STRUCT, OP_PUTFILE,
  OP_GETFILE, OP_FILEFIND, OP_CHDIR, OP_STATUS, OP_RECEIPT, OP_EXIT, n_dtq_ops
};

// All numbers are little-endian. A message begins with a mark that is searched for, so that one that is not understood
// can be left unread; the items in it begin with a bare header.
class c_dtq_socket : public c_socket {
public:
  // Whether the whole heap goes with the values. Else they may refer only to heap variables that both sessions have.
  enum e_heap { no_heap = 0, with_heap = 1 };
  struct s_header {
    uint32_t serial;    // of this message, counted by its sender
    uint32_t answered;  // of the request that it answers, or 0
    uint32_t op;
    uint32_t value;
  };

  using c_socket::c_socket;

  void put_u32(uint32_t v) { put(&v, sizeof v); }
  void put_u64(uint64_t v) { put(&v, sizeof v); }
  void put_i64(int64_t v) { put(&v, sizeof v); }
  void put_f8(double v) { put(&v, sizeof v); }
  // Bytes, filled up to a multiple of 8 together with `prefix` bytes that have gone before.
  void put_mem(const void* data, int64_t n, int64_t prefix = 0);
  void put_string(const std::string& text);
  uint32_t put_header(e_dtq_op op, uint32_t value, uint32_t answered);  // returns its serial number
  uint32_t put_sync_header(e_dtq_op op, uint32_t value, uint32_t answered);
  void put_handshake();
  void put_flush();
  void put_cancel();  // after an error: a message that has left in part takes the connection with it

  uint32_t get_u32() { return get<uint32_t>(); }
  uint64_t get_u64() { return get<uint64_t>(); }
  int64_t get_i64() { return get<int64_t>(); }
  double get_f8() { return get<double>(); }
  uint64_t get_count(uint64_t most);  // a u64 that can't be larger
  void get_mem(void* data, int64_t n, int64_t prefix = 0);
  std::string get_string();
  s_header get_header() { return get<s_header>(); }
  // Whether the next message has begun to arrive. Drops what is left of the last one, and waits for nothing.
  bool has_message();
  s_header get_sync_header();
  bool get_handshake();  // false when the peer speaks another language
  // Whether there is more than has_message() leaves.
  bool has_input() const { return m_in_end - m_in_at >= mark_size || has_arrived(); }
  char peer_system() const { return m_peer_system; }

  // ---- values (tq_dtq_values.cc); name and value may be null ----
  // Throws, before anything is sent, when the value can't be.
  uint32_t send_data(const std::string* name, const c_data* value, bool sync, uint32_t answered, e_heap heap);
  // What follows the header. Without a cell the value is dropped.
  void receive_data(const s_header& header, std::string* name, c_data* cell, e_heap heap);
  void send_struct(const c_struct_desc* d, e_heap heap);
  // A definition that is known already stays. In the clone it gets the next index, whatever its name is.
  unsigned receive_struct(const s_header& header, e_heap heap);
  void send_common(const c_common* block, e_heap heap);
  c_common* receive_common(const s_header& header, e_heap heap);

  unsigned shared_structures = 0;  // both sessions know the structures below this index
  uint64_t shared_heap_ids = 1;    // and the heap variables below this id, 0 being null

private:
  static constexpr int64_t buffer_size = 16384, mark_size = 8;

  void put(const void* data, int64_t n);
  void put_out();
  void take(void* data, int64_t n);
  int64_t make_room();
  void read_buff(int64_t n);
  template <class T> T get() {
    T v;
    take(&v, sizeof v);
    return v;
  }
  void check_value(const c_data* value) const;
  void check_definition(unsigned id) const;
  void check_references(const c_data* value) const;
  void send_contents(const c_data* value);
  void receive_contents(c_data* cell, int64_t marker, int64_t elem_size);
  void receive_value(c_data* cell, e_heap heap);
  void move_leaves(c_data* value, bool send);

  char m_in[buffer_size], m_out[buffer_size];
  int64_t m_in_at = 0, m_in_end = 0, m_out_end = 0;
  uint32_t m_serial = 1;
  bool m_has_left = false;  // a part of the message, before its end is written
  char m_peer_system = 'L';
  int m_depth = 0;  // of definitions within definitions
};

}  // namespace tq
