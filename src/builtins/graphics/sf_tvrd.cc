// TVRD: reads an image back from the device.
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sf_tvrd, channel, order, true);

namespace {

int read_limited(const c_data* v, int position, int low, int high) {
  v->check_scalar(position);
  v->check_num(position);
  const int n = v->cvt_i4();
  if (n < low || n > high) throw c_error(err_range, position);
  return n;
}

// The rows of a picture, lowest first, in the order that was asked for: from the top, and with the colours of a pixel
// side by side (1), or each row (2) or picture (3) of one colour in one piece.
void arrange(const uint8_t* from, int nx, int ny, bool from_top, int true_color, uint8_t* to) {
  // From one column, row and colour to the next.
  const int64_t colors = true_color ? 3 : 1, column = true_color > 1 ? 1 : colors;
  const int64_t row = true_color == 3 ? nx : colors * nx;
  const int64_t color = true_color == 3 ? int64_t(nx) * ny : true_color == 2 ? nx : 1;
  for (int y = 0; y < ny; ++y) {
    uint8_t* const line = to + (from_top ? ny - 1 - y : y) * row;
    for (int x = 0; x < nx; ++x)
      for (int64_t c = 0; c < colors; ++c) line[x * column + c * color] = *from++;
  }
}

}  // namespace

void sf_tvrd(const s_arg& a) {
  c_device& device = *a.session->graphics->device;
  if (device.m_kind == c_device::file) throw c_error(err_device_operation);  // before init opens the file
  device.prepare();
  device.init();
  int place[2] = {0, 0}, size[2] = {device.m_x_size, device.m_y_size};
  for (int k = 0; k < 2; ++k) {
    if (a.arg(k)) place[k] = read_limited(a.arg(k), s_arg::pos(k), 0, size[k] - 1);
    size[k] -= place[k];
    if (a.arg(k + 2)) size[k] = read_limited(a.arg(k + 2), s_arg::pos(k + 2), 1, size[k]);
  }
  int channel = *sysvar<int32_t>("P", "CHANNEL"), true_color = 0;
  if (a.arg(4)) channel = a.arg(4)->cvt_i4();
  if (const c_data* v = a.key(k_true)) {
    v->check_scalar(s_arg::key_pos(k_true));
    true_color = v->cvt_i4();
    if (true_color < 0 || true_color > 3) throw c_error(err_true_dimension);
  }
  if (a.key(k_channel)) channel = read_limited(a.key(k_channel), s_arg::key_pos(k_channel), 0, 3);
  if (channel < 0 || channel > 3) throw c_error(err_range, a.arg(4) ? s_arg::pos(4) : 0);

  const auto [nx, ny] = size;
  const int shapes[4][3] = {{nx, ny, 1}, {3, nx, ny}, {nx, 3, ny}, {nx, ny, 3}};
  c_data image;
  image.create_array(c_data::BYTE, true_color ? 3 : 2, shapes[true_color], c_data::no_zero);
  device.get_image(place[0], place[1], nx, ny, true_color, channel, image.elems<uint8_t>());
  if (true_color < 2 && !a.key_set(k_order)) return a.result->move(&image);
  a.result->create_array(c_data::BYTE, true_color ? 3 : 2, shapes[true_color], c_data::no_zero);
  arrange(image.elems<uint8_t>(), nx, ny, a.key_set(k_order), true_color, a.result->elems<uint8_t>());
}

}  // namespace tq
