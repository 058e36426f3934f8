// The device SVG: one plot as lines and polygons, grouped by their colours. Line styles, thickness and images are not
// written, and there is no second page.
#include "graphics/tq_file_device.h"
#include "machine/tq_machine.h"
#include "session/tq_session.h"

namespace tq {

namespace {

const char header[] = R"(<?xml version="1.0" encoding="ISO-8859-1" standalone="no"?>
<!DOCTYPE svg PUBLIC "-//W3C//DTD SVG 20010904//EN"
  "http://www.w3.org/TR/2001/REC-SVG-20010904/DTD/svg10.dtd">
<svg
  xmlns="http://www.w3.org/2000/svg"
  xmlns:xlink="http://www.w3.org/1999/xlink"
  xml:space="preserve")";

class c_device_svg : public c_file_device {
public:
  // Its characters are given so large that the margins would leave a third of the page to a plot.
  c_device_svg() : c_file_device("SVG", 72, 132) { m_margin_part = 0.3; }
  std::string help() override { return "Current graphics device: SVG\n"; }
  void set_defaults() override { c_file_device::set_defaults(20, 33); }
  void erase(int color, e_erase mode) override { c_file_device::erase(color, m_region_set ? mode : ERASE_ALL); }
  void line_dev(double x0, double y0, double x1, double y1) override;
  void fill_dev(const double* x, const double* y) override;
  void polyfill_dev(int, const double*, const double*) override { throw c_error(err_not_implemented, "SVG polygon"); }
  void put_image(const s_image&) override { throw c_error(err_not_implemented, "SVG image"); }
  void set_color(int line_color, int fill_color) override;
  void set_line_style(int style) override { m_line_style = style; }
  void set_line_thick(double thick) override { m_line_thick = thick; }

protected:
  void group_begins() override { put_line("<g>"); }
  void group_ends() override { put_line("</g>"); }
  void begin_page() override;
  void end_page() override { put_line("</g>"); }
  void end_file() override { put_line("</svg>"); }
  bool holds_one_plot(const s_page&) const override { return true; }
  void paint_page(s_rgb paper) override;
  void paint_box(s_rgb color, int x, int y, int width, int height) override;

private:
  void begin_colors(s_rgb color);

  bool m_has_warned = false;  // of this file
  s_rgb m_color_now{};
};

std::string quoted(s_rgb c) {
  return "\"rgb(" + std::to_string(c.red) + "," + std::to_string(c.green) + "," + std::to_string(c.blue) + ")\"";
}

void c_device_svg::begin_page() {
  const s_page& p = m_page;
  m_has_warned = false;
  put_line(header);
  put_line("  width=\"", p.size[0], "in\"");
  put_line("  height=\"", p.size[1], "in\"");
  put_line("  viewBox=\"0 0 ", 72 * p.size[0], " ", 72 * p.size[1], "\"");
  put_line("  zoomAndPan=\"disable\" >");
}

// White, too: the viewer's page may have another colour, and each further plot of a page paints its place.
void c_device_svg::paint_page(s_rgb paper) {
  put_line("<rect width=\"100%\" height=\"100%\" fill=", quoted(paper), "/>");
  put_line("<g stroke=\"rgb(0,0,0)\">");
  begin_colors(m_color_now);
}

// Every element takes its colour from the group that it is in.
void c_device_svg::begin_colors(s_rgb c) {
  put_line("</g>");
  put_line("<g stroke=", quoted(c), " fill=", quoted(c), " stroke-width=\"1\">");
}

// Colours alone begin no file: an image or a polygon that is refused leaves none behind.
void c_device_svg::set_color(int line_color, int fill_color) {
  for (const int color : {line_color, fill_color}) {
    if (color < 0) continue;
    m_color_now = rgb(color);
    if (!is_blank()) begin_colors(m_color_now);
  }
}

void c_device_svg::line_dev(double x0, double y0, double x1, double y1) {
  if (!clip_line(reach, x0, y0, x1, y1)) return;
  if ((m_line_style || m_line_thick > 1) && !m_has_warned) {
    g_session->machine->warning("SVG files show lines of every LINESTYLE and THICK as thin and solid");
    m_has_warned = true;
  }
  const double top = m_y_size - 1;
  put_line("  <line x1=\"", x0, "\" y1=\"", top - y0, "\" x2=\"", x1, "\" y2=\"", top - y1, "\"/>");
}

void c_device_svg::fill_dev(const double* x, const double* y) {
  const std::vector<s_point> corners = clip_polygon(reach, 4, x, y);
  if (corners.empty()) return;
  put("  <polygon points=\"");
  for (const s_point& p : corners) put(&p == &corners[0] ? "" : " ", p.x, ",", m_y_size - 1 - p.y);
  put_line("\" stroke=\"none\" />");
}

// Rows of device units lie below their line.
void c_device_svg::paint_box(s_rgb color, int x, int y, int width, int height) {
  begin_colors(color);
  const double left = x, right = x + width, bottom = y - 1, top = bottom + height;
  const double xs[] = {left, right, right, left}, ys[] = {bottom, bottom, top, top};
  fill_dev(xs, ys);
  set_color(-1, m_color);
}

const c_device_of<c_device_svg> known("SVG");

}  // namespace

}  // namespace tq
