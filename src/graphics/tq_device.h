// The interface of all graphics devices: the plot engine and the graphics routines draw through it and know nothing of
// the device behind it. It also holds what all devices share: the colour table, the way from data to device units, the
// stroke font, and what can be composed of simpler operations.
//
// A new device is one new file, tq_device_NAME.cc: a class derived from c_device, and behind it
//     static c_device_of<c_device_ps> known("PS");
// which makes it known to SET_PLOT. Only operations without a body must be there.
// Interpreter thread only.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include "core/tq_data.h"

namespace tq {

class c_plot_data;

// The keywords of DEVICE, for TQ_KEYWORDS. A device knows them by their places in the list.
#define TQ_DEVICE_KEYWORDS \
  bits, centimeters, close_file, color, copy, decomposed, encapsulated, filename, get_decomposed, \
  get_graphics_function, get_screen_size, get_visual_depth, get_visual_name, get_window_position, inches, landscape, \
  portrait, retain, set_graphics_function, set_resolution, true_color, window_state, xoffset, xsize, yoffset, ysize, \
  z_buffering
namespace device_key {
enum e_key : int { TQ_DEVICE_KEYWORDS };
}

struct s_rgb {
  uint8_t red, green, blue;
};

constexpr int n_line_styles = 6;  // 0 is solid, each other one has dashes of its own

// How data values of one axis become normal coordinates.
struct s_axis_scale {
  int m_log = 0;  // the decimal logarithm is taken first
  double m_slope = 1, m_offset = 0;

  void init(int log, double da, double db, double na, double nb);  // takes da to na and db to nb
  void cvt_dat2nor(double& v) const;
  double data_at(double normal) const;
};

// The part of the surface, along one side, that the normal coordinates of a plot cover.
struct s_page_part {
  double size = 1, start = 0;
  double end() const { return start + size; }
  bool operator==(const s_page_part&) const = default;
};
struct s_region {
  s_page_part across, up;
  bool operator==(const s_region&) const = default;
};

// An image on its way to a device, with its lower left corner at device unit (x, y).
struct s_image {
  int pos = -1;  // TV's place among others of its size, counted from the upper left corner; negative: x and y count
  int x = 0, y = 0;
  int xsize = 0, ysize = 0;  // shown in device units
  int nx = 0, ny = 0;        // pixels
  int true_color = 0;        // 0: one byte a pixel; else red, green and blue by pixel (1), row (2) or plane (3)
  int order = 0;             // 1: the first row is the top one
  int channel = 0;           // 0: all colours; 1 to 3: only red, green or blue is changed
  const uint8_t* pixels = nullptr;
};

// The part of an image that lies on the surface.
struct s_visible {
  int x, y;            // its lower left corner in device units
  int sx, sy, sw, sh;  // first column and row of the image, and how many; 0: nothing is visible
};

class c_device {
public:
  enum e_kind { memory, file, screen };  // file: pages in scalable units
  enum e_axis { AXIS_X = 0, AXIS_Y = 1, AXIS_Z = 2 };
  // Data; normal (0 to 1 across the surface) through the 3-D matrix and the region; normal without these; device units.
  enum e_coord { COORD_DATA = 0, COORD_NORMAL = 1, COORD_NORMAL_FLAT = 2, COORD_DEVICE = 3 };
  enum e_erase { ERASE_ALL = 0, ERASE_REGION = 1 };
  enum e_fill { FILL_FLAT = 0, FILL_SHADED = 1 };  // in the background colour with edges; in a grey of its orientation
  enum e_plane { PLANE_XY = 0, PLANE_XZ = 1 };     // in which text lies
  using e_key = device_key::e_key;

  // One table for all devices. Entries change through set_lut.
  static uint8_t ms_r[256], ms_g[256], ms_b[256];
  static int ms_last_multi[5];  // !P.MULTI as the last plot found its place by it

