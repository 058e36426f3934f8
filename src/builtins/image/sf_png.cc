// QUERY_PNG, READ_PNG and WRITE_PNG: grey and RGB images and those with a palette in PNG files.
#include <png.h>

#include "builtins/image/tq_image.h"
#include "io/tq_auto_file.h"

namespace tq {

namespace {

// A file and the library's objects for it. The library leaves through `m_jump` when it fails.
class c_png {
public:
  c_png(const std::string& name, bool is_written) : m_file(name, is_written ? "wb" : "rb"), m_is_written(is_written) {
    if (!is_written) {
      // Eight bytes are a whole PNG signature. A shorter file is refused by the same test, and
      // read_header tells the library that these bytes are already consumed.
      png_byte signature[8];
      if (fread(signature, 1, 8, m_file.file) < 8 || png_sig_cmp(signature, 0, 8)) throw c_error(err_png, "check");
    }
    const auto create = is_written ? png_create_write_struct : png_create_read_struct;
    // `this` goes along as the error pointer, from which fail() finds its way back to this object.
    // Warnings are dropped.
    m_png = create(PNG_LIBPNG_VER_STRING, this, fail, [](png_structp, png_const_charp) {});
    if (!m_png) throw c_error(err_png, is_written ? "write struct" : "read struct");
    m_info = png_create_info_struct(m_png);
    if (!m_info) {
      // A constructor that throws gets no destructor call, so the first struct has to be freed
      // here. m_file is a finished member and is cleaned up anyway.
      destroy();
      throw c_error(err_png, "info struct");
    }
  }
  ~c_png() { destroy(); }
  c_png(const c_png&) = delete;

  // Throws the library's own message, or the step where there is one.
  template <class F>
  void run(const char* step, F&& f) {
    // Library calls that can fail belong in here, since fail() jumps to m_jump and that must be
    // set at the time. A jump skips destructors, so `f` should create no objects that need one.
    if (!without_jump(m_jump, f)) throw c_error(err_png, step ? step : m_message);
  }
  void read_header() {
    run("i/o init", [this] {
      png_init_io(m_png, m_file.file);
      // Makes up for the signature that the constructor has read; without it the library would
      // look for it at byte 8.
      png_set_sig_bytes(m_png, 8);
      png_read_info(m_png, m_info);
    });
    // This bit is set for grey with alpha and RGB with alpha. What remains is grey, RGB or a
    // palette, so one or three samples a pixel.
    if (colour() & PNG_COLOR_MASK_ALPHA) throw c_error(err_not_implemented, "images with transparency");
  }
  // These getters have values only after read_header. PNG limits both sizes to 31 bits, so they
  // fit an int.
  int width() const { return int(png_get_image_width(m_png, m_info)); }
  int height() const { return int(png_get_image_height(m_png, m_info)); }
  int colour() const { return png_get_color_type(m_png, m_info); }
  bool has_palette() const { return colour() == PNG_COLOR_TYPE_PALETTE; }
  int bits() const { return png_get_bit_depth(m_png, m_info); }
  // Samples of 1, 2, 4 and 8 bits all take a byte; sf_read_png has the library widen the small
  // ones.
  c_data::e_type sample() const { return bits() == 16 ? c_data::UINT : c_data::BYTE; }

  png_structp m_png = nullptr;
  png_infop m_info = nullptr;
  c_auto_file m_file;

private:
  // The library requires that an error handler doesn't return. The text is copied, cut to 199
  // characters, before the jump, so that run() can still throw it.
  [[noreturn]] static void fail(png_structp png, png_const_charp message) {
    auto* const self = static_cast<c_png*>(png_get_error_ptr(png));
    snprintf(self->m_message, sizeof self->m_message, "%s", message);
    longjmp(self->m_jump, 1);
  }
  // The library's destroy functions differ for reading and writing, and both accept a null m_info,
  // as when the info struct could not be made.
  void destroy() {
    if (m_is_written) png_destroy_write_struct(&m_png, &m_info);
    else png_destroy_read_struct(&m_png, &m_info, nullptr);
  }

