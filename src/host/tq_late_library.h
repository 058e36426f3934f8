// Functions of an outside library that would slow down every start: it is loaded when the first of them is called, and
// stays until the process ends.
//
//   c_late_library library(tiff_file);
//   TQ_LATE(library, TIFFOpen);
//
// lets what follows in this namespace call TIFFOpen as if the system were linked with the library.
#pragma once
#include <dlfcn.h>

#include <string>
#include "core/tq_osdep.h"

namespace tq {

extern const char netcdf_file[], tiff_file[], hdf_file[], hdf_base_file[], sleef_file[];

class c_late_library {
public:
  // `needed`: a library that the file uses without naming it. `prepare` is called once it is loaded.
  explicit c_late_library(const char* file, const char* needed = nullptr, void (*prepare)() = nullptr)
      : m_file(file), m_needed(needed), m_prepare(prepare) {}
  void* symbol(const char* name) {
    if (!m_library && m_needed) dlopen(m_needed, RTLD_NOW | RTLD_GLOBAL);
    if (!m_library) {
      m_library = new c_shared_lib(m_file, m_file);
      if (m_prepare) m_prepare();
    }
    return m_library->get_symbol(name);
  }

private:
  const char* const m_file;
  const char* const m_needed;
  void (*const m_prepare)();
  c_shared_lib* m_library = nullptr;
};

template <class F>
class c_late_function {
public:
  c_late_function(c_late_library& library, const char* name) : m_library(library), m_name(name) {}
  template <class... P>
  auto operator()(P... arguments) const {
    if (!m_function) m_function = reinterpret_cast<F*>(m_library.symbol(m_name));
    return m_function(arguments...);
  }

private:
  c_late_library& m_library;
  const char* const m_name;
  mutable F* m_function = nullptr;
};
#define TQ_LATE(library, name) static const c_late_function<decltype(::name)> name(library, #name)

}  // namespace tq
