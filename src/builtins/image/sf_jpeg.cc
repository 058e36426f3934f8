// QUERY_JPEG, READ_JPEG and WRITE_JPEG: grey and colour images in JPEG files.
#include <cstdio>

#include <jpeglib.h>
#include <jerror.h>

#include <algorithm>

#include "builtins/image/tq_image.h"
#include "builtins/tq_excluded.h"
#include "io/tq_auto_file.h"

namespace tq {

namespace {

// The library's manager of errors, which leaves through `jump`. What else it tells is dropped, but for the warning that
// the file has ended too early: the rest of the picture would be grey.
struct s_errors : jpeg_error_mgr {
  jmp_buf jump;
  char message[JMSG_LENGTH_MAX] = "";

  jpeg_error_mgr* init() {
    // Fills in all the handlers, so it must come before those that are replaced below.
    jpeg_std_error(this);
    error_exit = [](j_common_ptr c) {
      auto* const self = static_cast<s_errors*>(c->err);
      // The text is made before the jump, while the library's object still describes the error.
      self->format_message(c, self->message);
      longjmp(self->jump, 1);
    };
    emit_message = [](j_common_ptr c, int level) {
      // Warnings have a negative level, mere traces don't. These two become errors and leave
      // through error_exit.
      if (level < 0 && (c->err->msg_code == JWRN_JPEG_EOF || c->err->msg_code == JWRN_HIT_MARKER))
        c->err->error_exit(c);
    };
    output_message = [](j_common_ptr) {};
    return this;
  }
};

// A file and the library's object for it.
template <class T>
class c_jpeg {
public:
  // Starts as zeros, so that jpeg_destroy has nothing to free if the library never got to create
  // the object. The destructor's body runs before m_file is closed.
  T m_object{};
  c_auto_file m_file;

  // The handlers are set before the object is created, since creating it can already fail.
  c_jpeg(const std::string& name, const char* mode) : m_file(name, mode) { m_object.err = m_errors.init(); }
  ~c_jpeg() { jpeg_destroy(reinterpret_cast<j_common_ptr>(&m_object)); }
  // m_object.err points into this very object, so a copy would refer to the handlers of another.
  c_jpeg(const c_jpeg&) = delete;

