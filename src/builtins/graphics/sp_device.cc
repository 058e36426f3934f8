// DEVICE: settings of the current graphics device and questions to it. What a keyword means is the device's matter.
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "session/tq_session.h"

namespace tq {

// Hands the keywords to the current device in a fixed order, whatever their order in the call.
// Areas are copied first, then the file name is taken over, questions are answered, the file is
// closed if asked, and settings are made last. So get_decomposed is asked before decomposed is set
// by the same call.
TQ_KEYWORDS(sp_device, TQ_DEVICE_KEYWORDS);

// 1 for each window or pixmap that there is.
static void window_state(const s_arg& a) {
  c_data* out = a.key(device_key::window_state);
  if (!out) return;
  constexpr int n = 65;
  c_data state;
  state.create_vector(c_data::BYTE, n, c_data::zero);
  // A negative result of find means that there is no such drawable; the numbers 0 to 64 are asked
  // for.
  for (int i = 0; i < n; ++i) state.elems<uint8_t>()[i] = a.session->graphics->drawables.find(i) >= 0;
  s_arg::put(out, std::move(state));
}

static void copy(const s_arg& a, c_device& device) {
  c_data* areas = a.key(device_key::copy);
  if (!areas) return;
  const int position = s_arg::key_pos(device_key::copy);
  areas->check_array(position);
  areas->check_pod(position);
  // Six or seven numbers are let through, so the device can count on the first six.
  if (areas->nelem() < 6 || areas->nelem() > 7) throw c_error(err_invalid_size, position, areas->nelem());
  device.param(device_key::copy, areas);
}

void sp_device(const s_arg& a) {
  c_device& device = *a.session->graphics->device;
  copy(a, device);
  // The present name is the default, so a call without the keyword keeps it.
  device.m_filename = text_key(a, device_key::filename, device.m_filename);
  device.begin_settings(a.key(device_key::filename), a.key(device_key::xsize) || a.key(device_key::ysize));
  for (const c_device::e_key key :
       {device_key::get_graphics_function, device_key::get_decomposed, device_key::get_screen_size,
        device_key::get_window_position, device_key::get_visual_depth, device_key::get_visual_name}) {
    c_data* const target = a.key(key);
    // A constant cannot receive an answer, so the question is skipped without an error.
    if (!target || target->segment == c_data::seg_const) continue;
    c_machine::check_output(target);
    device.param(key, target);
  }
  window_state(a);
  if (a.key_set(device_key::close_file)) device.param(device_key::close_file, nullptr);
  // The units, centimeters and inches, reach the device ahead of the offsets and sizes.
  for (const c_device::e_key key :
       {device_key::decomposed, device_key::encapsulated, device_key::centimeters, device_key::inches,
        device_key::retain, device_key::landscape, device_key::portrait, device_key::xoffset, device_key::yoffset,
        device_key::xsize, device_key::ysize, device_key::set_graphics_function}) {
    c_data* value = a.key(key);
    // Only a missing keyword is skipped; a value of 0 is passed on, so that decomposed=0 has its
    // effect.
    if (!value) continue;
    value->check_scalar(s_arg::key_pos(key));
    value->check_num(s_arg::key_pos(key));
    device.param(key, value);
  }
  // These two are passed on without the scalar check above, so judging their values is left to the
  // device.
  for (const c_device::e_key key : {device_key::set_resolution, device_key::z_buffering})
    if (a.key(key)) device.param(key, a.key(key));
}

}  // namespace tq