  const std::string m_name;
  const e_kind m_kind;
  std::string m_filename;            // of the next output file
  int m_x_size = 640, m_y_size = 512;  // the surface in device units
  double m_legible = 6;  // height of the smallest capitals that one can read
  static constexpr double least_rows = 7;  // that capitals have on a screen: in fewer, e looks like 8
  double m_margin_part = 1;  // of the characters that !D tells, in which the margins of plots are counted
  // How large the last plot's texts and their distances are in its normal coordinates, across and up, and the edges of
  // the place that they may take there.
  struct {
    double x = 1, y = 1;
    double left = 0, bottom = 0, right = 1, top = 1;
    double middle[2] = {0.53, 0.52};  // of the window, where AXIS puts its titles
  } m_texts;
  int m_decomposed = 1;              // colours are red + 256 * green + 65536 * blue; 0: indices into the table
  int m_background = 0, m_color = 0xffffff;
  int m_line_color = -1, m_fill_color = -1;  // last sent to the output; -1: must be sent again
  int m_line_style = 0;
  double m_line_thick = 0;
  int m_t3d = 0;  // m_t is applied to normal coordinates
  double m_t[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};  // row by row
  int m_region_set = 0;  // normal coordinates are mapped into m_region
  s_region m_region;
  s_axis_scale m_scale[3];
  double m_window[3][2] = {{0, 1}, {0, 1}, {0, 1}};  // between which normal coordinates the last plot's axes run
  bool m_has_view = false;     // the last plot was drawn through a matrix, which takes its normal coordinates
  bool m_is_put_back = false;  // the program has put back the axes of another plot
  bool m_in_view = false;      // the axes count in the last plot's view, not on the whole surface

  c_device(const char* name, e_kind kind);
  virtual ~c_device();
  c_device(const c_device&) = delete;
  c_device& operator=(const c_device&) = delete;

  // ---- what a device does. Device units run from 0 at the left and bottom edge to size - 1, and truncation finds the
  // nearest one. Nothing is clipped before it comes here, and any double may come, NaN too: test before you cast.
  // ----

  // Each drawing is enclosed by these two: opens the file, raster or window where there is none, and sets it up; then
  // puts out what is pending.
  virtual void init() {}
  virtual void fini() {}
  // Called before the arguments are read. A window takes part from here on: its size and its plot state count.
  virtual void prepare() {}
  virtual void close() {}  // finishes the output file; may fail, which the destructor must not
  virtual std::string help() = 0;  // for HELP, /DEVICE: lines with their ends
  virtual bool cuts_at_edge() { return true; }  // what is drawn beyond the surface
  virtual void set_defaults() = 0;  // each SET_PLOT resets the device; see the other form
  // DEVICE names the next output file, or gives a size: before the keywords of the same call.
  virtual void begin_settings(bool /*names_file*/, bool /*gives_size*/) {}
  virtual void param(e_key key, c_data* value);  // one keyword of DEVICE; the base answers what is alike everywhere

  virtual bool wants_other_page() const { return false; }  // than that which is drawn on: DEVICE has changed it
  virtual void erase(int color, e_erase mode) = 0;
  virtual void line_dev(double x0, double y0, double x1, double y1) = 0;
  virtual void fill_dev(const double* x, const double* y) = 0;  // four corners, in the fill colour
  virtual void polyfill_dev(int n, const double* x, const double* y) = 0;
  virtual void fill_draw_dev(const double* x, const double* y, int fill_color, int edge_color);  // four corners
  virtual void put_image(const s_image& image) = 0;
  virtual void set_color(int line_color, int fill_color) = 0;  // negative: as it is
  virtual void set_line_style(int style) = 0;
  virtual void set_line_thick(double thick) = 0;

  // These end with error 59 where a device has none. Rows come lowest first, with 3 bytes a pixel where true_color is
  // not 0, else with the channel's byte or the grey value.
  virtual void get_image(int x, int y, int nx, int ny, int true_color, int channel, uint8_t* out);
  virtual void cursor(int& x, int& y, int mode);
  virtual void show_cursor(int on, int x, int y);  // negative x and y: the pointer stays

  // The state that drawing routines fill. Each window has its own.
  virtual c_plot_data& plot() { return *m_plot; }

  // Lines of one stroke are drawn within a path, what belongs together within a group. Both may be nested.
  void begin_path() { path_begins(), ++m_paths; }
  void end_path() { --m_paths, path_ends(); }
  void begin_group() { group_begins(), ++m_groups; }
  void end_group() { --m_groups, group_ends(); }
  void end_all();  // whatever a failed drawing has left open