  const bool m_is_written;
  jmp_buf m_jump;
  char m_message[200] = "";
};

// The file's first row is the top of the picture, which is the last row of the array unless ORDER is set.
std::vector<png_bytep> rows_of(uint8_t* data, size_t stride, int height, bool as_is) {
  std::vector<png_bytep> rows(height);
  // With 3 rows and no ORDER, rows[0] is data + 2 * stride and rows[2] is data. The pixels never
  // move; only the pointers are reversed.
  for (int y = 0; y < height; ++y) rows[as_is ? y : height - 1 - y] = data + y * stride;
  return rows;
}

}  // namespace

void sf_query_png(const s_arg& a) {
  query_image(a, [](const std::string& name) {
    c_png png(name, false);
    png.read_header();
    const int channels = png.colour() == PNG_COLOR_TYPE_RGB ? 3 : 1;
    return s_image_info{channels, png.width(), png.height(), png.has_palette(), "PNG", png.sample()};
  });
}

TQ_KEYWORDS(sf_read_png, order);
void sf_read_png(const s_arg& a) {
  c_png png(text_arg(a, 0), false);
  png.read_header();
  // Asked before any pixel is read, so that a wrong number of palette arguments costs no decoding.
  if (png.has_palette()) s_palette::check_count(a, 1);
  const s_layout layout(png.colour() == PNG_COLOR_TYPE_RGB, png.width(), png.height());
  const int size = c_data::ms_types[png.sample()].size;
  create_image(a.result, png.sample(), layout.extents());
  // Created outside the run() below, because a jump out of the library would skip the vector's
  // destructor. The stride is in bytes, hence the factor `size`.
  std::vector<png_bytep> rows =
      rows_of(a.result->elems<uint8_t>(), layout.row * size, layout.height, a.key_set(sf_read_png_key::k_order));
  png.run("read", [&] {
    // Palette indices are only spread to a byte each and keep their value, or they would miss
    // their colours. Grey is also scaled to the full range: a 1 bit sample of 1 becomes 255.
    if (png.bits() < 8 && png.has_palette()) png_set_packing(png.m_png);
    else if (png.bits() < 8) png_set_expand_gray_1_2_4_to_8(png.m_png);
    // PNG stores 16 bit samples with the high byte first.
    if (size == 2) png_set_swap(png.m_png);
    png_set_interlace_handling(png.m_png);
    // Fixes the transformations requested above, so they must all come before it.
    png_read_update_info(png.m_png, png.m_info);
    png_read_image(png.m_png, rows.data());
    png_read_end(png.m_png, nullptr);
  });
  if (!png.has_palette() || a.count == 1) return;
  png_colorp colours = nullptr;
  // Stays 0 if the library has no palette to give. A file may also have fewer than 256 colours,
  // and then the other entries keep what s_palette starts with.
  int n = 0;
  png_get_PLTE(png.m_png, png.m_info, &colours, &n);
  s_palette palette;
  for (int i = 0; i < std::min(n, 256); ++i) {
    palette.rgb[0][i] = colours[i].red;
    palette.rgb[1][i] = colours[i].green;
    palette.rgb[2][i] = colours[i].blue;
  }
  palette.store(a, 1);
}

TQ_KEYWORDS(sp_write_png, order);
void sp_write_png(const s_arg& a) {
  // Arguments are read and checked before the file is opened, since opening it for writing empties
  // an existing one.
  const std::string& name = text_arg(a, 0);
  const c_image_bytes bytes(a, 1);
  const s_layout layout(a.args[1], a.args[1]->shape()->ndim == 3);
  const bool has_palette = !layout.code && a.count > 2;
  png_color colours[256];
  if (has_palette) {
    const s_palette palette(a, 2);
    for (int i = 0; i < 256; ++i) colours[i] = {palette.rgb[0][i], palette.rgb[1][i], palette.rgb[2][i]};
  }
  const int type = has_palette ? PNG_COLOR_TYPE_PALETTE : layout.code ? PNG_COLOR_TYPE_RGB : PNG_COLOR_TYPE_GRAY;
  c_png png(name, true);
  std::vector<png_bytep> rows =
      rows_of(const_cast<uint8_t*>(bytes.data()), layout.row, layout.height, a.key_set(sp_write_png_key::k_order));
  // No step is named, so run() throws the message that fail() has kept.
  png.run(nullptr, [&] {
    png_init_io(png.m_png, png.m_file.file);
    png_set_IHDR(png.m_png, png.m_info, layout.width, layout.height, 8, type, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    // The palette has to be set before png_write_info, which writes the chunks that precede the
    // pixels.
    if (has_palette) png_set_PLTE(png.m_png, png.m_info, colours, 256);
    png_write_info(png.m_png, png.m_info);
    png_write_image(png.m_png, rows.data());
    png_write_end(png.m_png, nullptr);
  });
  png.m_file.close();
}

}  // namespace tq
