// QUERY_BMP, READ_BMP and WRITE_BMP: images of 8 bits with a palette and of 24 bits in BMP files.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "builtins/image/tq_image.h"
#include "io/tq_auto_file.h"

namespace tq {

namespace {

// Reads and writes BMP images directly, without a library. Reading and querying start with an
// s_bmp_header, whose fields are fetched at the offsets listed here. Reading then compares the
// file's length with the size it claims, creates the result, takes the palette if the program
// wants it, and decodes plain rows or run lengths. Writing puts header, colours and padded rows
// one after the other. The reading helpers share the position of the open file, so the pixels must
// be sought after the length check and the palette have moved it.
enum {
  at_file_size = 2,
  at_pixels = 10,
  at_header_size = 14,
  at_width = 18,
  at_height = 22,
  at_planes = 26,
  at_bits = 28,
  at_compression = 30,
  at_colours = 46
};

// Both headers at the beginning of a file. Numbers have their least significant byte first. The second one can be
// longer, but in very old files it is shorter and has another layout.
struct s_bmp_header {
  static constexpr int size = 54;
  uint8_t bytes[size] = {'B', 'M'};

  s_bmp_header() = default;
  explicit s_bmp_header(FILE* file) {
    if (fread(bytes, 1, size, file) < size || bytes[0] != 'B' || bytes[1] != 'M' ||
        get<uint32_t>(at_header_size) < size - at_header_size)
      throw c_error(err_internal, "(no BMP file, or a very old one)");
  }
  template <class T>
  T get(int at) const {
    // Offsets such as 18 and 22 are no multiples of 4, so the bytes are copied instead of being
    // read through a cast pointer. The order of bytes is taken as it is, which needs a machine
    // with the least significant byte first.
    T v;
    std::memcpy(&v, bytes + at, sizeof v);
    return v;
  }
  template <class T>
  void set(int at, T v) {
    std::memcpy(bytes + at, &v, sizeof v);
  }
};

// A file stores rows of whole 4 bytes from the bottom up, or from the top down when its height is negative.
int32_t height_of(const s_bmp_header& header) {
  const int32_t stored = header.get<int32_t>(at_height);
  // INT32_MIN has no positive counterpart, so abs would overflow.
  if (stored == 0 || stored == INT32_MIN) throw c_error(err_array_size, 0, 0);
  return std::abs(stored);
}
// Rounds up to a multiple of 4: 5 pixels of 24 bits are 15 bytes, (15 + 3) / 4 * 4 = 16.
int64_t row_bytes(int width, int bits) { return (int64_t(width) * (bits / 8) + 3) / 4 * 4; }

void read_exactly(FILE* file, void* out, size_t n) {
  if (fread(out, 1, n, file) < n) throw c_error(err_read_error, "(file too short)");
}

s_palette read_palette(FILE* file, const s_bmp_header& header) {
  const uint32_t used = header.get<uint32_t>(at_colours);
  // 0 stands for the full table of 256, and larger numbers are cut to what `colours` can hold.
  const int n = used == 0 || used > 256 ? 256 : int(used);
  uint8_t colours[4 * 256];
  // The table follows the second header, whose length varies, so its place is computed from the
  // length stored there.
  if (fseek(file, long(at_header_size + header.get<uint32_t>(at_header_size)), SEEK_SET)) throw c_error(err_read_error);
  read_exactly(file, colours, 4 * n);
  s_palette palette;
  // An entry is blue, green, red and an unused byte, hence 2 - k for channel k.
  for (int i = 0; i < n; ++i)
    for (int k = 0; k < 3; ++k) palette.rgb[k][i] = colours[4 * i + 2 - k];
  return palette;
}

// A file that is too short for its rows is refused before there is memory for them. Two bytes of run lengths stand for
// 255 pixels at most.
void check_length(FILE* file, const s_bmp_header& header, int64_t width, int32_t height, bool has_runs) {
  // Counts the bytes from the first pixel to the end of the file. This leaves the position at the
  // end.
  const int64_t n = fseek(file, 0, SEEK_END) ? 0 : ftell(file) - int64_t(header.get<uint32_t>(at_pixels));
  if (has_runs ? n / 2 * 255 < width * height : n / height < row_bytes(int(width), header.get<uint16_t>(at_bits)))
    throw c_error(err_read_error, "(file too short)");
}

// Pixels of 8 bits as run lengths: a count and a pixel, or 0 and what follows it. Those that are passed over are 0.
void read_runs(FILE* file, int32_t width, int32_t height, uint8_t* pixels) {
  // These codes follow a count of 0. Larger ones, from 3 on, are the number of pixels that follow
  // literally.
  enum { end_of_row, end_of_image, jump };
  std::fill_n(pixels, int64_t(width) * height, 0);
  uint8_t code[2], run[256];
  // A row ends only by a code, never by its width. Pixels past the width are dropped below and
  // don't flow into the next row.
  for (int64_t x = 0, y = 0; y < height;) {
    read_exactly(file, code, 2);
    int n = code[0];
    if (n) {
      std::fill_n(run, n, code[1]);
    } else if (code[1] == end_of_row) {
      x = 0;
      ++y;
    } else if (code[1] == end_of_image) {
      return;
    } else if (code[1] == jump) {
      read_exactly(file, code, 2);
      x += code[0];
      y += code[1];
    } else {
      n = code[1];
      // Literal pixels are padded to an even number of bytes: 5 pixels take 6. The largest count,
      // 255, takes 256, just the size of `run`.
      read_exactly(file, run, size_t(n + n % 2));
    }
    if (x < width && y < height) std::copy_n(run, std::min<int64_t>(width - x, n), pixels + y * width + x);
    x += n;
  }
}

void exchange_red_and_blue(uint8_t* pixels, int n) {
  for (; n > 0; --n, pixels += 3) std::swap(pixels[0], pixels[2]);
}

}  // namespace

void sf_query_bmp(const s_arg& a) {
  query_image(a, [](const std::string& name) {
    // The temporary file stays open until the header has been read, and is closed at the end of
    // this declaration.
    const s_bmp_header header(c_auto_file(name, "rb").file);
    const bool has_palette = header.get<uint16_t>(at_bits) <= 8;
    return s_image_info{has_palette ? 1 : 3, header.get<int32_t>(at_width), height_of(header), has_palette, "BMP"};
  });
}

TQ_KEYWORDS(sf_read_bmp, rgb);
void sf_read_bmp(const s_arg& a) {
  const c_auto_file file(text_arg(a, 0), "rb");
  const s_bmp_header header(file.file);
  const int bits = header.get<uint16_t>(at_bits);
  if (bits != 8 && bits != 24) throw c_error(err_internal, "(neither 8 nor 24 bits)");
  const uint32_t compression = header.get<uint32_t>(at_compression);
  // Run lengths are accepted only for 8 bits and rows from the bottom up, so read_runs needn't
  // turn the image over.
  const bool has_runs = compression == 1 && bits == 8 && header.get<int32_t>(at_height) > 0;
  if (compression && !has_runs) throw c_error(err_internal, "(compressed image)");
  const int32_t width = header.get<int32_t>(at_width), height = height_of(header);
  if (bits == 8) s_palette::check_count(a, 1);

  check_length(file.file, header, width, height, has_runs);
  const s_layout layout(bits == 24, width, height);
  create_image(a.result, c_data::BYTE, layout.extents(), c_array_desc::keep_trailing);
  s_palette palette;
  if (bits == 8 && a.count > 1) palette = read_palette(file.file, header);
  if (fseek(file.file, header.get<uint32_t>(at_pixels), SEEK_SET)) throw c_error(err_read_error);
  if (has_runs) read_runs(file.file, width, height, a.result->elems<uint8_t>());
  std::vector<uint8_t> line(row_bytes(width, bits));
  for (int32_t y = 0; y < height && !has_runs; ++y) {
    read_exactly(file.file, line.data(), line.size());
    if (bits == 24 && a.key_set(sf_read_bmp_key::k_rgb)) exchange_red_and_blue(line.data(), width);
    // In a file from the top down the first row read goes to the end of the array: with height 4,
    // y = 0 is stored as row 3.
    const int64_t row = header.get<int32_t>(at_height) < 0 ? height - 1 - y : y;
    // Copies layout.row bytes, which leaves the padding at the end of `line` behind.
    std::copy_n(line.begin(), layout.row, a.result->elems<uint8_t>() + row * layout.row);
  }
  if (bits == 8 && a.count > 1) palette.store(a, 1);
}

TQ_KEYWORDS(sp_write_bmp, rgb);
void sp_write_bmp(const s_arg& a) {
  const std::string& name = text_arg(a, 0);
  const c_image_bytes bytes(a, 1);
  const s_layout layout(a.args[1], a.args[1]->shape()->ndim == 3);
  const int bits = 8 * layout.channels();
  uint8_t colours[4 * 256] = {};
  if (bits == 8) {
    const s_palette palette(a, 2);
    for (int i = 0; i < 256; ++i)
      for (int k = 0; k < 3; ++k) colours[4 * i + 2 - k] = palette.rgb[k][i];
  }
  // The vector starts as zeros and the rows overwrite only their own part, so the padding is
  // written as 0.
  std::vector<uint8_t> line(row_bytes(layout.width, bits));
  // Pixels begin at 54 + 1024 = 1078 with a palette and at 54 without.
  const int64_t start = s_bmp_header::size + (bits == 8 ? sizeof colours : 0);
  const int64_t size = start + int64_t(line.size()) * layout.height;
  // The header has 32 bits for the size. This is tested before the file is opened, which would
  // empty an existing one.
  if (size > UINT32_MAX) throw c_error(err_too_many_elements);

  // Fields that aren't set stay 0, which means no compression and, for the number of colours, all
  // 256.
  s_bmp_header header;
  header.set(at_file_size, uint32_t(size));
  header.set(at_pixels, uint32_t(start));
  header.set(at_header_size, uint32_t(s_bmp_header::size - at_header_size));
  header.set(at_width, int32_t(layout.width));
  header.set(at_height, int32_t(layout.height));
  header.set(at_planes, uint16_t(1));
  header.set(at_bits, uint16_t(bits));

  c_auto_file file(name, "wb");
  fwrite(header.bytes, 1, s_bmp_header::size, file.file);
  if (bits == 8) fwrite(colours, 1, sizeof colours, file.file);
  // A positive height means from the bottom up, so rows go out in the order of the array.
  for (int y = 0; y < layout.height; ++y) {
    std::copy_n(bytes.data() + y * layout.row, layout.row, line.begin());
    if (bits == 24 && a.key_set(sp_write_bmp_key::k_rgb)) exchange_red_and_blue(line.data(), layout.width);
    fwrite(line.data(), 1, line.size(), file.file);
  }
  file.close();
}

}  // namespace tq
