// QUERY_TIFF, READ_TIFF and WRITE_TIFF: images of 1 to 64 bits a sample in TIFF files. Their rows keep the file's
// order: the first one is the top of the picture.
#include <fcntl.h>
#include <sys/stat.h>
#include <tiffio.h>

#include <algorithm>
#include <array>
#include <ctime>
#include <memory>
#include <optional>

#include "builtins/image/tq_image.h"
#include "builtins/tq_holds.h"
#include "host/tq_late_library.h"

namespace tq {

namespace {

c_late_library library(tiff_file);
TQ_LATE(library, TIFFClose);
TQ_LATE(library, TIFFFileno);
TQ_LATE(library, TIFFGetField);
TQ_LATE(library, TIFFGetFieldDefaulted);
TQ_LATE(library, TIFFIsTiled);
TQ_LATE(library, TIFFLastDirectory);
TQ_LATE(library, TIFFNumberOfDirectories);
TQ_LATE(library, TIFFNumberOfStrips);
TQ_LATE(library, TIFFOpen);
TQ_LATE(library, TIFFReadDirectory);
TQ_LATE(library, TIFFReadEncodedStrip);
TQ_LATE(library, TIFFSetDirectory);
TQ_LATE(library, TIFFSetErrorHandler);
TQ_LATE(library, TIFFSetField);
TQ_LATE(library, TIFFSetWarningHandler);
TQ_LATE(library, TIFFWriteDirectory);
TQ_LATE(library, TIFFWriteEncodedStrip);

// Closes the file on every way out, also when an error is thrown halfway.
struct s_close {
  void operator()(TIFF* tif) const { TIFFClose(tif); }
};
using c_tiff = std::unique_ptr<TIFF, s_close>;

c_tiff open_tiff(const std::string& name, const char* mode) {
  TIFFSetErrorHandler(nullptr);  // the errors are reported here, the warnings by nobody
  TIFFSetWarningHandler(nullptr);
  TIFF* const tif = TIFFOpen(name.c_str(), mode);
  if (!tif) throw c_error(err_tiff, "open");
  return c_tiff(tif);
}

// The library walks to a page through all before it. So that programs can read page by page, the file stays open for
// the next one: until its last page, a change, or the next file.
class c_pages {
public:
  c_tiff open(const std::string& name, int32_t index) {
    // Taken out of the member first: if anything below throws, the file is closed and no stale one
    // is left for the next call.
    c_tiff tif = std::move(m_tif);
    // Read before the file is opened, so a change in between shows as a difference at the next
    // call.
    const t_version present = version(name);
    bool is_found;
    // Device and inode stand for the name, so another file under the same name is noticed too.
    // Only the directly following page can be had by one step forward.
    if (tif && index == m_index + 1 && present == m_version) {
      is_found = TIFFReadDirectory(tif.get());
    } else {
      tif = open_tiff(name, "rm");
      m_version.reset();
      // A file changed at second 100 is trusted from second 102 on. Before that m_version stays
      // empty, and keep() will close the file.
      if (present[2] < time(nullptr) - 1) m_version = present;  // else a further change might not show
      // Opening already reads the first page, so index 0 needs no step. Where tdir_t has 16 bits,
      // the range test stops 70000 from wrapping round to page 4464.
      is_found = !index || (std::in_range<tdir_t>(index) && TIFFSetDirectory(tif.get(), tdir_t(index)));
    }
    if (!is_found) throw c_error(err_tiff, "directory read failed");
    m_index = index;
    return tif;
  }
  void keep(c_tiff tif) {
    // Returning here closes the file, as `tif` is owned by this call. The first page is never
    // kept, so a program that reads only that one leaves nothing open.
    if (!m_index || !m_version || TIFFLastDirectory(tif.get())) return;
    // The file may stay open for long, and programs started meanwhile should not inherit it.
    fcntl(TIFFFileno(tif.get()), F_SETFD, FD_CLOEXEC);
    m_tif = std::move(tif);
  }

private:
  using t_version = std::array<int64_t, 4>;  // its device and number, seconds and their parts of its last change
  static t_version version(const std::string& name) {
    struct stat file = {};
    stat(name.c_str(), &file);
    return {int64_t(file.st_dev), int64_t(file.st_ino), file.st_ctim.tv_sec, file.st_ctim.tv_nsec};
  }

  c_tiff m_tif;
  // Empty when the file must not be kept.
  std::optional<t_version> m_version;
  // The page that open() gave last, whether or not its file was kept.
  int32_t m_index = 0;
};

struct s_header {
  // TIFFGetField leaves a variable alone when the tag is absent, so these initial values are the
  // defaults. A missing size stays 0 and is caught by check_size.
  uint32_t width = 0, height = 0;
  uint16_t format = 1, samples = 0, bits = 0, planar = PLANARCONFIG_CONTIG, photometric = 0;

