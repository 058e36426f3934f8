// What the functions that make widgets share.
#include "builtins/widgets/tq_widget_args.h"

#include "session/tq_session.h"

namespace tq {

// Collects the keywords of a new widget in a c_widget_args, from which make later builds it. A
// reader whose keyword is absent leaves its target as it was, so the caller's default stands; a
// given one is checked before it is stored.
bool c_widget_args::read_text(const std::string& key, std::string& text) const {
  const c_data* const v = keys.output(key);
  if (!v) return false;
  v->check_scalar(keys.pos(key));
  v->check_sg(keys.pos(key));
  text = *v->value.sg;
  return true;
}

bool c_widget_args::read_number(const std::string& key, double& number) const {
  const c_data* const v = keys.output(key);
  if (!v) return false;
  v->check_scalar(keys.pos(key));
  v->check_num(keys.pos(key));
  c_data::cvt(v->type, int(v->kind), v->data(), c_data::DOUBLE, 0, &number);
  return true;
}

// The range is tested after conversion to a whole number: with a least of 1, a size of 0 is
// refused and 1 is taken.
void c_widget_args::read_size(const std::string& key, int& size, int least) const {
  double number;
  if (!read_number(key, number)) return;
  const int given = keys.output(key)->cvt_i4();
  if (given < least || given > c_widget::largest) throw c_error(err_range, keys.pos(key));
  size = given;
}

void c_widget_args::read_common() {
  if (read_text("event_func", event_func)) event_func = upper(event_func);
  if (read_text("event_pro", event_pro)) event_pro = upper(event_pro);
  read_size("xsize", place.width, 1);
  read_size("ysize", place.height, 1);
  // Read after XSIZE into the same field, so it wins: XSIZE=100, SCR_XSIZE=80 gives a width of 80.
  read_size("scr_xsize", place.width, 1);
  read_size("scr_ysize", place.height, 1);
  read_size("xoffset", place.x, 0);
  read_size("yoffset", place.y, 0);
}

// Called for its error only. That the widget is also a base is tested by parent, when make runs.
void c_widget_args::check_parent() const { widgets().get(a.arg(0), s_arg::pos(0)); }

// Null stands for a widget with no base around it, which is what a call without arguments makes.
c_widget_base* c_widget_args::parent() const {
  if (!a.count) return nullptr;
  c_widget_base* const base = widgets().get(a.arg(0), s_arg::pos(0)).as_base();
  if (!base) throw c_error(err_internal, "(a base is required)");
  return base;
}

}  // namespace tq
