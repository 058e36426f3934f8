// The plot engine: c_plot_data holds what a graphics routine wants to be drawn, and its operations draw it on a device.
// Each group of operations has its own file:
//
//   tq_plot_axis.cc     c_plot_axis, axis, save_axis, load_axis
//   tq_plot_frame.cc    begin_frame, draw_axis, draw_title, draw_frame
//   tq_plot_lines.cc    plot, oplot, plots
//   tq_plot_image.cc    polyfill, xyouts, tv
//   tq_plot_contour.cc  contour
//   tq_plot_surface.cc  surface, shade_surf
//   tq_plot_beside.cc   draw_axes_beside, texts of axes that are seen from the side
//   tq_plot_t3d.cc      c_plot_t3d
//
// Interpreter thread only.
#pragma once
#include <algorithm>
#include <cmath>
#include <string>
#include <vector>
#include "core/tq_data.h"
#include "graphics/tq_clip.h"
#include "graphics/tq_device.h"

namespace tq {

// Builds 4 x 4 viewing matrices, stored row by row and applied to column vectors: what comes later acts later.
class c_plot_t3d {
public:
  double m_matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

  static void mm(const double* a, const double* b, double* out);  // out = a x b; out is neither of them
  void reset();  // the identity
  void compose(const double* operation);  // m_matrix = operation x m_matrix
  void translate(double tx, double ty, double tz);
  void scale(double sx, double sy, double sz);
  void rotate(double ax, double ay, double az);  // radians, about x, then y, then z
  void fit_cube();  // the unit cube seen through the matrix fills the unit cube
  bool is_identity() const { return std::equal(m_matrix, m_matrix + 16, c_plot_t3d().m_matrix); }
  bool is_turned() const { return m_matrix[1] || m_matrix[2] || m_matrix[4] || m_matrix[6]; }  // out of the plane
  void view(double ax, double az);  // how surfaces are seen: turned by these degrees, then fitted
};

// One axis. The routine sets the ticks and then calls init, which makes tidy limits and tick values.
class c_plot_axis {
public:
  enum e_style { exact = 1, extend = 2, hidden = 4, no_box = 8 };  // no_box: without the opposite axis
  enum e_limits { of_data, wanted, of_plot };  // of_plot: the axis stands beside one that has them already
  static constexpr int max_ticks = 60, max_formats = 10;

  c_device::e_axis m_xyz = c_device::AXIS_X;
  int m_minor = 0;      // wanted: 0 automatic, negative none; after init how many marks follow a major one
  int m_log = 0;
  int m_style = 0;
  int m_gridstyle = 0;  // line style of major marks and grid lines
  int m_ticks = 0;      // wanted number of intervals, 0 automatic; after init number of tick values - 1
  double m_tickv[max_ticks] = {};
  bool m_has_tickv = false;                // the program has given them, also a single one
  std::string m_tickname[max_ticks];       // empty: the formatted value; a blank: none
  bool m_has_all_names = false;            // one for each end of the wanted intervals, which are then exactly so many
  std::string m_tickformat[max_formats];   // only the first is used
  double m_ticklen = 0;    // as given, in normal coordinates
  double m_min = 0, m_max = 0;
  double m_mark_len = 0;   // of the marks being drawn, signed
  double m_charsize = 1;
  double m_label_size = 0;   // height of the labels in normal coordinates; 0: none
  bool m_is_aslant = false;  // seen from the side: texts stand beside the axis and face the reader
  bool m_is_high[2] = {};    // at which end of the two other axes, in their order x, y, z, this one stands
  bool m_is_within = false;  // at the far side of the window, with its labels in there
  double m_edge = INFINITY;  // AXIS, before a plot at its position: of the surface, up to which there is room for texts
  bool m_is_on_page = false;  // seen from the side, in one of the places of a page
  std::vector<s_box>* m_labels = nullptr;  // seen from the side: where the labels of the axes drawn so far lie
  size_t m_n_others = 0;                   // of them belong to other axes
  std::string m_title;
  c_device* m_device = nullptr;

