// The choice of the graphics device, and the registry of windows as far as it needs no window toolkit.
#include "graphics/tq_graphics.h"

#include <algorithm>

#include "session/tq_session.h"

namespace tq {

// Keeps what the program wanted for an axis apart from what was last drawn, which is what TYPE and
// CRANGE hold. The remembered value counts only while those variables still show the drawn one, so
// a value the program sets itself wins. Devices are made on demand and kept, and the window list
// carries each change of the current window into !D.
void* sysvar_field(const char* variable, const char* field) { return g_session->get_sysvar_field(variable, field); }

c_graphics::c_graphics() {
  constexpr int one_plot[] = {0, 1, 1, 1, 0};
  std::copy_n(one_plot, 5, c_device::ms_last_multi);
}

c_graphics::~c_graphics() { drawables.list.clear(); }  // before the device that draws on them

static std::pair<double, double> scaling(c_device::e_axis axis) {
  const double* const s = sysvar<double>(axis_names[axis], "S");
  return {s[0], s[1]};
}

int c_graphics::axis_type(c_device::e_axis axis) const {
  const int now = *sysvar<int32_t>(axis_names[axis], "TYPE");
  const auto left = m_types[axis].find(scaling(axis));
  return left != m_types[axis].end() && left->second.drawn == now ? left->second.wanted : now;
}

void c_graphics::keep_type(c_device::e_axis axis, int wanted) {
  // TYPE and S must already be those of the new plot, as both are read here.
  const int drawn = *sysvar<int32_t>(axis_names[axis], "TYPE");
  // Without this, an older entry with the same scaling would still answer.
  if (drawn == wanted) m_types[axis].erase(scaling(axis));
  else m_types[axis][scaling(axis)] = {drawn, wanted};
}

const double* c_graphics::plot_range(c_device::e_axis axis) const {
  const double* const now = sysvar<double>(axis_names[axis], "CRANGE");
  return std::equal(now, now + 2, m_ranges[axis].drawn) ? m_ranges[axis].of_plot : now;
}

// After a plot over 0 to 10, an axis over 0 to 100 that isn't the plot's leaves 0 to 100 in
// CRANGE, while plot_range still gives 0 to 10.
void c_graphics::keep_range(c_device::e_axis axis, const double* drawn, bool is_plots) {
  // May point into CRANGE itself, which is therefore overwritten last.
  const double* const of_plot = is_plots ? drawn : plot_range(axis);
  for (int i = 0; i < 2; ++i) {
    m_ranges[axis].of_plot[i] = of_plot[i];
    m_ranges[axis].drawn[i] = drawn[i];
  }
  std::copy_n(drawn, 2, sysvar<double>(axis_names[axis], "CRANGE"));
}

void c_graphics::set_plot(const std::string& given_name) {
  const std::string name = upper(given_name);
  const c_device_type* type = c_device_type::find(name);
  // Thrown before anything changes: the current device stays.
  if (!type) throw c_error(err_unknown_device, name);
  std::unique_ptr<c_device>& made = m_devices[name];
  if (!made) made = type->create();
  device = made.get();
  device->set_defaults();
  device->forget_plot();
}

int c_drawables::find(int index) const {
  const auto place = std::find_if(list.begin(), list.end(), [&](const auto& d) { return d->index == index; });
  return place == list.end() ? -1 : int(place - list.begin());
}

c_drawable* c_drawables::get(int index) const {
  const int place = find(index);
  return place < 0 ? nullptr : list[place].get();
}

// An index without a window, such as -1, gets the default size.
void c_drawables::select(int index) {
  current = index;
  const c_drawable* d = get(index);
  *sysvar<int32_t>("D", "WINDOW") = index;
  *sysvar<int32_t>("D", "X_SIZE") = *sysvar<int32_t>("D", "X_VSIZE") = d ? d->xlen() : 640;
  *sysvar<int32_t>("D", "Y_SIZE") = *sysvar<int32_t>("D", "Y_VSIZE") = d ? d->ylen() : 512;
}

void c_drawables::remove(int index) {
  const int place = find(index);
  if (place < 0) return;
  list.erase(list.begin() + place);
  if (index != current) return;
  // With windows 0, 2 and 5, removing the current 5 selects 2; after the last one it is -1.
  int highest = -1;
  for (const auto& d : list) highest = std::max(highest, d->index);
  select(highest);
}

}  // namespace tq