  // ---- coordinates: all change the point that they are given ----
  void set_axis(e_axis axis, int log, double da, double db, double na, double nb);
  void forget_plot();  // data are normal coordinates of the whole surface again
  void cvt_dat2nor(double& x, double& y, double& z) const;
  void cvt_nor2rot(double& x, double& y, double& z) const;  // the 3-D matrix, then the region
  void cvt_dat2rot(double& x, double& y, double& z) const;
  void cvt_rot2dev(double& x, double& y) const;             // to device units
  void cvt_nor2dev(double& x, double& y, double& z) const;
  void cvt_dat2dev(double& x, double& y, double& z) const;
  double lowest_value(e_axis axis) const;  // that the last plot's axis shows
  // For programs, normal coordinates count on the whole surface, wherever the last plot lies. Only in its view they are
  // the plot's own.
  s_page_part page_part(e_axis axis) const;
  void cvt_page2dev(double& x, double& y, double& z, bool in_view) const;
  void set_region(e_coord coord, const double* r);  // left, bottom, right, top; COORD_DEVICE or normal coordinates
  void set_multi(const int* multi);                 // the cell of !P.MULTI's page
  s_visible calc_pos(const s_image& image) const;
  double normal_shape() const;  // how many times wider than high the square of normal coordinates is

  // ---- drawings made of others ----
  void line_nor(double x0, double y0, double z0, double x1, double y1, double z1);
  // One cell of a surface: four corners in data or flat normal coordinates.
  void fill_draw(e_coord coord, const double* x, const double* y, const double* z, e_fill fill);
  // Text in the stroke font. The box limits its size: 0 for a side without limit; a negative width leaves no text.
  // Alignment: left, centre, right are 1, 2, 3 with the bottom of the text at the point, 4 to 6 with its middle, 7 to 9
  // with its top, 10 to 12 with its baseline. A negative one takes the ink itself for the box. Returns the width drawn,
  // in normal units. Letters keep their shape whatever that of the surface: box_height is a part of its height, also of
  // text that runs upwards.
  double draw_string(e_coord coord, e_plane plane, const std::string& text, double x, double y, double z,
                     double box_width, double box_height, int alignment, double angle);
  static double text_width(const std::string& text);  // in heights of the text
  static double text_rise(const std::string& text);  // of accents above the height of letters, in such heights

  // ---- colours ----
  s_rgb rgb(int color) const;  // through the table, by m_decomposed
  // Columns first to first + n - 1 of a row of the image as red, green and blue bytes.
  void image_row(const s_image& image, int row, int first, int n, uint8_t* rgb) const;
  static void get_lut(int start, int count, uint8_t* r, uint8_t* g, uint8_t* b);
  void set_lut(int start, int count, const uint8_t* r, const uint8_t* g, const uint8_t* b);

protected:
  struct s_defaults {
    int x_size = 640, y_size = 512;
    int char_width = 6, char_height = 10;
    double units_per_cm = 40;
    int flags = 132284;
    int background = 0, color = 0xffffff;
    int window = -1;
  };
  // The common part of set_defaults(): size, decomposed colours, grey table, !D and !P.
  void set_defaults(const s_defaults& d);
  void set_size(int width, int height);  // of the surface, also in !D

  // The depths are counted: m_paths is 0 where the outermost path begins and where it has ended.
  virtual void path_begins() {}
  virtual void path_ends() {}
  virtual void group_begins() {}
  virtual void group_ends() {}
  int m_paths = 0, m_groups = 0;

private:
  void turn(double& x, double& y, double& z) const;  // through the 3-D matrix

  std::unique_ptr<c_plot_data> m_plot;
};

// The devices that SET_PLOT knows.
class c_device_type {
public:
  using t_create = std::unique_ptr<c_device> (*)();

  const char* const name;
  const t_create create;

  c_device_type(const char* name, t_create create) : name(name), create(create), m_next(ms_first) { ms_first = this; }
  static const c_device_type* find(const std::string& name);  // in upper case; null when there is none

private:
  const c_device_type* const m_next;
  static const c_device_type* ms_first;
};

template <class T>
struct c_device_of : c_device_type {
  explicit c_device_of(const char* name)
      : c_device_type(name, [] { return std::unique_ptr<c_device>(std::make_unique<T>()); }) {}
};

}  // namespace tq
