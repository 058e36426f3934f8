// The frame of the routines that draw. Each makes a c_drawing_call, reads its arguments into the plot state, and draws:
//
//   TQ_KEYWORDS(sp_xyouts, alignment, charsize, ...);
//   void sp_xyouts(const s_arg& a) {
//     c_drawing_call call(a);
//     call.read_pen();                 // the keywords that all of them have
//     call.keys.read("orientation", call.plot.m_orientation);
//     ...
//     call.set_pen();
//     call.draw(&c_plot_data::xyouts);
//   }
//
// PLOT, CONTOUR, SURFACE and SHADE_SURF, which begin a plot, make a c_plot_call instead, which reads the keywords and
// system variables of axes and page as well.
#pragma once
#include <cstdint>
#include <string>
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"

namespace tq {

// The keywords of the axis x, y or z, for TQ_KEYWORDS. What else begins with its letter stands between MINOR and RANGE:
// TQ_AXIS_KEYWORDS(y, ynozero).
#define TQ_AXIS_KEYWORDS(axis, ...) \
  axis##charsize, axis##charthick, axis##font, axis##gridstyle, axis##log, axis##margin, axis##minor, \
  __VA_OPT__(__VA_ARGS__,) axis##range, axis##style, axis##tick_get, axis##tickformat, axis##ticklen, axis##tickname, \
  axis##ticks, axis##tickv, axis##title, axis##type

// Keywords by name, as the routine's own list has them, so that one reader serves routines whose lists differ. What the
// list lacks, what isn't given and what has no value counts as absent: read() then returns false and changes nothing.
// Errors name the keyword.
class c_named_keys {
public:
  explicit c_named_keys(const s_arg& a) : m_arg(a) {}
  int place(const std::string& name) const;  // in the list, or -1
  int pos(const std::string& name) const { return s_arg::key_pos(place(name)); }  // as errors name it
  c_data* output(const std::string& name) const;     // the caller's variable, or null
  const c_data* get(const std::string& name) const;  // null when absent
  bool flag(const std::string& name, bool otherwise = false) const;

  bool read(const std::string& name, int& v) const;  // a scalar
  bool read(const std::string& name, int& v, int low, int high) const;
  bool read(const std::string& name, double& v) const;  // a scalar, number or text
  bool read_one(const std::string& name, double& v) const;  // the same, or an array of one element
  bool read_first(const std::string& name, double& v) const;  // the first element of anything
  bool read_first(const std::string& name, std::string& v) const;
  bool read_pair(const std::string& name, double* v) const;  // an array of exactly two
  bool read_list(const std::string& name, double* v, int n) const;  // up to n, then zeros
  bool read_list(const std::string& name, std::string* v, int n) const;

private:
  const s_arg& m_arg;
};

// A colour that a program gives. Hexadecimal numbers up to 16 bits are INT: green, '00ff00'x, comes as a negative one.
inline int color_bits(int v) { return v >= 0 ? v : v & (v >= INT16_MIN ? 0xffff : 0xffffff); }

class c_drawing_call {
public:
  const s_arg& a;
  const c_named_keys keys;
  c_device& device;
  c_plot_data& plot;    // of the device or its current window

  explicit c_drawing_call(const s_arg& a);

  // COLOR, LINESTYLE, THICK, T3D, NOCLIP and the choice of DATA, DEVICE or NORMAL, with their system variables.
  void read_pen();
  // For texts and axes: LINESTYLE and THICK of the call only, as letters in those of !P, for curves, can't be read.
  void read_text_pen();
  void set_pen();  // into the plot state; refuses a negative THICK
  void read_symbol();  // PSYM and SYMSIZE, into the plot state
  void read_zvalue();  // ZVALUE, which set_pen stores; 0 without it
  // Y, or X and Y: the arguments of PLOT and OPLOT, into m_x and m_y. With POLAR they are radius and angle. Values
  // below MIN_VALUE or above MAX_VALUE are missing.
  void read_curve();
  // X, Y and Z of PLOTS and POLYFILL: numbers of one count, or one array of 2 x n or 3 x n, into m_x, m_y and m_z behind
  // `skip` elements that are left free.
  void read_points(int skip);
  // Draws, releases the arrays, and passes errors on once the device has been put in order.
  void draw(void (c_plot_data::*operation)());

protected:
  int m_color, m_linestyle;
  double m_thick;
  bool m_t3d, m_noclip;
  c_device::e_coord m_coord = c_device::COORD_DATA;
  double m_zvalue = 0;
  bool m_zvalue_set = false;
};

// The extremes of the finite values, and on a logarithmic axis of those that it can show, if there are any.
void find_range(const c_data& v, int log, double* range);

class c_plot_call : public c_drawing_call {
public:
  // The ranges of the data, which the routine sets unless read_grid does. The axes take them where no range is given.
  double range[3][2] = {{0, 1}, {0, 1}, {0, 1}};
  int is_log[3];  // of x, y and z; set by read_keywords
  bool has_z = true;  // PLOT has no z axis of its own: the keywords for its range and kind count for nothing

  using c_drawing_call::c_drawing_call;

  // The shared keywords with their system variables; the styles are the ones for axes without [XYZ]STYLE.
  void read_keywords(int x_style, int y_style, int z_style);
  bool has_tick_range(c_device::e_axis axis) const;  // two given ticks or more
  // Z, or Z, X and Y: the arguments of CONTOUR, SURFACE and SHADE_SURF, into m_x, m_y, m_z and m_n_args.
  void read_grid();
  // Chooses the plot's place on the page of !P.MULTI, prepares the axes, and fills the plot state.
  void set_frame();
  // The axis that AXIS adds, with its keywords, in the range of the last plot's where none is given.
  void set_extra_axis(c_device::e_axis axis, int style);

private:
  struct s_axis_request {
    int ticks, minor, style, gridstyle = 0, names;
    bool has_tickv;
    double ticklen, charsize;
    double tickv[c_plot_axis::max_ticks];
    std::string tickname[c_plot_axis::max_ticks], tickformat[c_plot_axis::max_formats];
    std::string title;
    double range[2] = {0, 0};  // equal: not given
  };
  void read_charsize();
  void read_axis(int axis, int style);
  int read_log(c_device::e_axis axis, int otherwise) const;
  void prepare(c_plot_axis& to, c_device::e_axis axis, int log, c_plot_axis::e_limits limits, const double* ends);
  void read_margins();
  void read_position();
  void take_page();

  s_axis_request m_axes[3];
  int m_background, m_nodata;
  bool m_erase;
  double m_charsize;
  double m_xmargin[2], m_ymargin[2];
  bool m_margins_grow[2];
  std::string m_title;
};

}  // namespace tq
