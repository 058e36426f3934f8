// The state of all graphics, which the session owns: the devices, the current one, the windows and the widgets.
#pragma once
#include <map>
#include <memory>
#include <string>
#include "graphics/tq_device.h"
#include "graphics/tq_drawable.h"

namespace tq {

class c_widgets;

class c_graphics {
public:
  c_graphics();
  ~c_graphics();

  c_device* device = nullptr;  // the current one; never null once the session has started
  c_drawables drawables;
  std::shared_ptr<c_widgets> widgets;  // made by the session; they go after the windows

  // Makes the device current and resets it, also when it is current already. Error 145 for an unknown name.
  void set_plot(const std::string& name);
  // Finishes the output files. What fails is given to `report`, and the others are finished all the same.
  template <class F>
  void close(F&& report) {
    for (auto& [name, d] : m_devices) try {
        d->close();
      } catch (const c_error& error) {
        report(error.print());
      }
  }

  // Whether the program wants logarithmic axes: !X.TYPE and its kin, but for what /XLOG of a plot has left there for
  // OPLOT and AXIS, also where the program has put that plot back. Each plot tells what was wanted before it.
  int axis_type(c_device::e_axis axis) const;
  void keep_type(c_device::e_axis axis, int wanted);
  // The range of the plot, beside which AXIS stands: CRANGE, but for what AXIS without SAVE has left there. Each axis
  // drawn fills CRANGE, and tells whether it is the plot's from now on.
  const double* plot_range(c_device::e_axis axis) const;
  void keep_range(c_device::e_axis axis, const double* drawn, bool is_plots);

private:
  struct s_type {
    int drawn, wanted;
  };
  std::map<std::pair<double, double>, s_type> m_types[3];  // where these differ, by the scaling S of the plot
  struct { double drawn[2] = {0, 0}, of_plot[2] = {0, 0}; } m_ranges[3];
  std::map<std::string, std::unique_ptr<c_device>> m_devices;  // each is made when it is selected first
};

constexpr const char* axis_names[] = {"X", "Y", "Z"};  // their system variables

// A field of a system variable in place: sysvar<int32_t>("P", "COLOR"). The fields' types are those of the session's
// table: LONG is int32_t, FLOAT float.
void* sysvar_field(const char* variable, const char* field);
template <class T>
T* sysvar(const char* variable, const char* field) {
  return static_cast<T*>(sysvar_field(variable, field));
}

}  // namespace tq