  void set_ticks(int ticks, int minor, double ticklen, const double* tickv, const std::string* tickname,
                 const std::string* tickformat);
  void init(c_device* device, c_device::e_axis axis, int style, int gridstyle, int log, e_limits limits, double min,
            double max, const std::string& title);
  void save_range(bool is_plots) const;  // into CRANGE of !X, !Y or !Z, as that of the plot or only of this axis
  void get_ticks(c_data* out) const;  // a DOUBLE vector of the tick values, or nothing
  // The axis, or its grid lines from a to b, at a position given by the two other coordinates in their order x, y, z.
  // A zn from 0 on replaces the normal z. Returns where the labels begin, in normal coordinates; infinity: nowhere.
  double draw(double a, double b, double zn) const;
  void grid(double a, double b, double c, double zn) const;
  double m_title_distance = 0;  // to a title below or left of the axis; 0: there is none
  double m_title_size = 1;      // AXIS: of its letters
  void place_title(double room);  // finds that distance, in the room beside the axis
  double label_gap() const;
  double title_gap() const;
  double label_width() const;  // of the widest one, in its heights
  double title_reach() const;
  // Marks point into the plot, also those of the axis opposite. The title keeps its distance from what is drawn last.
  double mark_inwards() const { return m_is_high[0] ? -m_ticklen : m_ticklen; }
  bool has_opposite() const { return m_xyz != c_device::AXIS_Z && !(m_style & (hidden | no_box)); }
  double labels_end() const;  // how far the labels reach from the axis
  double m_lowest = -INFINITY;  // where the labels of a y axis end, in normal coordinates
  // Puts the labels on the other side of the axis, if there is room for them and the title from `at` to `end`.
  void turn_outwards(double at, double end);
  static double outer_length(double mark) { return mark < 0 && mark > -1 ? -mark : 0; }  // of marks that point outwards
  // A text beside an axis that is seen from the side: its middle, size and the box that it fills, all in heights of the
  // surface. The title stands behind the labels at the given point of the axis.
  struct s_text_beside {
    const std::string& text;
    double angle, height;
    double x, y, width, tall;
    double axis_x, axis_y;  // the point of the axis
    // From the middle to the edges of the ink: some letters reach below the line.
    double half_width() const { return width / 2 + (angle ? 0.3 * height : 0); }
    double half_tall() const { return tall / 2 + (angle ? 0 : 0.3 * height); }
  };
  bool points_at_reader(const double* from, const double* to) const;  // the axis between these points
  s_text_beside title_beside(const double* point) const;
  void keep_on_page(s_text_beside& text) const;
  void draw_beside(s_text_beside text) const;

private:
  // Steps of init. Those that find the ticks return how many minor intervals suit them.
  int choose_ticks();
  int choose_decades();
  int take_ticks();
  int fit_ticks();
  void walk_ticks(double digits, int exponent);
  void store_tick(int i, double v);
  void extend_range(double part);
  void widen(double d);

