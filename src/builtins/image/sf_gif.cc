// QUERY_GIF, READ_GIF and WRITE_GIF: the first image of GIF files, whose pixels are indices into a table of colours.
#include <fcntl.h>
#include <gif_lib.h>

#include <algorithm>
#include <memory>

#include "builtins/image/tq_image.h"

namespace tq {

namespace {

// Reads and writes GIF images through giflib, turning its failures into errors that name the step.
// c_gif_reader opens a file and moves on to its first image, which is enough for a query; reading
// goes on to fetch the rows and the colours. Writing prepares pixels and colours first, then opens
// the file and calls the library in the order of the format: screen, image, rows, end. Rows are
// turned over both ways, because the format begins at the top and the arrays at the bottom.
void check(bool is_done, const char* step) {
  if (!is_done) throw c_error(err_gif, step);
}

// Also closes the file when the constructor of c_gif_reader throws halfway, as its member m_gif is
// complete by then.
struct s_close {
  void operator()(GifFileType* gif) const { DGifCloseFile(gif, nullptr); }
};

// The file, read up to its first image.
class c_gif_reader {
public:
  explicit c_gif_reader(const std::string& name) : m_gif(DGifOpenFileName(name.c_str(), nullptr)) {
    check(m_gif != nullptr, "open");
    for (GifRecordType type = UNDEFINED_RECORD_TYPE; type != IMAGE_DESC_RECORD_TYPE;) {
      check(DGifGetRecordType(m_gif.get(), &type), "record type");
      // The record that ends the file is refused too, so a file without an image is an error and
      // the loop can't run past the end.
      check(type == EXTENSION_RECORD_TYPE || type == IMAGE_DESC_RECORD_TYPE, "record");
      if (type == EXTENSION_RECORD_TYPE) skip_extension();
    }
    check(DGifGetImageDesc(m_gif.get()), "header");
  }
  GifFileType* operator->() const { return m_gif.get(); }
  GifFileType* get() const { return m_gif.get(); }

private:
  // An extension is a chain of blocks that ends with a null one. The whole chain must be consumed
  // before the next record type can be read.
  void skip_extension() {
    int code;
    GifByteType* block;
    bool is_done = DGifGetExtension(m_gif.get(), &code, &block);
    while (is_done && block) is_done = DGifGetExtensionNext(m_gif.get(), &block);
    check(is_done, "extension");
  }

  std::unique_ptr<GifFileType, s_close> m_gif;
};

}  // namespace

void sf_query_gif(const s_arg& a) {
  query_image(a, [](const std::string& name) {
    const c_gif_reader gif(name);
    return s_image_info{1, gif->SWidth, gif->SHeight, true, "GIF"};
  });
}

void sp_read_gif(const s_arg& a) {
  for (int i = 1; i < a.count; ++i) check_target(a, i);
  const std::string& name = text_arg(a, 0);
  s_palette::check_count(a, 2);
  const c_gif_reader gif(name);
  const int width = gif->SWidth, height = gif->SHeight;
  // The rows below are placed by the size of the screen, so a smaller or shifted-in image wouldn't
  // fit this scheme.
  check(gif->Image.Width == width && gif->Image.Height == height, "the first image has another size than the screen");
  c_data image;
  create_image(&image, c_data::BYTE, {width, height});

  // An interlaced file has every eighth row first, then those between.
  struct s_pass {
    int first, step;
  };
  // With 10 rows the passes deliver 0 and 8, then 4, then 2 and 6, then 1, 3, 5, 7 and 9.
  static constexpr s_pass plain[] = {{0, 1}}, interlaced[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
  const s_pass* pass = gif->Image.Interlace ? interlaced : plain;
  for (const s_pass* const end = gif->Image.Interlace ? std::end(interlaced) : std::end(plain); pass != end; ++pass)
    for (int y = pass->first; y < height; y += pass->step)
      check(DGifGetLine(gif.get(), image.elems<uint8_t>() + int64_t(height - 1 - y) * width, width), "line read");

  // The image is handed over after its last row has been read, so an error on the way doesn't
  // replace the variable with half a picture.
  a.put(a.args[1], std::move(image));
  if (a.count <= 2) return;
  const ColorMapObject* const map = gif->SColorMap;
  if (!map) {
    // Subscripts 2 to 4 are used without another look at a.count and so rely on check_count above.
    for (int i = 2; i < 5; ++i) a.args[i]->reset();
    return;
  }
  s_palette palette;
  for (int i = 0; i < std::min(map->ColorCount, 256); ++i) {
    palette.rgb[0][i] = map->Colors[i].Red;
    palette.rgb[1][i] = map->Colors[i].Green;
    palette.rgb[2][i] = map->Colors[i].Blue;
  }
  palette.store(a, 2);
}

void sp_write_gif(const s_arg& a) {
  const std::string& name = text_arg(a, 0);
  const c_image_bytes bytes(a, 1);
  const s_layout size(a.args[1], 0);
  const s_palette palette(a, 2);
  // The format stores width and height in 16 bits. The test comes before the existing file is
  // emptied.
  check(size.width <= UINT16_MAX && size.height <= UINT16_MAX, "screen desc");
  GifColorType colours[256];
  for (int i = 0; i < 256; ++i) colours[i] = {palette.rgb[0][i], palette.rgb[1][i], palette.rgb[2][i]};

  struct s_end {
    void operator()(GifFileType* gif) const { EGifCloseFile(gif, nullptr); }
  };
  // The library itself would make a file that others can't read.
  const int fd = open(name.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0666);
  check(fd >= 0, "open");
  std::unique_ptr<GifFileType, s_end> gif(EGifOpenFileHandle(fd, nullptr));
  check(gif != nullptr, "open");
  const std::unique_ptr<ColorMapObject, decltype(&GifFreeMapObject)> map(GifMakeMapObject(256, colours),
                                                                         GifFreeMapObject);
  check(EGifPutScreenDesc(gif.get(), size.width, size.height, 8, 0, map.get()), "screen desc");
  // No interlacing and no colours of its own: the image uses the table of the screen.
  check(EGifPutImageDesc(gif.get(), 0, 0, size.width, size.height, false, nullptr), "image desc");
  std::vector<uint8_t> line(size.width);
  for (int y = size.height - 1; y >= 0; --y) {
    std::copy_n(bytes.data() + y * size.row, size.width, line.begin());  // the library may change it
    check(EGifPutLine(gif.get(), line.data(), size.width), "line write");
  }
  // release() keeps the deleter from closing a second time. Closing here, not in the deleter, lets
  // a failure be reported.
  if (!EGifCloseFile(gif.release(), nullptr)) throw c_error(err_write_error, name);
}

}  // namespace tq
