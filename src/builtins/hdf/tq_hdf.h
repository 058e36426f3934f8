// What the HDF routines share: the library of HDF4 files, the open files, data types on both sides, and arguments.
//
// The language lists the fastest dimension first, the library the slowest: lists of dimensions are reversed on their
// way, unless the caller wants them as they are, and the elements lie in the same order on both sides.
#pragma once
#include <set>
#include <string>
#include <vector>
#include "builtins/tq_args.h"
#include "host/tq_late_library.h"
#include "host/tq_open_files.h"
#include "session/tq_fields.h"
#include "session/tq_session.h"

#include <hdf/mfhdf.h>

namespace tq {

void prepare_hdf();
inline c_late_library hdf_base(hdf_base_file), hdf_library(hdf_file, hdf_base_file, prepare_hdf);
#ifdef HEclear  // a macro in older versions, which stands for another function
#undef HEclear
TQ_LATE(hdf_base, HEPclear);
inline void HEclear() { HEPclear(); }
#else
TQ_LATE(hdf_base, HEclear);
#endif
TQ_LATE(hdf_base, HEstring);
TQ_LATE(hdf_base, HEvalue);
TQ_LATE(hdf_base, Hclose);
TQ_LATE(hdf_base, Hgetfileversion);
TQ_LATE(hdf_base, Hgetlibversion);
TQ_LATE(hdf_base, Hishdf);
TQ_LATE(hdf_base, Hopen);
TQ_LATE(hdf_library, SDattrinfo);
TQ_LATE(hdf_library, SDcheckempty);
TQ_LATE(hdf_library, SDcreate);
TQ_LATE(hdf_library, SDdiminfo);
TQ_LATE(hdf_library, SDend);
TQ_LATE(hdf_library, SDendaccess);
TQ_LATE(hdf_library, SDfileinfo);
TQ_LATE(hdf_library, SDfindattr);
TQ_LATE(hdf_library, SDgetchunkinfo);
TQ_LATE(hdf_library, SDgetcomptype);
TQ_LATE(hdf_library, SDgetdatasize);
TQ_LATE(hdf_library, SDgetdatastrs);
TQ_LATE(hdf_library, SDgetdimid);
TQ_LATE(hdf_library, SDgetdimscale);
TQ_LATE(hdf_library, SDgetdimstrs);
TQ_LATE(hdf_library, SDgetfilename);
TQ_LATE(hdf_library, SDgetinfo);
TQ_LATE(hdf_library, SDidtoref);
TQ_LATE(hdf_library, SDiscoordvar);
TQ_LATE(hdf_library, SDisdimval_bwcomp);
TQ_LATE(hdf_library, SDnametoindex);
TQ_LATE(hdf_library, SDreadattr);
TQ_LATE(hdf_library, SDreaddata);
TQ_LATE(hdf_library, SDreftoindex);
TQ_LATE(hdf_library, SDselect);
TQ_LATE(hdf_library, SDsetattr);
TQ_LATE(hdf_library, SDsetcal);
TQ_LATE(hdf_library, SDsetcompress);
TQ_LATE(hdf_library, SDsetdatastrs);
TQ_LATE(hdf_library, SDsetdimname);
TQ_LATE(hdf_library, SDsetdimscale);
TQ_LATE(hdf_library, SDsetdimstrs);
TQ_LATE(hdf_library, SDsetdimval_comp);
TQ_LATE(hdf_library, SDsetexternalfile);
TQ_LATE(hdf_library, SDsetfillvalue);
TQ_LATE(hdf_library, SDsetrange);
TQ_LATE(hdf_library, SDstart);
TQ_LATE(hdf_library, SDwritedata);

// The keywords that choose a number type.
#define TQ_HDF_TYPE_KEYS                                                                                              \
  byte, dfnt_char8, dfnt_float32, dfnt_float64, dfnt_int16, dfnt_int32, dfnt_int64, dfnt_int8, dfnt_uint16,           \
      dfnt_uint32, dfnt_uint64, dfnt_uint8, double, float, hdf_type, int, long, short, string

class c_hdf4 {
public:
  static constexpr int name_room = 257, text_limit = 1023;  // the library copies names of 256 characters and a zero

  // ---- number types of the library (DFNT_...) ----
  static int32 hdftype(c_data::e_type t);      // in which such values are stored, 0 for none
  static std::string hdftype(int32 type);      // DFNT_FLOAT32
  static std::string langtype(int32 type);     // FLOAT; signed and unsigned types share a name
  static c_data::e_type tqtype(int32 type);
  static c_data::e_type storage(int32 type);   // as tqtype, but characters are bytes
  static bool is_text(int32 type) { return type == DFNT_CHAR8 || type == DFNT_UCHAR8; }
  // For data that lie in another byte order the library adds marks to the type; what it hands out is converted.
  static int32 plain_type(int32 type) { return type & ~(DFNT_NATIVE | DFNT_LITEND); }
  // The type that the keywords of TQ_HDF_TYPE_KEYS choose.
  static int32 keyword_type(const s_arg& a, int32 otherwise);

