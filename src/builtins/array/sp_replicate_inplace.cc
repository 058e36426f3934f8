// REPLICATE_INPLACE: stores one value into all elements of an array, or into whole lines of it.
#include "builtins/tq_args.h"
#include "subscript/tq_subscript.h"

namespace tq {

namespace {

// A dimension number, from 0.
unsigned dimension_arg(const s_arg& a, int i, unsigned ndim) {
  a.args[i]->check_scalar(s_arg::pos(i));
  const unsigned k = a.args[i]->cvt_u4_conv() - 1;
  if (k >= ndim) throw c_error(err_range, s_arg::pos(i));
  return k;
}

std::vector<int32_t> places_arg(const s_arg& a, int i) {
  a.args[i]->check_array(s_arg::pos(i));
  return numbers_of<int32_t>(a.args[i]);
}

void check_place(int32_t place, int32_t extent, int position) {
  if (uint32_t(place) >= uint32_t(extent)) throw c_error(err_range, position);
}

// The line along one dimension through a place, or with a second dimension and a range all those that start there.
void fill_lines(const s_arg& a, c_data* x, const void* element) {
  const c_array_desc& d = *x->desc;
  const int64_t size = c_data::ms_types[x->type].size;
  const auto axis = [&](unsigned k) { return s_axis{d.extent(k), d.extent(k) - 1, d.fac(k) * size}; };

  const unsigned along = dimension_arg(a, 2, d.ndim);
  a.args[3]->check_def(s_arg::pos(3));
  a.args[3]->check_array(s_arg::pos(3));
  a.args[3]->check_size(int(d.ndim), s_arg::pos(3));
  std::vector<int32_t> start = places_arg(a, 3);
  start[along] = 0;

  s_axis across;
  std::vector<int32_t> range;
  if (a.count > 4) {
    const unsigned k = dimension_arg(a, 4, d.ndim);
    if (k == along) throw c_error(err_range, s_arg::pos(4));
    range = places_arg(a, 5);
    for (int32_t place : range) check_place(place, d.extent(k), s_arg::pos(5));
    start[k] = 0;
    across = axis(k);
    across.count = int32_t(range.size());
    across.list = range.data();
  }
  for (unsigned k = 0; k < d.ndim; ++k) check_place(start[k], d.extent(k), s_arg::pos(3));
  c_view(x->type, 0, x->addr(d.ndim, start.data()), axis(along), across).fill(element);
}

}  // namespace

void sp_replicate_inplace(const s_arg& a) {
  check_target(a, 0);
  c_data *x = a.args[0], *value = a.args[1];
  x->check_def(s_arg::pos(0));
  x->check_numstr(s_arg::pos(0));
  value->check_def(s_arg::pos(1));
  value->check_size_one(s_arg::pos(1));
  if (a.count == 3 || a.count == 5) throw c_error(err_too_few_args);
  if (x->segment == c_data::seg_const) return;
  x->check_misc(x->type, x->shape());

  c_data element;
  element.create_scalar(x->type, 0);
  c_data::cvt(value->type, int(value->kind), value->data(), x->type, 0, element.data());
  if (x->is_scalar()) x->clone(&element);
  else if (a.count == 2) c_view(x).fill(element.data());
  else fill_lines(a, x, element.data());
}

}  // namespace tq
