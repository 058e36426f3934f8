// What the netCDF routines share: the library, the open files, data types on both sides, and arguments that name a
// dimension, a variable or an attribute.
//
// The language lists the fastest dimension first, netCDF the slowest: every list of dimensions is reversed on its way,
// and the elements lie in the same order on both sides.
#pragma once
#include <netcdf.h>
#include <algorithm>
#include <memory>
#include <string>
#include <vector>
#include "builtins/tq_args.h"
#include "host/tq_classic_netcdf.h"
#include "host/tq_late_library.h"
#include "host/tq_open_files.h"
#include "session/tq_fields.h"
#include "session/tq_session.h"

namespace tq {

inline c_late_library netcdf_library(netcdf_file);

class c_netcdf {
public:
  static constexpr int max_dims = 1024;  // of a variable

  // ---- data types; values move as they lie, so text arrives as BYTE ----
  static c_data::e_type tqtype(nc_type t);
  static std::string type_name(nc_type t);
  static nc_type netcdftype(c_data::e_type t);  // in which such values are stored
  // The type that one of these keywords chooses, whose places are given in this order.
  struct s_type_keys {
    int byte, character, real8, real4, int4, int2;
  };
  static nc_type type_key(const s_arg& a, const s_type_keys& keys, nc_type otherwise);

  static void check(int status);  // throws what the library has to say

  // ---- arguments ----
  // The first `n_scalars` arguments are scalars, the first of all an open file.
  static int id_arg(const s_arg& a, int n_scalars = 1);
  static int dimnum(int id, const c_data* v);
  static int varnum(int id, const c_data* v);
  static int attnum(int id, const c_data* v, int owner);

  // Makes an empty cell a value with these extents, in the order of netCDF; a scalar without any.
  static void alloc(c_data* v, nc_type t, const std::vector<size_t>& extents);

  // ---- the table of open files ----
  // Two ids that write the same file would undo each other's work: they are one, and what it has written is in the file
  // whenever it is opened or closed.
  static int create(const s_arg& a, const std::string& path, int mode);
  static int open(const s_arg& a, const std::string& name, int mode);
  static int get_id(int id);
  // Throws where a file that has been cut off lacks an element of a variable: the library would read it as 0.
  static void check_element(int id, int variable, const std::vector<size_t>& element);
  static void rename(int id, bool is_dimension, int number, const std::string& name);
  static void sync(int id);
  static void close(int id);

private:
  struct s_open {
    int id = -1;
    std::string name;
    s_file_identity file;
    int n_writers = 0;
    std::shared_ptr<c_classic_header> header;  // of a file that has been cut off
  };
  static std::vector<s_open>::iterator find_id(int id);
  static std::vector<s_open>::iterator find_writer(const std::string& file);
  static void add(const s_arg& a, const s_open& open);
  static void check_unchanged(const s_open& open);
  static void read_variables(int group);
  static int check_new_name(int id, bool is_dimension, int number, const std::string& name);
  static void close_all();
  static std::vector<s_open> ms_valids;
};

}  // namespace tq
