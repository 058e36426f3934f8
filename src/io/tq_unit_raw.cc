// Unformatted transfer: bytes, and values as their elements' bytes one after the other, without gaps or lengths.
#include <algorithm>

#include "io/tq_unit.h"

namespace tq {

void c_file_unit::writeu(const void* data, int64_t n) {
  byte_count = 0;
  check_write();
  if (n > 0 && m->is_outdated()) drop_line();
  byte_count = m->io->write(data, n);
  if (byte_count < n) throw failure(err_write_error);
  settle();
}

int64_t c_file_unit::read_some(void* data, int64_t n) {
  byte_count = 0;
  check_read();
  if (n <= 0) return 0;
  drop_line();
  byte_count = m->io->read(data, n);
  check_transfer();
  return byte_count;
}

int64_t c_file_unit::read(void* data, int64_t n) {
  if (read_some(data, n) < n) fail_at_end();
  return byte_count;
}

// Reverses the bytes of numbers; those of complex ones part by part.
static void reverse_bytes(c_data::e_type type, void* data, int64_t n) {
  size_t size = c_data::ms_types[type].size;
  if (type == c_data::COMPLEX || type == c_data::DCOMPLEX) size /= 2, n *= 2;
  if (size < 2) return;
  char* p = static_cast<char*>(data);
  for (; n > 0; --n, p += size) std::reverse(p, p + size);
}

// Refuses a value of this form that holds heap variables, whose numbers mean nothing in a file.
static void check_plain(const c_data& form, const c_data* value) {
  if (form.type == c_data::POINTER) throw c_error(err_pointer_not_allowed, value);
  if (form.type == c_data::OBJREF) throw c_error(err_object_not_allowed, value);
  if (form.type != c_data::STRUCT) return;
  for (const c_struct_field& field : c_data::ms_strucs->values[form.kind]->fields) check_plain(field.proto, value);
}

// Calls f for every run of elements of one type.
template <class F>
static void for_runs(c_data* value, F&& f) {
  c_data_s11n walk(value);
  c_data_s11n::s_elem e;
  e.mode = c_data_s11n::keep_complex;
  while (walk.next(e)) {
    f(e);
    if (e.flags & c_data_s11n::last) break;
  }
}

// How many numbers a structure consists of when nothing else lies in it, not even a gap; otherwise 0.
static int64_t packed_numbers(const c_struct_desc& layout) {
  if (layout.data_size() != layout.size) return 0;
  int64_t count = 0;
  for (const c_struct_field& field : layout.fields) {
    const c_data& form = field.proto;
    const bool is_struct = form.type == c_data::STRUCT;
    const int64_t numbers = is_struct ? packed_numbers(*c_data::ms_strucs->values[form.kind])
                                      : int64_t(c_data::ms_types[form.type].is_numeric);
    if (!numbers) return 0;
    count += numbers * form.nelem();
  }
  return count;
}

// Structures that are packed numbers are moved by f as one block, unless bytes are swapped. False if they are not.
template <class F>
static bool move_packed(c_file_unit& unit, c_data* value, F&& f) {
  if (unit.swap || value->type != c_data::STRUCT) return false;
  const c_struct_desc& layout = *c_data::ms_strucs->values[value->kind];
  const int64_t numbers = packed_numbers(layout);
  if (!numbers) return false;
  try {
    f(value->elems<char>(), int64_t(layout.size) * value->nelem());
  } catch (const c_error&) {
    int64_t left = unit.byte_count;
    for_runs(value, [&](const c_data_s11n::s_elem& e) {
      const int size = c_data::ms_types[e.type].size;
      unit.transfer_count += std::clamp<int64_t>(left / size, 0, e.count);
      left -= int64_t(size) * e.count;
    });
    throw;
  }
  unit.transfer_count += numbers * value->nelem();
  return true;
}

// Moves a run of numbers and counts the elements that were moved whole, also when the transfer fails.
template <class F>
void c_file_unit::move_run(int size, int count, F&& f) {
  try {
    f(int64_t(size) * count);
  } catch (const c_error&) {
    transfer_count += byte_count / size;
    throw;
  }
  transfer_count += count;
}

void c_file_unit::write(int n, c_data** values) {
  check_write();
  for (int i = 0; i < n; ++i) check_plain(*values[i], values[i]);
  std::string swapped;
  for (int i = 0; i < n; ++i) {
    if (move_packed(*this, values[i], [&](const char* data, int64_t bytes) { writeu(data, bytes); })) continue;
    for_runs(values[i], [&](c_data_s11n::s_elem& e) {
      if (e.type == c_data::STRING) {
        const auto* s = static_cast<const std::string*>(e.data);
        for (int k = 0; k < e.count; ++k, ++transfer_count) writeu(s[k].data(), s[k].size());
        return;
      }
      const int size = c_data::ms_types[e.type].size;
      const auto* data = static_cast<const char*>(e.data);
      if (!swap || size < 2) return move_run(size, e.count, [&](int64_t bytes) { writeu(data, bytes); });
      // Large arrays are reversed piece by piece.
      for (int left = e.count, n; left > 0; left -= n, data += size * n) {
        n = std::min(left, 4096);
        swapped.assign(data, size * n);
        reverse_bytes(e.type, swapped.data(), n);
        move_run(size, n, [&](int64_t bytes) { writeu(swapped.data(), bytes); });
      }
    });
  }
}

// Strings are read into the length that they have.
void c_file_unit::read(int n, c_data** values) {
  check_read();
  for (int i = 0; i < n; ++i) check_plain(*values[i], values[i]);
  for (int i = 0; i < n; ++i) {
    if (move_packed(*this, values[i], [&](char* data, int64_t bytes) { read(data, bytes); })) continue;
    for_runs(values[i], [&](c_data_s11n::s_elem& e) {
      if (e.type == c_data::STRING) {
        auto* s = static_cast<std::string*>(e.data);
        for (int k = 0; k < e.count; ++k, ++transfer_count) read(s[k].data(), int64_t(s[k].size()));
        return;
      }
      const int64_t before = transfer_count;
      const auto restore = [&] {
        if (swap) reverse_bytes(e.type, e.data, transfer_count - before);
      };
      try {
        move_run(c_data::ms_types[e.type].size, e.count, [&](int64_t bytes) { read(e.data, bytes); });
      } catch (const c_error&) {
        restore();
        throw;
      }
      restore();
    });
  }
}

}  // namespace tq