  explicit s_header(TIFF* tif) {
    TIFFGetField(tif, TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(tif, TIFFTAG_IMAGELENGTH, &height);
    TIFFGetField(tif, TIFFTAG_SAMPLEFORMAT, &format);
    TIFFGetFieldDefaulted(tif, TIFFTAG_SAMPLESPERPIXEL, &samples);
    TIFFGetFieldDefaulted(tif, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetField(tif, TIFFTAG_PLANARCONFIG, &planar);
    // JPEG pictures hold brightness and hue; the library turns them into colours when it is asked to.
    uint16_t scheme = 0;
    // Creating a header can change how `tif` decodes, so it has to happen before strips are read.
    TIFFGetField(tif, TIFFTAG_COMPRESSION, &scheme);
    TIFFGetField(tif, TIFFTAG_PHOTOMETRIC, &photometric);
    if (scheme == COMPRESSION_JPEG && photometric == PHOTOMETRIC_YCBCR)
      TIFFSetField(tif, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
  }
  // Only these pairs can be read; 1 bit samples get a whole byte. A known format with other bits,
  // such as 12, fails as "bps", an unknown format as "sample".
  c_data::e_type type() const {
    static constexpr struct {
      int format, bits;
      c_data::e_type type;
    } types[] = {{1, 1, c_data::BYTE},   {1, 8, c_data::BYTE},   {1, 16, c_data::UINT}, {1, 32, c_data::ULONG},
                 {2, 1, c_data::SBYTE},  {2, 8, c_data::SBYTE},  {2, 16, c_data::INT},  {2, 32, c_data::LONG},
                 {3, 32, c_data::FLOAT}, {3, 64, c_data::DOUBLE}};
    for (const auto& t : types)
      if (t.format == format && t.bits == bits) return t.type;
    throw c_error(err_tiff, format >= 1 && format <= 3 ? "bps" : "sample");
  }
  // Of packed samples only whole bytes count.
  void check_size() const {
    if (!width || !height || !samples || (bits == 1 && uint64_t(width) * height * samples < 8))
      throw c_error(err_tiff, "size");
    // The sizes become int32_t extents, so callers check before they convert them.
    if (width > INT32_MAX || height > INT32_MAX) throw c_error(err_too_many_elements);
  }
};

// Reads one strip after the other into `rows`, each as many bytes as `size` has left. A plane has its own strips.
void read_plane(TIFF* tif, int plane, int planes, uint8_t* rows, int64_t size) {
  // With 12 strips and 3 planes each plane has 4, and plane 2 begins at strip 8.
  const uint32_t strips = TIFFNumberOfStrips(tif) / planes;
  for (uint32_t s = 0; s < strips && size > 0; ++s) {
    // `size` also bounds what the library may write, so a last strip padded with extra rows can't
    // run past the buffer.
    const tmsize_t got = TIFFReadEncodedStrip(tif, plane * strips + s, rows, size);
    if (got <= 0) throw c_error(err_tiff, "read");
    rows += got;
    size -= got;
  }
  // The strips ended too early. Without this the rest of the buffer would pass for pixels.
  if (size > 0) throw c_error(err_tiff, "read");
}

// A sample for each bit. Each row begins with a whole byte.
void unpack(const std::vector<uint8_t>& packed, int64_t per_row, int64_t rows, uint8_t* out) {
  // Rounded up to bytes: 10 samples take 2, and the last 6 bits are skipped. The first sample is
  // the highest bit.
  const int64_t stride = (per_row + 7) / 8;
  for (int64_t y = 0; y < rows; ++y)
    for (int64_t i = 0; i < per_row; ++i) *out++ = packed[y * stride + i / 8] >> (7 - i % 8) & 1;
}

void read_samples(TIFF* tif, const s_header& h, int plane, int planes, uint8_t* out) {
  // Separate planes hold one sample a pixel, otherwise all samples of a pixel lie side by side.
  const int64_t per_row = int64_t(h.width) * (planes > 1 ? 1 : h.samples);
  // type() must have accepted the header before: then anything above 1 bit is a multiple of 8 and
  // the division is exact.
  if (h.bits > 1) return read_plane(tif, plane, planes, out, per_row * h.height * (h.bits / 8));
  std::vector<uint8_t> packed((per_row + 7) / 8 * h.height);
  read_plane(tif, plane, planes, packed.data(), int64_t(packed.size()));
  unpack(packed, per_row, h.height, out);
}

}  // namespace

void sf_query_tiff(const s_arg& a) {
  query_image(a, [](const std::string& name) {
    const c_tiff tif = open_tiff(name, "rm");
    const s_header h(tif.get());
    h.check_size();
    return s_image_info{h.samples, int(h.width), int(h.height), h.photometric == PHOTOMETRIC_PALETTE, "TIFF", h.type(),
                        int(TIFFNumberOfDirectories(tif.get()))};
  });
}

static void read_page(TIFF* tif, c_data* result) {
  const s_header h(tif);
  // Settles that the samples are supported before check_size and the allocation.
  const c_data::e_type type = h.type();
  h.check_size();
  if (TIFFIsTiled(tif)) throw c_error(err_tiff, "the image is stored in tiles, which can't be read");
  std::vector<int32_t> extents{int32_t(h.width), int32_t(h.height)};
  // Samples become the first and fastest running dimension, as they lie in an interleaved file.
  if (h.samples > 1) extents.insert(extents.begin(), h.samples);
  create_image(result, type, extents);
  uint8_t* const out = result->elems<uint8_t>();
  // With a single sample the planar setting makes no difference. Such data goes straight into the
  // result.
  if (h.samples == 1 || h.planar != PLANARCONFIG_SEPARATE) return read_samples(tif, h, 0, 1, out);

  const int size = c_data::ms_types[type].size;
  const int64_t pixels = int64_t(h.width) * h.height;
  // Reused for each plane, whose samples are then dealt out. With 3 samples of 2 bytes, pixel 2 of
  // plane 1 goes to byte (2 * 3 + 1) * 2 = 14.
  const std::unique_ptr<uint8_t[]> plane(new uint8_t[pixels * size]);
  for (int k = 0; k < h.samples; ++k) {
    read_samples(tif, h, k, h.samples, plane.get());
    for (int64_t i = 0; i < pixels; ++i) std::copy_n(&plane[i * size], size, out + (i * h.samples + k) * size);
  }
}

TQ_KEYWORDS(sf_read_tiff, channels, image_index, interleave);
void sf_read_tiff(const s_arg& a) {
  // Lives from one call to the next, which is what lets a loop over the pages go on in the open
  // file.
  static c_pages pages;
  const std::string& name = text_arg(a, 0);
  const int32_t index = int_key(a, k_image_index, 0);
  if (index < 0) throw c_error(err_range, s_arg::key_pos(k_image_index));
  c_tiff tif = pages.open(name, index);
  // If this throws, `tif` is closed and never reaches keep(), so the next call opens the file
  // afresh.
  read_page(tif.get(), a.result);
  pages.keep(std::move(tif));
}

TQ_KEYWORDS(sp_write_tiff, compression, float, long, short, xresol, yresol);

namespace {

struct s_sample {
  c_data::e_type type;
  c_data::e_type same;  // as large, with a sign where there is one
  int format;
};

uint16_t compression(const s_arg& a) {
  static constexpr uint16_t codes[] = {COMPRESSION_NONE, COMPRESSION_LZW, COMPRESSION_PACKBITS, COMPRESSION_JPEG,
                                       COMPRESSION_DEFLATE};
  // The limits 0 and 4 are the ends of the table and must change with it.
  return codes[int_key(a, k_compression, 0, 0, 4)];
}

double resolution(const s_arg& a, int key) {
  const double per_inch = double_key(a, key, 100);
  // The negation also refuses NaN, for which both comparisons are false.
  if (!(per_inch >= 0 && per_inch <= INT32_MAX)) throw c_error(err_range, s_arg::key_pos(key));
  return per_inch;
}

}  // namespace

void sp_write_tiff(const s_arg& a) {
  const std::string& name = text_arg(a, 0);
  const c_data* image = a.args[1];
  image->check_array(s_arg::pos(1));
  image->check_num(s_arg::pos(1));
  const c_array_desc& shape = *image->shape();
  if (shape.ndim != 2 && shape.ndim != 3) throw c_error(err_invalid_dimension, s_arg::pos(1), int(shape.ndim));
  const int samples = shape.ndim == 3 ? shape.extent(0) : 1;
  // The tag for samples per pixel has only 16 bits.
  if (samples > UINT16_MAX) throw c_error(err_invalid_dimension, s_arg::pos(1), samples);
  // Counted from the end, so that the samples in front of a three-dimensional image don't matter.
  const int32_t width = shape.extent(shape.ndim - 2), height = shape.extent(shape.ndim - 1);

  const uint16_t scheme = compression(a);
  // What is written when none of the three keywords is chosen.
  s_sample sample{c_data::BYTE, c_data::SBYTE, SAMPLEFORMAT_UINT};
  switch (chosen_key(a, {k_short, k_long, k_float})) {
    case k_short: sample = {c_data::UINT, c_data::INT, SAMPLEFORMAT_UINT}; break;
    case k_long: sample = {c_data::ULONG, c_data::LONG, SAMPLEFORMAT_UINT}; break;
    case k_float: sample = {c_data::FLOAT, c_data::FLOAT, SAMPLEFORMAT_IEEEFP}; break;
  }
  // An INT image with SHORT counts as the same: its bytes can be written directly, and -5 in it
  // makes the file signed. A LONG image without keywords is converted to bytes, and a loss is left
  // to the warning.
  const bool is_same = image->type == sample.type || image->type == sample.same;  // and written as it is
  // Only negative values make a file of signed samples, which some programs can't read. Bytes are for them, unless the
  // image has signed ones.
  if ((is_same || sample.type != c_data::BYTE) && !holds_all(sample.type, image) && holds_all(sample.same, image))
    sample = {sample.same, sample.same, SAMPLEFORMAT_INT};
  if (!is_same) warn_of_loss(a, image, sample.type);
  const double x_resolution = resolution(a, k_xresol), y_resolution = resolution(a, k_yresol);

  // Strips of about 64000 bytes; JPEG takes eight rows at a time.
  const int size = c_data::ms_types[sample.type].size;
  const int64_t row_elements = int64_t(width) * samples, row_bytes = row_elements * size;
  // Rows of 1500 bytes give 43 a strip, 40 for JPEG, or the whole height if that is less. Rows
  // above 64000 bytes get a strip each.
  int64_t strip_rows = 64000 / row_bytes + 1;
  if (scheme == COMPRESSION_JPEG) strip_rows = std::max<int64_t>(strip_rows / 8 * 8, 8);
  strip_rows = std::min<int64_t>(strip_rows, height);
  // Also keeps the number of elements in a strip within the int that the conversion below takes.
  if (strip_rows * row_bytes > INT32_MAX) throw c_error(err_too_many_elements);
  // Room for one strip, filled again for each; empty when the image is written as it is.
  std::vector<uint8_t> converted(is_same ? 0 : strip_rows * row_bytes);

  // Everything that can be refused has been by now, as mode "w" empties an existing file.
  const c_tiff file = open_tiff(name, "w");
  TIFF* const tif = file.get();
  // TIFFSetField takes variable arguments and can't convert them, so each must be passed in the
  // type that the library reads for its tag. All tags are set before the first strip is written.
  TIFFSetField(tif, TIFFTAG_IMAGEWIDTH, uint32_t(width));
  TIFFSetField(tif, TIFFTAG_IMAGELENGTH, uint32_t(height));
  TIFFSetField(tif, TIFFTAG_COMPRESSION, scheme);
  TIFFSetField(tif, TIFFTAG_ROWSPERSTRIP, uint32_t(strip_rows));
  TIFFSetField(tif, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  TIFFSetField(tif, TIFFTAG_PHOTOMETRIC, samples == 1 ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB);
  TIFFSetField(tif, TIFFTAG_SAMPLEFORMAT, sample.format);
  TIFFSetField(tif, TIFFTAG_SAMPLESPERPIXEL, samples);
  TIFFSetField(tif, TIFFTAG_BITSPERSAMPLE, 8 * size);
  TIFFSetField(tif, TIFFTAG_XRESOLUTION, x_resolution);
  TIFFSetField(tif, TIFFTAG_YRESOLUTION, y_resolution);
  TIFFSetField(tif, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);

  const int source_size = c_data::ms_types[image->type].size;
  for (int64_t row = 0; row < height; row += strip_rows) {
    // The last strip may be shorter: 100 rows in strips of 43 make 43, 43 and 14.
    const int64_t rows = std::min<int64_t>(strip_rows, height - row);
    // Steps by the size of the image's own type, which can differ from that of the samples in the
    // file.
    auto* source = const_cast<uint8_t*>(image->elems<uint8_t>()) + row * row_elements * source_size;
    if (!is_same) {
      c_data::cvt(int(rows * row_elements), image->type, 0, source, sample.type, 0, converted.data());
      source = converted.data();
    }
    if (TIFFWriteEncodedStrip(tif, uint32_t(row / strip_rows), source, rows * row_bytes) <= 0)
      throw c_error(err_tiff, "write");
  }
  // Called here because TIFFClose returns nothing, and a failure to write the tags would go
  // unnoticed.
  if (!TIFFWriteDirectory(tif)) throw c_error(err_write_error, name);
}

}  // namespace tq