  // Calls that can fail in the library belong in here, because error_exit jumps to what is set up
  // for this one call. The jump runs no destructors, so `f` should create no objects that need
  // them.
  template <class F>
  void run(F&& f) {
    if (!without_jump(m_errors.jump, f)) throw c_error(err_jpeg, m_errors.message);
  }

private:
  s_errors m_errors;
};

class c_jpeg_reader : public c_jpeg<jpeg_decompress_struct> {
public:
  // The base is complete when `run` throws, so its destructor still cleans up. After
  // jpeg_start_decompress the output sizes and the number of components are final, and callers
  // rely on them.
  explicit c_jpeg_reader(const std::string& name) : c_jpeg(name, "rb") {
    run([this] {
      jpeg_create_decompress(&m_object);
      jpeg_stdio_src(&m_object, m_file.file);
      jpeg_read_header(&m_object, TRUE);
      m_object.do_fancy_upsampling = FALSE;
      m_object.do_block_smoothing = FALSE;
      jpeg_start_decompress(&m_object);
    });
  }
};

// TRUE as one of its three codes.
int true_key(const s_arg& a, int key) {
  // A key that is missing or has no value counts as 0 and is refused like other codes out of
  // range.
  const int32_t code = int_key(a, key, 0);
  if (code < 1 || code > 3) throw c_error(err_true_dimension);
  return code;
}

}  // namespace

void sf_query_jpeg(const s_arg& a) {
  query_image(a, [](const std::string& name) {
    const c_jpeg_reader jpeg(name);
    const jpeg_decompress_struct& d = jpeg.m_object;
    return s_image_info{d.output_components, int(d.output_width), int(d.output_height), false, "JPEG"};
  });
}

TQ_KEYWORDS(sp_read_jpeg, grayscale, true);
void sp_read_jpeg(const s_arg& a) {
  check_target(a, 1);
  const std::string& name = text_arg(a, 0);
  const bool is_grey = a.key_set(k_grayscale);
  if (is_grey && a.key(sp_read_jpeg_key::k_true)) throw excluded_keys(a, {k_grayscale}, {sp_read_jpeg_key::k_true});
  int code = is_grey ? 0 : a.key(sp_read_jpeg_key::k_true) ? true_key(a, sp_read_jpeg_key::k_true) : 1;

  c_jpeg_reader jpeg(name);
  const int samples = jpeg.m_object.output_components;
  // A grey file gives a two-dimensional image whatever TRUE says.
  if (samples == 1) code = 0;
  else if (samples != 3) throw c_error(err_jpeg, "neither grey nor RGB");
  const s_layout to(code, int(jpeg.m_object.output_width), int(jpeg.m_object.output_height));
  c_data image;
  create_image(&image, c_data::BYTE, to.extents());
  std::vector<uint8_t> line(size_t(to.width) * samples);
  // The library delivers the top row first, and it belongs at the end of the array.
  for (int y = to.height - 1; y >= 0; --y) {
    uint8_t* row = line.data();
    jpeg.run([&] { jpeg_read_scanlines(&jpeg.m_object, &row, 1); });
    uint8_t* out = image.elems<uint8_t>() + y * to.row;
    // Here the samples already lie as the result needs them; the other layouts are filled pixel by
    // pixel.
    if (samples == 1 || code == 1) {
      std::copy(line.begin(), line.end(), out);
    } else {
      for (int x = 0; x < to.width; ++x, row += 3, out += to.pixel) {
        // Weights of 3, 6 and 1 tenths for red, green and blue: 200, 100, 50 give 1250 / 10 = 125.
        if (code == 0) *out = uint8_t((3 * row[0] + 6 * row[1] + row[2]) / 10);
        else
          for (int k = 0; k < 3; ++k) out[k * to.channel] = row[k];
      }
    }
  }
  jpeg.run([&] { jpeg_finish_decompress(&jpeg.m_object); });
  // Put in place only after the library has finished, so an error before that leaves no partial
  // image in the variable.
  a.put(a.args[1], std::move(image));
}

TQ_KEYWORDS(sp_write_jpeg, quality, true);
void sp_write_jpeg(const s_arg& a) {
  const std::string& name = text_arg(a, 0);
  const c_image_bytes bytes(a, 1);
  const int code = a.key_set(sp_write_jpeg_key::k_true) ? true_key(a, sp_write_jpeg_key::k_true) : 0;
  const int32_t quality = a.key_set(k_quality) ? int_key(a, k_quality, 0, 0, 100) : 75;
  const s_layout from(a.args[1], code);

  // Opened once the arguments have been checked, because this empties an existing file.
  c_jpeg<jpeg_compress_struct> jpeg(name, "wb");
  jpeg.run([&] {
    jpeg_compress_struct& c = jpeg.m_object;
    jpeg_create_compress(&c);
    jpeg_stdio_dest(&c, jpeg.m_file.file);
    c.image_width = from.width;
    c.image_height = from.height;
    c.input_components = from.channels();
    c.in_color_space = code ? JCS_RGB : JCS_GRAYSCALE;
    // Chooses its settings by in_color_space, which must be set before. It also sets a quality of
    // its own, so jpeg_set_quality has to come after it.
    jpeg_set_defaults(&c);
    jpeg_set_quality(&c, quality, TRUE);
    jpeg_start_compress(&c, TRUE);
  });
  std::vector<uint8_t> line(size_t(from.width) * from.channels());
  for (int y = from.height - 1; y >= 0; --y) {
    const uint8_t* in = bytes.data() + y * from.row;
    uint8_t* row = line.data();
    // Brings the samples of a pixel together, wherever the layout keeps its channels, as the
    // library wants them side by side.
    for (int x = 0; x < from.width; ++x, in += from.pixel)
      for (int k = 0; k < from.channels(); ++k) *row++ = in[k * from.channel];
    // The loop has moved `row` to the end of the line, so it is set back for the library.
    row = line.data();
    jpeg.run([&] { jpeg_write_scanlines(&jpeg.m_object, &row, 1); });
  }
  // Writes out what the library still holds, and so must come before the file is closed.
  jpeg.run([&] { jpeg_finish_compress(&jpeg.m_object); });
  jpeg.m_file.close();
}

}  // namespace tq