  std::vector<std::string> labels() const;
  double to_width(double distance) const;
  double seen_distance(const double* from, const double* to) const;
  int distinct_minor(const double* tick, const double* next) const;
  std::vector<double> minor_ticks(double tick, double next, int minor) const;
  e_limits m_limits = of_data;
  double m_range[2] = {0, 0};  // m_min and m_max, or their decimal exponents
  s_text_beside text_beside(const std::string& text, const double* point, double height, double gap,
                            double angle) const;
  struct s_reach {
    double low, high;
  };
  s_reach label_reach() const;  // between which normal coordinates along the axis the labels lie
  double keep_apart(std::vector<std::string>& texts, const double* point) const;
  double draw_label(const std::string& text, const double* tick, double height) const;
  double label_height(const std::vector<std::string>& texts, double a, double b, double zn) const;
  void draw_line(const double* from, const double* to, int style) const;
};

// What curves and contour lines may cover, in device units: between the axis lines of a plot and on them.
class c_plot_window {
public:
  c_plot_window() = default;  // everything
  c_plot_window(double x0, double y0, double x1, double y1);
  bool holds(double x, double y) const { return m_reach.holds(x, y); }
  void line(c_device& device, double x0, double y0, double x1, double y1) const;

private:
  s_box m_pixels{-INFINITY, -INFINITY, INFINITY, INFINITY};  // from the first to the last one of the axis lines
  s_box m_reach = m_pixels;  // lines along an axis lie beside it by rounding
};

// A character that margins are counted in, across or up, as a part of the surface; and those of a common window, whose
// margins have room for the texts.
double margin_character(const c_device& device, c_device::e_axis axis);
constexpr double common_character[] = {0.0094, 0.0195};

class c_plot_data {
public:
  c_device* m_device = nullptr;  // drawn on
  c_device::e_coord m_coord = c_device::COORD_DATA;  // of the input points, POSITION and REGION
  c_plot_axis m_axis[4];     // x, y, z, and the one that AXIS draws
  int m_erase = 0;           // the whole surface is erased first
  int m_erase_region = 0;    // only the plot's own region is
  int m_background = 0, m_color = 0;
  int m_nodata = 0;          // only the frame is drawn
  int m_psym = 0;            // -10 to 10; a negative one draws symbols and lines
  int m_axis_name = 0;       // AXIS: 'X', 'Y' or 'Z', else nothing is drawn
  int m_axis_up = 0;         // AXIS: marks point in the positive direction
  int m_save = 0;            // AXIS: the new scaling stays; SURFACE, SHADE_SURF: the view does
  int m_n_colors = 0;        // CONTOUR: of m_c_colors, 0 none
  int m_t3d = 0;             // T3D was given
  bool m_noclip = false;     // curves and contour lines may leave the window
  int m_zvalue_set = 0;      // ZVALUE was given
  int m_position_given = 0, m_region_given = 0;
  int m_lego = 0;            // SURFACE: cells are boxes
  int m_n_args = 0;          // SURFACE, SHADE_SURF: 1 when only z was given, so that x and y are regular
  int m_linestyle = 0;
  int m_continue = 0;        // PLOTS: from m_last on
  std::string m_title;       // of the whole plot
  std::string m_text;        // XYOUTS
  s_image m_image;           // TV
  c_data m_pixels;           // its bytes, where the argument has none
  c_data m_x, m_y, m_z;      // DOUBLE
  c_data m_levels;           // CONTOUR: DOUBLE
  c_data m_c_colors;         // CONTOUR: LONG
  c_plot_t3d m_t;
  int m_multi[5] = {};       // !P.MULTI for this plot
  double m_xmargin[2] = {}, m_ymargin[2] = {};  // in characters
  bool m_margins_grow[2] = {};  // those of x and y: the program hasn't set them, so they grow with the letters
  double m_position[6] = {}; // x0, y0, x1, y1, z0, z1
  double m_region[4] = {};   // x0, y0, x1, y1
  double m_last[2] = {NAN, NAN};  // PLOTS: the last point drawn, in device units; at first there is none
  double m_pos[3] = {};      // of the text or axis
  int m_n_pos = 0;           // AXIS: how many of them are given
  double m_alignment = 0, m_orientation = 0;
  double m_charsize = 1;
  double m_title_height = 0;  // of the last plot's main title, in its normal coordinates
  double m_zvalue = 0;       // normal z of the frame and of flat lines
  double m_thick = 0;
  double m_symsize = 1;
  double m_width = 0;        // XYOUTS: of the text drawn

  // The last view from the side, its place as the page gives it, and where it lies since texts have taken their room.
  struct s_view {
    double matrix[16] = {};
    s_region place, fitted;
  } m_view;
  std::vector<s_box> m_labels;  // of the axes that are seen from the side, in heights of the surface

  // ---- the drawings, one for each routine ----
  void axis();
  void contour();
  void oplot();
  void plot();
  void plots();
  void polyfill();
  void shade_surf();
  void surface();
  void tv();
  void xyouts();

  // ---- what they share ----
  // The matrix and the pen: data are drawn with the style and thickness given, all else solid and thin.
  void use_matrix();
  void use_thin_pen();
  void use_data_pen();
  c_plot_window window() const;  // that ends the data; views and NOCLIP have none
  // All axes, x and y or z as well, with their titles, as they are seen from the side.
  void draw_axes_beside(int n_axes);
  // The frame of PLOT and CONTOUR. False when nothing else is to be drawn.
  bool draw_frame();
  // Its parts, for frames with other axes: place on the page, scalings, erasing, matrix and thin pen; then one axis with
  // its grid and, but for z, the opposite one; then the title of the x or y axis.
  void begin_frame();
  void draw_axis(c_device::e_axis axis);
  void draw_title(c_device::e_axis axis);
  void draw_title();  // of the whole plot; it always faces the reader
  double longest_title(c_device::e_axis axis) const;
  double extra_title_edge(const c_plot_axis& axis, double at, bool is_far) const;
  double outer_end(c_device::e_axis axis) const;
  double axis_position(c_device::e_axis across) const;

  // The device's scaling of an axis to and from !X, !Y or !Z, where it counts on the whole surface. It is loaded before
  // something is drawn into the last plot, or into another one that the program has put back.
  void save_axis(c_device::e_axis axis);
  void load_axes();
  void release_data();  // the arrays, once they are drawn
};

}  // namespace tq
