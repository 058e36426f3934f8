// A standard I/O file that is closed at the end of its scope; for libraries that read and write images through one. In
// a slave it is the master's.
#pragma once
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string>
#include <utility>
#include "core/tq_error.h"
#include "io/tq_file_copy.h"

namespace tq {

class c_auto_file {
public:
  c_auto_file(const std::string& name, const char* mode)
      : m_name(name),
        m_copy(name, *mode == 'w' ? c_file_copy::to_write : c_file_copy::to_read),
        file(fopen(m_copy.path().c_str(), mode)) {
    if (!file) throw c_error(err_file_not_found2, *mode == 'r' ? name : name + " (" + std::strerror(errno) + ")");
  }
  ~c_auto_file() {
    if (file) fclose(file);
  }
  c_auto_file(const c_auto_file&) = delete;

  // After writing: tells whether everything has reached the file, which the end of the scope cannot.
  void close() {
    const bool failed = ferror(file);
    if (fclose(std::exchange(file, nullptr)) != 0 || failed || !m_copy.send_back())
      throw c_error(err_write_error, m_name);
  }

private:
  std::string m_name;
  c_file_copy m_copy;

public:
  FILE* file;
};

}  // namespace tq
