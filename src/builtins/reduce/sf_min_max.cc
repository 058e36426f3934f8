// MIN and MAX: the smallest or largest element, of a whole value or of each line, and on request the other one.
#include "builtins/reduce/tq_minmax.h"
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sf_min, dimension, max, nan, subscript_max);
TQ_KEYWORDS(sf_max, dimension, min, nan, subscript_min);
namespace key = sf_min_key;  // those of MAX have the same places

// 0 for all elements.
static unsigned dimension_key(const s_arg& a) {
  const c_data* wanted = a.key(key::k_dimension);
  if (!wanted) return 0;
  wanted->check_scalar(s_arg::key_pos(key::k_dimension));
  const unsigned dim = wanted->cvt_u4_conv();
  const unsigned ndim = a.args[0]->is_array() ? a.args[0]->desc->ndim : 1;
  if (dim > ndim) throw c_error(err_range, s_arg::key_pos(key::k_dimension));
  return ndim == 1 ? 0 : dim;
}

static void find(const s_arg& a, bool largest) {
  check_target(a, 1);
  a.args[0]->check_def(s_arg::pos(0));
  a.args[0]->check_pod(s_arg::pos(0));
  const unsigned dim = dimension_key(a);
  c_data* place_out = a.arg(1);
  if (!place_out && !dim) place_out = a.session->get_sysvar("C");

  c_data* const other_out = a.key(key::k_max);
  c_data* const other_place_out = a.key(key::k_subscript_max);
  c_data other, place, other_place;
  c_data* const extremes[] = {a.result, other_out ? &other : nullptr};
  c_data* const places[] = {place_out ? &place : nullptr, other_place_out ? &other_place : nullptr};
  minimaxi(a.args[0], extremes[largest], extremes[!largest], places[largest], places[!largest], dim,
           a.key_set(key::k_nan));
  a.put({{place_out, &place}, {other_out, &other}, {other_place_out, &other_place}});
}

void sf_min(const s_arg& a) { find(a, false); }
void sf_max(const s_arg& a) { find(a, true); }

}  // namespace tq
