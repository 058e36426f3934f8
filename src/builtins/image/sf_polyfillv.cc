// POLYFILLV: the subscripts of the pixels of an image inside a polygon, or their runs.
#include "builtins/tq_args.h"
#include "graphics/tq_polygon.h"

namespace tq {

namespace {

// Vertices as whole numbers that lie in the image.
const int32_t* vertices(c_data* v, int32_t size, c_auto_mem_base& scratch) {
  // ULONG is as wide as LONG and is read in place; other types go through arg_same. The result may
  // point into `scratch`, which the caller has to keep.
  const auto* places = static_cast<const int32_t*>(
      v->type == c_data::ULONG ? v->data() : arg_same(v->type, v, c_data::LONG, sizeof(int32_t), scratch));
  // Done for each vertex before the polygon is filled, so that the runs need no clipping here.
  for (int32_t i = 0; i < v->nelem(); ++i) c_data::subchk_size(places[i], size);
  return places;
}

const c_data* number(const c_data* v, int position) {
  v->check_scalar(position);
  v->check_num(position);
  return v;
}

// Two integers without padding, in the order in which the result lists them; the memcpy below
// relies on it.
struct s_run { int32_t length, start; };

}  // namespace

void sf_polyfillv(const s_arg& a) {
  for (int i = 0; i < 2; ++i) {
    a.args[i]->check_array(s_arg::pos(i));
    a.args[i]->check_num(s_arg::pos(i));
  }
  const int32_t columns = number(a.args[2], s_arg::pos(2))->cvt_i4();
  const int32_t rows = number(a.args[3], s_arg::pos(3))->cvt_i4();
  const int32_t n = a.args[0]->nelem();
  // The limit on the product also keeps every subscript, row * columns + first, within 32 bits.
  if (columns < 1 || rows < 1 || int64_t(columns) * rows > INT32_MAX || n < 3) throw c_error(err_size_mismatch);
  a.args[1]->check_size(n, s_arg::pos(1));
  const bool as_runs = a.arg(4) && !number(a.arg(4), s_arg::pos(4))->is_zero();
  c_auto_mem<4> scratch[2];
  const int32_t* const x = vertices(a.args[0], columns, scratch[0]);
  const int32_t* const y = vertices(a.args[1], rows, scratch[1]);

  std::vector<s_run> runs;
  int64_t pixels = 0;
  fill_polygon(n, x, y, [&](int32_t row, int32_t first, int32_t last) {
    // `last` belongs to the run: columns 2 to 5 of row 3 in an image 10 wide give length 4 and
    // start 32.
    runs.push_back({last - first + 1, row * columns + first});
    pixels += runs.back().length;
  });
  // A run takes two elements of the result, its length and its start.
  const int64_t wanted = as_runs ? 2 * int64_t(runs.size()) : pixels;
  // A polygon without any pixel is an error, as there would be nothing to put in the result.
  if (wanted == 0) throw c_error(err_size_mismatch);
  if (wanted > INT32_MAX) throw c_error(err_too_many_elements);
  a.result->create_vector(c_data::LONG, int32_t(wanted), c_data::no_zero);
  auto* to = a.result->elems<int32_t>();
  if (as_runs) std::memcpy(to, runs.data(), runs.size() * sizeof(s_run));
  else
    for (const s_run& r : runs)
      for (int32_t i = 0; i < r.length; ++i) *to++ = r.start + i;
}

}  // namespace tq
