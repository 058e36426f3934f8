// What the routines for image files share: the answer of the QUERY_ functions, the layouts of colour images, and the
// bytes and palettes that are written. Each format has one file of its own, which alone knows the format's library.
#pragma once
#include <csetjmp>
#include <cstdint>
#include <vector>
#include "builtins/tq_args.h"

namespace tq {

struct s_image_info {
  int channels, width, height;
  bool has_palette;
  const char* type;
  c_data::e_type pixel = c_data::BYTE;
  int images = 1;  // that can be read
};

// A QUERY_ function: 1 when `read_info` finds an image in the file, which a second argument then describes, else 0.
void query_image(const s_arg& a, s_image_info (*read_info)(const std::string& name));

// Where the samples of an image lie in its array, by the code that TRUE gives: 0 one channel, else the place of the
// dimension for red, green and blue. Sample k of pixel (x, y) is element y * row + x * pixel + k * channel.
struct s_layout {
  int code, width, height;
  int64_t row, pixel, channel;

  s_layout(int code, int width, int height);
  s_layout(const c_data* image, int code);  // of an image that is written as argument 1
  int channels() const { return code ? 3 : 1; }
  std::vector<int32_t> extents() const;
};

// Makes an array for an image out of a file, whose sizes are tested before they are believed. Its elements are not set.
void create_image(c_data* cell, c_data::e_type type, const std::vector<int32_t>& extents,
                  c_array_desc::e_trailing trailing = c_array_desc::drop_trailing);

// Warns the program when samples of this type can't hold the values of an image that it writes.
void warn_of_loss(const s_arg& a, const c_data* image, c_data::e_type sample);

// An image argument, which must be a numeric array, as bytes: those of the array itself where it has bytes.
class c_image_bytes {
public:
  c_image_bytes(const s_arg& a, int i);
  const uint8_t* data() const { return m_data; }

private:
  std::vector<uint8_t> m_converted;
  const uint8_t* m_data;
};

// 256 colours: the arguments from `first` on, which are three or none, or the colour table of the graphics device.
struct s_palette {
  uint8_t rgb[3][256];

  s_palette() : rgb{} {}
  s_palette(const s_arg& a, int first);
  void store(const s_arg& a, int first) const;
  static void check_count(const s_arg& a, int first);
};

// Calls f, which uses a C library that leaves through `jump` when it fails; false then. Neither f nor what it calls may
// hold anything with a destructor at that time.
template <class F>
bool without_jump(jmp_buf& jump, F&& f) {
  if (setjmp(jump)) return false;
  f();
  return true;
}

}  // namespace tq
