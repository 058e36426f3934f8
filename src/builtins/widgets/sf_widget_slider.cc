// WIDGET_SLIDER(parent): a whole number from a range.
#include "builtins/widgets/tq_widget_args.h"

namespace tq {

// Makes a slider from defaults that the keywords may replace: value 50 in a range from 0 to 100.
// An absent keyword leaves its default alone, so MINIMUM=20 by itself gives 20 to 100 with the
// value at 50.
TQ_KEYWORDS(sf_widget_slider, event_func, event_pro, maximum, minimum, scr_xsize, scr_ysize, uname, uvalue, value,
            xoffset, xsize, yoffset, ysize);

void sf_widget_slider(const s_arg& a) {
  c_widget_args args(a);
  args.check_parent();
  args.read_common();
  args.read_uvalue();
  double value = 50, minimum = 0, maximum = 100;
  args.read_number("value", value);
  args.read_number("minimum", minimum);
  args.read_number("maximum", maximum);
  c_widget_slider& slider = args.make<c_widget_slider>();
  slider.minimum = minimum;
  slider.maximum = maximum;
  slider.value.set_f8(value);
}

}  // namespace tq
