// Off-screen images on the X server.
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

#include "core/tq_error.h"
#include "graphics/windows/tq_display.h"
#include "graphics/windows/tq_image.h"

namespace tq {

// as_xpoints hands arrays of s_pixel to Xlib as arrays of XPoint, so the two must have the same
// layout. This compares their sizes only: whoever changes s_pixel has to keep the type and the
// order of its members as well.
static_assert(sizeof(s_pixel) == sizeof(XPoint));

// XDestroyImage frees the pixel data along with the image, so put_pixels has to take that memory
// from malloc.
struct s_free_image {
  void operator()(XImage* image) const { XDestroyImage(image); }
};
using t_ximage = std::unique_ptr<XImage, s_free_image>;

// Xlib's functions only read what they are given.
static XPoint* as_xpoints(const s_pixel* points) { return reinterpret_cast<XPoint*>(const_cast<s_pixel*>(points)); }

// The largest request that every server takes holds 65535 units of four bytes.
static constexpr int most_points = 65000;

c_image::c_image(int width, int height) {
  m_width = width;
  m_height = height;
  take_changes();
  // Forgets an earlier refusal, so that the next call speaks of this pixmap alone. Errors of X
  // arrive late, and has_failed waits for them.
  c_display::has_failed();
  m_pixmap = XCreatePixmap(fl_display, RootWindow(fl_display, fl_screen), width, height, fl_visual->depth);
  if (c_display::has_failed()) throw c_error(err_range);
  m_gc = XCreateGC(fl_display, m_pixmap, 0, nullptr);
  // Otherwise the server would answer each copy made with this context with an event.
  XSetGraphicsExposures(fl_display, m_gc, False);
}

c_image::~c_image() {
  XFreeGC(fl_display, m_gc);
  XFreePixmap(fl_display, m_pixmap);
}

// The corners are inclusive, and an empty area has its first corner beyond the last one. If
// nothing was drawn on an image of 640 by 480, the result is {640, 480, -640, -480}: callers have
// to take a width or height below 1 as nothing.
c_image::s_area c_image::take_changes() {
  const s_area area = {m_x0, m_y0, m_x1 - m_x0 + 1, m_y1 - m_y0 + 1};
  m_x0 = m_width;
  m_y0 = m_height;
  m_x1 = m_y1 = -1;
  return area;
}

// Widens the area by a box with inclusive corners, cut to the image. In a width of 100, a box from
// -5 to 120 counts as 0 to 99. One that lies wholly outside, from 150 to 170, gives 100 to 99 on a
// fresh area, which is empty, but is_drawn_on is set even then.
void c_image::change(int x0, int y0, int x1, int y1) {
  is_drawn_on = true;
  m_x0 = std::min(m_x0, std::max(x0, 0));
  m_y0 = std::min(m_y0, std::max(y0, 0));
  m_x1 = std::max(m_x1, std::min(x1, m_width - 1));
  m_y1 = std::max(m_y1, std::min(y1, m_height - 1));
}

void c_image::change(const s_pixel* points, int n, int margin) {
  // Without points there is no smallest or largest one to look at below.
  if (n < 1) return;
  const auto [left, right] = std::minmax_element(points, points + n, [](auto& a, auto& b) { return a.x < b.x; });
  const auto [top, bottom] = std::minmax_element(points, points + n, [](auto& a, auto& b) { return a.y < b.y; });
  change(left->x - margin, top->y - margin, right->x + margin, bottom->y + margin);
}

void c_image::set_color(int red, int green, int blue) {
  XSetForeground(fl_display, m_gc, fl_xpixel(uchar(red), uchar(green), uchar(blue)));
}

// The function is kept, as put_pixels sets another one for a while and has to restore it.
void c_image::set_function(int function) { XSetFunction(fl_display, m_gc, m_function = function); }

// Solid lines end and turn round, so that the corners of a thick frame are closed. Dashes keep their lengths.
void c_image::set_line(int width, const std::string& dashes) {
  // draw_lines needs the width for its margin.
  m_line_width = width;
  const bool solid = dashes.empty();
  XSetLineAttributes(fl_display, m_gc, width, solid ? LineSolid : LineOnOffDash, solid ? CapRound : CapButt, JoinRound);
  // Each byte is the length of a dash or a gap in pixels. X refuses an empty list and lengths of
  // zero.
  if (!solid) XSetDashes(fl_display, m_gc, 0, dashes.data(), int(dashes.size()));
}

void c_image::draw_lines(const s_pixel* points, int n) {
  // A line reaches half its width beyond its points, and one more pixel covers the rounding: 3 for
  // a width of 5.
  change(points, n, m_line_width / 2 + 1);
  // Xlib puts such lines into one request.
  if (n == 2) {
    XDrawLine(fl_display, m_pixmap, m_gc, points[0].x, points[0].y, points[1].x, points[1].y);
    return;
  }
  // Each request begins with the last point of the one before, or a gap would be left. Of 100000
  // points, the first takes 0 to 64999 and the second 64999 to 99999. A rest of one point has been
  // drawn already.
  for (; n > 1; points += most_points - 1, n -= most_points - 1)
    XDrawLines(fl_display, m_pixmap, m_gc, as_xpoints(points), std::min(n, most_points), CoordModeOrigin);
}

void c_image::fill_polygon(const s_pixel* points, int n) {
  change(points, n, 0);
  // Complex allows outlines that cross themselves; the other shapes are promises that the server
  // may rely on.
  XFillPolygon(fl_display, m_pixmap, m_gc, as_xpoints(points), n, Complex, CoordModeOrigin);
}

void c_image::fill_box(int x, int y, int width, int height) {
  change(x, y, x + width - 1, y + height - 1);
  XFillRectangle(fl_display, m_pixmap, m_gc, x, y, width, height);
}

void c_image::copy(const c_canvas& from, int from_x, int from_y, int width, int height, int x, int y) {
  change(x, y, x + width - 1, y + height - 1);
  // The source has to be a c_image, too. The copy obeys the function that is set here, as drawing
  // does.
  const Pixmap source = static_cast<const c_image&>(from).m_pixmap;
  XCopyArea(fl_display, source, m_pixmap, m_gc, from_x, from_y, width, height, x, y);
}

// For each of n new pixels in a line, the old ones that lie below it and their parts in it.
struct s_part {
  int pixel;
  float weight;
};
// Weights of one new pixel add up to 1. From 3 pixels to 2, the first new one covers 0 to 1.5:
// pixel 0 with 1 / 1.5 = 0.67 and pixel 1 with 0.5 / 1.5 = 0.33. From 2 to 4, each new one lies
// within a single old one, with weight 1.
static std::vector<std::vector<s_part>> cover(int n_old, int n) {
  std::vector<std::vector<s_part>> parts(n);
  for (int i = 0; i < n; ++i) {
    const double start = double(i) * n_old / n, end = double(i + 1) * n_old / n;
    // The second condition keeps an end that was rounded up from reaching past the last old pixel.
    for (int old = int(start); old < end && old < n_old; ++old)
      parts[i].push_back({old, float((std::min(end, old + 1.) - std::max(start, double(old))) / (end - start))});
  }
  return parts;
}

// Pixels are mixed, as thin lines would vanish else. Where all colours come from a table, the picture stays as large as
// it is.
void c_image::stretch(const c_image& from) {
  if (!fl_visual->visual->red_mask) return copy(from, 0, 0, from.m_width, from.m_height, 0, 0);
  const size_t row_size = size_t(3) * from.m_width;
  std::vector<uchar> old(row_size * from.m_height), pixels;
  // Not get_pixels, which throws on displays with fewer than 24 bits.
  from.read(0, 0, from.m_width, from.m_height, old.data());
  pixels.reserve(size_t(3) * m_width * m_height);
  const std::vector<std::vector<s_part>> columns = cover(from.m_width, m_width), rows = cover(from.m_height, m_height);
  std::vector<float> mean(row_size);
  for (const std::vector<s_part>& row : rows) {
    std::fill(mean.begin(), mean.end(), 0.5f);  // rounds
    for (const s_part& part : row)
      for (size_t i = 0; i < row_size; ++i) mean[i] += part.weight * old[row_size * part.pixel + i];
    for (const std::vector<s_part>& column : columns)
      for (int channel = 0; channel < 3; ++channel) {
        float sum = 0;
        for (const s_part& part : column) sum += part.weight * mean[3 * part.pixel + channel];
        // The half that mean began with is still in the sum, as the weights of the columns add up
        // to 1. Cutting off the fraction thus rounds: 99.7 has become 100.2 and gives 100, and
        // 255.5 still fits as 255.
        pixels.push_back(uchar(sum));
      }
  }
  put_pixels(0, 0, m_width, m_height, pixels.data(), 0);
}

// Where only one channel is written, it replaces what was there, and the others stay.
void c_image::put_pixels(int x, int y, int width, int height, const unsigned char* pixels, int channel) {
  if (channel && fl_visual->depth < 24) throw c_error(err_channel);
  change(x, y, x + width - 1, y + height - 1);
  const t_ximage image(XCreateImage(fl_display, fl_visual->visual, fl_visual->depth, ZPixmap, 0, nullptr, width, height,
                                    32, 0));
  // Only now is the length of a row known: Xlib has worked it out, with padding to 32 bits.
  image->data = static_cast<char*>(std::malloc(size_t(image->bytes_per_line) * height));
  if (!image->data) throw std::bad_alloc();
  for (int row = 0; row < height; ++row)
    for (int column = 0; column < width; ++column, pixels += 3)
      XPutPixel(image.get(), column, row, fl_xpixel(pixels[0], pixels[1], pixels[2]));

  const Visual& visual = *fl_visual->visual;
  // Channel 0 writes all planes with the function that is set; 1, 2 and 3 are red, green and blue.
  const unsigned long planes[] = {AllPlanes, visual.red_mask, visual.green_mask, visual.blue_mask};
  XSetPlaneMask(fl_display, m_gc, planes[channel]);
  if (channel) XSetFunction(fl_display, m_gc, GXcopy);
  XPutImage(fl_display, m_pixmap, m_gc, image.get(), 0, 0, x, y, width, height);
  XSetPlaneMask(fl_display, m_gc, AllPlanes);
  XSetFunction(fl_display, m_gc, m_function);
}

void c_image::get_pixels(int x, int y, int width, int height, unsigned char* pixels) const {
  if (fl_visual->depth < 24) throw c_error(err_channel);
  read(x, y, width, height, pixels);
}

void c_image::read(int x, int y, int width, int height, unsigned char* pixels) const {
  const t_ximage image(XGetImage(fl_display, m_pixmap, x, y, width, height, AllPlanes, ZPixmap));
  // Xlib returns no image if the rectangle isn't wholly inside the pixmap, among other failures.
  if (!image) throw c_error(err_channel);
  const Visual& visual = *fl_visual->visual;  // images of pixmaps name no masks
  const unsigned long masks[] = {visual.red_mask, visual.green_mask, visual.blue_mask};
  for (int row = 0; row < height; ++row)
    for (int column = 0; column < width; ++column) {
      const unsigned long pixel = XGetPixel(image.get(), column, row);
      // Scales a channel of whatever width and place to 0 to 255 without a shift: under the mask
      // 0xf800, a value of 16 out of 31 gives 16 * 255 / 31 = 131. A mask of zero would divide by
      // zero, so stretch looks at the mask and get_pixels at the depth before they come here.
      for (const unsigned long mask : masks) *pixels++ = uchar((pixel & mask) * 255 / mask);
    }
}

}  // namespace tq
