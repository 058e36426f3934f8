// DEVICE: settings of the current graphics device and questions to it. What a keyword means is the device's matter.
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "session/tq_system.h"

namespace tq {

TQ_KEYWORDS(sp_device, bits, centimeters, close_file, color, copy, decomposed, encapsulated, filename, get_decomposed,
            get_graphics_function, get_screen_size, get_visual_depth, get_visual_name, get_window_position, inches,
            landscape, portrait, retain, set_graphics_function, set_resolution, true_color, window_state, xoffset,
            xsize, yoffset, ysize, z_buffering);
static_assert(int(k_z_buffering) == c_device::Z_BUFFERING);  // c_device::e_key has the order of the list

// 1 for each window or pixmap that there is.
static void window_state(const s_arg& a) {
  c_data* out = a.key(c_device::WINDOW_STATE);
  if (!out) return;
  constexpr int n = 65;
  c_data state;
  state.create_vector(c_data::BYTE, n, c_data::zero);
  for (int i = 0; i < n; ++i) state.elems<uint8_t>()[i] = a.session->graphics->drawables.find(i) >= 0;
  s_arg::put(out, std::move(state));
}

static void copy(const s_arg& a, c_device& device) {
  c_data* areas = a.key(c_device::COPY);
  if (!areas) return;
  const int position = s_arg::key_pos(c_device::COPY);
  areas->check_array(position);
  areas->check_pod(position);
  if (areas->nelem() < 6 || areas->nelem() > 7) throw c_error(err_invalid_size, position, areas->nelem());
  device.param(c_device::COPY, areas);
}

void sp_device(const s_arg& a) {
  c_device& device = *a.session->graphics->device;
  copy(a, device);
  device.m_filename = text_key(a, c_device::FILENAME, device.m_filename);
  for (const c_device::e_key key :
       {c_device::GET_GRAPHICS_FUNCTION, c_device::GET_DECOMPOSED, c_device::GET_SCREEN_SIZE,
        c_device::GET_WINDOW_POSITION, c_device::GET_VISUAL_DEPTH, c_device::GET_VISUAL_NAME})
    if (a.key(key)) device.param(key, a.key(key));
  window_state(a);
  if (a.key_set(c_device::CLOSE_FILE)) device.param(c_device::CLOSE_FILE, nullptr);
  for (const c_device::e_key key :
       {c_device::DECOMPOSED, c_device::ENCAPSULATED, c_device::CENTIMETERS, c_device::INCHES, c_device::RETAIN,
        c_device::LANDSCAPE, c_device::PORTRAIT, c_device::XOFFSET, c_device::YOFFSET, c_device::XSIZE, c_device::YSIZE,
        c_device::SET_GRAPHICS_FUNCTION}) {
    c_data* value = a.key(key);
    if (!value) continue;
    value->check_scalar(s_arg::key_pos(key));
    value->check_num(s_arg::key_pos(key));
    device.param(key, value);
  }
  for (const c_device::e_key key : {c_device::SET_RESOLUTION, c_device::Z_BUFFERING})
    if (a.key(key)) device.param(key, a.key(key));
}

}  // namespace tq
