// TVLCT: loads colours into the table that all devices share, or reads them back.
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "session/tq_session.h"

namespace tq {

// Copies a run of colour table entries between the device and the caller's arrays. The argument
// count decides the form: one or two arguments mean a single n x 3 array, more mean three vectors,
// and an argument behind the colours gives the first entry. From there control goes to reading
// back, which stores new BYTE arrays in the arguments, or to loading, which converts to bytes
// before the table is set.
TQ_KEYWORDS(sp_tvlct, get);

namespace {

constexpr int table_size = 256;

// The colours from `start` on, in three vectors or in the columns of one array.
void read_back(const s_arg& a, bool in_one, int start) {
  if (start < 0) throw c_error(err_range, s_arg::pos(a.count - 1));
  const int n = table_size - start;
  // A start of 256 passes the test above and ends here with n = 0.
  if (n < 1) throw c_error(err_array_size, 0, n);
  c_data all, part[3];
  const int extents[] = {n, 3};
  all.create_array(c_data::BYTE, 2, extents, c_data::no_zero);
  uint8_t* const red = all.elems<uint8_t>();
  // The three colours lie one behind the other, n bytes each, which are the columns of the n x 3
  // array.
  c_device::get_lut(start, n, red, red + n, red + 2 * n);
  if (in_one) return s_arg::put(a.args[0], std::move(all));
  for (int k = 0; k < 3; ++k) {
    part[k].create_vector(c_data::BYTE, n, c_data::no_zero);
    std::memcpy(part[k].data(), red + k * n, n);
  }
  s_arg::put({{a.args[0], &part[0]}, {a.args[1], &part[1]}, {a.args[2], &part[2]}});
}

void load(const s_arg& a, bool in_one, int start) {
  if (start < 0 || start >= table_size) throw c_error(err_range, s_arg::pos(a.count - 1));
  int n = table_size - start;
  for (int i = 0; i < (in_one ? 1 : 3); ++i) a.args[i]->check_num(s_arg::pos(i));
  if (in_one) {
    a.args[0]->check_ndim(2, s_arg::pos(0));
    if (a.args[0]->desc->extent(1) != 3)
      throw c_error(err_invalid_dimension, s_arg::pos(0), a.args[0]->desc->extent(1));
    if (a.args[0]->desc->extent(0) > n) throw c_error(err_range, s_arg::pos(0));
    n = a.args[0]->desc->extent(0);
  } else {
    // Vectors are cut to the shortest one and to the room left: with start 250, lengths 300, 300
    // and 10 load 6 colours. A single array that is too long is an error instead.
    for (int i = 0; i < 3; ++i) n = std::min(n, a.args[i]->nelem());
  }
  uint8_t colors[3][table_size];
  for (int i = 0; i < 3; ++i) {
    const c_data& v = *a.args[in_one ? 0 : i];
    // The offset is in bytes, so column i begins i * n elements times the element size in.
    const auto* from = static_cast<const uint8_t*>(v.data()) + (in_one ? i * n * v.get_elem_gen() : 0);
    c_data::cvt(n, v.type, 0, from, c_data::BYTE, 0, colors[i]);
  }
  a.session->graphics->device->set_lut(start, n, colors[0], colors[1], colors[2]);
}

}  // namespace

void sp_tvlct(const s_arg& a) {
  const bool in_one = a.count < 3;
  int start = 0;
  if (const c_data* v = a.arg(in_one ? 1 : 3)) {
    v->check_scalar(s_arg::pos(a.count - 1));
    v->check_num(s_arg::pos(a.count - 1));
    start = v->cvt_i4();
  }
  if (a.key_set(k_get)) read_back(a, in_one, start);
  else load(a, in_one, start);
}

}  // namespace tq
