// WIDGET_BASE([parent]): holds other widgets. Without a parent it is a window.
#include "builtins/tq_excluded.h"
#include "builtins/widgets/tq_widget_args.h"

namespace tq {

TQ_KEYWORDS(sf_widget_base, align_bottom, align_center, align_left, align_right, align_top, base_align_bottom,
            base_align_center, base_align_left, base_align_right, base_align_top, column, event_func, event_pro, row,
            scr_xsize, scr_ysize, title, uname, uvalue, xoffset, xsize, yoffset, ysize);

// The number of rows or columns; 0 without.
static int read_count(const c_widget_args& args, const char* key) {
  double number;
  if (!args.read_number(key, number)) return 0;
  // The number read above only tells whether the keyword is there; the count is taken from its
  // cell as an integer. Zero is the same as no keyword, and negative counts are refused.
  const int count = args.keys.output(key)->cvt_i4();
  if (count < 0) throw c_error(err_range, args.keys.pos(key));
  return count;
}

void sf_widget_base(const s_arg& a) {
  c_widget_args args(a);
  if (a.count) {
    a.args[0]->check_scalar(s_arg::pos(0));
    a.args[0]->check_num(s_arg::pos(0));
    args.check_parent();
  } else {
    args.place.x = args.place.y = 0;
  }
  const int columns = read_count(args, "column");
  // With COLUMN=3 even ROW=0 is an error, while COLUMN=0 with ROW=2 gives two rows. So at most one
  // of the two counts is above 0, on which their sum below relies.
  if (columns && a.key(k_row)) throw excluded_keys(a, {}, {k_column, k_row});
  const int rows = read_count(args, "row");
  const std::string title = text_key(a, k_title);
  args.read_common();

  // The keywords are read before this, so that an error in them leaves no widget behind.
  c_widget_base& base = args.make<c_widget_base>();
  base.layout = columns ? c_widget_base::columns : rows ? c_widget_base::rows : c_widget_base::free;
  base.count = columns + rows;
  base.title = title;
}

}  // namespace tq
