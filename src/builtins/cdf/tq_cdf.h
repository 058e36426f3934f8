// What the CDF routines share: the open files behind their ids, data types on both sides, and arguments that name an
// attribute, a variable or a part of one.
#pragma once
#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>
#include "builtins/tq_args.h"
#include "formats/cdf/tq_cdf_file.h"
#include "session/tq_fields.h"
#include "session/tq_session.h"

namespace tq {

class c_cdf {
public:
  enum e_char { as_bytes = 0, as_text = 1 };  // how characters are presented

  // ---- data types ----
  static c_data::e_type tqtype(int cdf_type, e_char c);
  static int cdftype(c_data::e_type t);             // in which such values are stored
  static std::string type_name(int cdf_type);       // CDF_FLOAT
  // Makes v ready to receive values of a variable, with the dimensions in the language's order.
  static void alloc(c_data* v, int cdf_type, int32_t n_elems, std::vector<int32_t> dims);
  // The same for an entry of an attribute, or one value.
  static void alloc(c_data* v, int cdf_type, int32_t n_elems, e_char c);
  static void* storage(c_data* v) { return v->type == c_data::STRING ? v->value.sg->data() : v->data(); }

  // One item for each dimension, from the language's order to the file's or back: only row-major files differ.
  template <class T>
  static std::vector<T> reordered(const c_cdf_file& file, std::vector<T> items) {
    if (file.row_major) std::reverse(items.begin(), items.end());
    return items;
  }

  // Prints what a status that is no error has to say.
  static void error(const s_arg& a, int status);

  // ---- arguments ----
  // The first argument is an id. Its type is tested before all other arguments, whether it is open after them.
  static void check_id_type(const s_arg& a);
  static c_cdf_file& check_id(const s_arg& a);
  // The same for routines whose second argument, and third if there is one, is a scalar that names an attribute's part.
  static c_cdf_file& check_attribute(const s_arg& a, int n_scalars = 2);
  static std::string file_arg(const s_arg& a);  // without the extension
  static int attnum(const c_cdf_file& file, const c_data* v);
  struct s_variable {
    e_cdf_kind kind = cdf_r;
    int number = -1;
  };
  // A name is looked up among rVariables first; `zvariable` tells what a number means.
  static s_variable varnum(const c_cdf_file& file, const c_data* v, const c_data* zvariable);

  // ---- the table of open files ----
  static uint64_t add_id(const s_arg& a, std::unique_ptr<c_cdf_file> file);
  static void close(const s_arg& a);
  static void remove(const s_arg& a);

private:
  struct s_open {
    uint64_t id;
    std::shared_ptr<c_cdf_file> file;  // one for all ids of the same file
  };
  static std::vector<s_open>::iterator find_id(const s_arg& a);
  static void close_all();
  static std::vector<s_open> ms_valids;
};

// STRING and BYTE, as the language converts texts to bytes and back.
void cdf_convert(void (*function)(const s_arg&), c_data* value, c_data* result);

}  // namespace tq