  // Makes an empty cell an array of the type with these extents, in the language's order.
  static void alloc(c_data* v, int32 type, const std::vector<int32>& extents);

  // ---- failures ----
  [[noreturn]] static void error();  // throws what the library has to say
  static int32 check(int32 result) {
    if (result == FAIL) error();
    return result;
  }
  [[noreturn]] static void refuse_arguments();  // as the library does, where it would not notice

  // ---- arguments ----
  static int32 id_arg(const s_arg& a);                   // the first: a number
  static const char* text_key(const s_arg& a, int key);  // null when it is not given
  // One that fits into what the library has for it.
  static const char* new_name(const std::string& name, size_t room = H4_MAX_NC_NAME);

  // ---- the table of open files ----
  // The library takes files of the same name for the same one: names are whole, and what is still open of a file that
  // is replaced, or has been by others, is ended first. Two ids that write the same file would undo each other's work:
  // they are one, and what it has written is in the file whenever it is started or ended.
  static int32 start(const s_arg& a, const std::string& name, int32 mode);
  static void end(int32 id);
  static int32 check_id(int32 id);
  static bool is_written(const std::string& name);  // so that it is not yet whole on the disk
  static bool may_change(int32 id);                 // a file, a data set or a dimension
  static int32 check_writing(int32 id, bool only_values = false);  // the same, when it is to be changed
  static bool has_room(int32 id, int64_t size);  // so many bytes more, in the file of a data set

  // The library finds the scale, texts and attributes of a dimension by its name. Those without one are called fakeDim
  // and a number, which it counts anew when it writes the file: what gets any of these needs a name that stays.
  static void name_dimension(int32 id, std::string name = {});  // by default one that is free
  static void rename_dimension(int32 id, const std::string& name = {}, bool gets_scale = false);  // takes these along
  static void keep_dimension(int32 id);  // names it if it has no name; other ids will do
  static void set_scale(int32 id, c_data* scale);

private:
  struct s_open {
    int32 id = FAIL;
    std::string path;
    s_file_identity file;
    int64_t changed = 0;  // when the file last was, before it was opened: nanoseconds
    int n_writers = 0;
    std::set<std::string> dimensions;  // their names, once one has been given
  };
  class c_paused_readers;
  static int32 add(s_open open, int32 mode);
  static bool is_ended(const s_open& open);
  static bool is_outdated(const std::string& path, const s_file_identity& file);
  static std::vector<s_open>::iterator find_id(int32 id);
  static std::vector<s_open>::iterator file_of(int32 id);  // which may be that of a data set or a dimension
  static void close_all();
  static std::vector<s_open> ms_valids;
};

// What the library knows of a data set.
struct s_hdf_set {
  explicit s_hdf_set(int32 id);
  int32 id;
  std::string name;
  int32 type = 0, n_attributes = 0;
  std::vector<int32> dims;  // in the library's order
};

struct s_hdf_dimension {
  explicit s_hdf_dimension(int32 id);
  std::string name;
  int32 size = 0, type = 0, n_attributes = 0;  // the type is that of its scale, 0 without one
};

struct s_hdf_attribute {
  s_hdf_attribute(int32 owner, int32 index);
  c_data values() const;  // a text, or an array
  int32 owner, index;
  std::string name;
  int32 type = 0, count = 0;
};

// The values of a cell as the library wants them.
class c_hdf_values {
public:
  // A text becomes the codes of its characters.
  c_hdf_values(const c_data* v, int position);
  const c_data* value() const { return m_value; }
  void* as(int32 type);

private:
  const c_data* m_value;
  c_data m_codes;
  c_auto_mem<8> m_scratch;
};

// Values for the keywords that ask for them; they are stored when all are known.
class c_hdf_answers {
public:
  explicit c_hdf_answers(const s_arg& a) : m_a(a) {}
  // Calls f with the cell to fill, which may stay undefined.
  template <std::invocable<c_data&> F>
  void add(int key, F&& f) {
    if (!m_a.key(key)) return;
    m_a.key(key)->check_var(s_arg::key_pos(key));
    f(m_answers.emplace_back(s_answer{m_a.key(key), {}}).value);
  }
  void add(int key, int32 number) {
    add(key, [&](c_data& v) { v.set_i4(number); });
  }
  void add(int key, const std::string& text) {
    add(key, [&](c_data& v) { v.set_sg(text); });
  }
  void store();

private:
  struct s_answer {
    c_data* out;
    c_data value;
  };
  const s_arg& m_a;
  std::deque<s_answer> m_answers;
};

}  // namespace tq
