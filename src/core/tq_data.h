// The value cell c_data with its types, array and structure descriptors. Every value of the language lives in such
// cells: variables, constants, temporaries, arguments, results and heap variables.
// Cells never move and take no locks: worker threads see element storage only.
#pragma once
#include <array>
#include <bit>
#include <complex>
#include <cstdint>
#include <cstring>
#include <string>
#include <vector>
#include "core/tq_error.h"
#include "core/tq_pool.h"
#include "core/tq_table.h"
#include "core/tq_util.h"

namespace tq {

class c_select_list;
class c_struct_desc;
struct s_data_ref;

// Elements of pointers and object references: heap ids, 0 is null.
struct t_pt { int32_t id; };
struct t_ob { uint32_t id; };

// The shape of an array. `dims` holds the extents (the first varies fastest), then the strides in elements.
class c_array_desc {
public:
  enum e_trailing { drop_trailing, keep_trailing };  // extents of 1 at the end

  uint32_t ndim = 0;
  uint32_t cc = 0;  // nesting level of brackets; only the result of a bracket carries one
  int32_t nelem = 0;
  std::vector<int32_t> dims = std::vector<int32_t>(16);

  c_array_desc() = default;
  c_array_desc(const c_array_desc&) = default;
  c_array_desc& operator=(const c_array_desc&) = default;

  int32_t extent(unsigned k) const { return dims[k]; }
  int32_t fac(unsigned k) const { return dims[ndim + k]; }

  // The shape given by the dimension arguments of a built-in: one value for each, or one holding all.
  void init(unsigned n, c_data** values, e_trailing trailing);
  // The shape of src without dimension k.
  void init(const c_array_desc* src, unsigned k);
  void calc_facs();
  int check() const;  // 0 when consistent, else the number of the broken rule
  void reform();      // removes every extent of 1
  void reform(unsigned n, const int32_t* extents, int32_t nelem);
  void resize(unsigned n);
  void reset();
  bool same_extents(const c_array_desc& other) const;
  std::string get_desc() const;  // Array[3, 4]
};

class c_data {
public:
  enum e_type : uint8_t {
    BYTE, SBYTE, UINT, INT, ULONG, LONG, FLOAT, DOUBLE, ULONG64, LONG64, COMPLEX, DCOMPLEX,
    STRING, STRUCT, POINTER, OBJREF, UNDEFINED
  };
  static constexpr int n_types = 17;
  static constexpr size_t max_text = INT32_MAX;  // characters of a string
  enum e_zero { zero, no_zero };  // whether new elements are cleared

  // Form of the cell.
  enum e_flag : uint8_t {
    UNDEF = 0x01,   // no value, also set with the forms from PTR on
    SCALAR = 0x02,
    ARRAY = 0x04,
    ALLOC = 0x08,   // owns storage
    PTR = 0x10,     // stands for the heap variable `heap_id`
    REF = 0x20,     // stands for another cell
    SEL = 0x40,     // stands for selected parts of another cell
    ASSOC = 0x80,   // record-wise view of a file
    META = PTR | REF | SEL | ASSOC
  };
  // What an assignment may not change.
  enum e_access : uint8_t { FIXED_TYPE = 1, FIXED_SIZE = 2, READ_ONLY = 4, SYSVAR = 8 };
  // Where the cell lives; a property of its storage. The first seven are also operand kinds of compiled code.
  enum e_segment : uint8_t {
    seg_local = 0, seg_aux = 1, seg_temp_block = 2, seg_register = 3, seg_var = 4, seg_parent = 5, seg_const = 6,
    seg_temp = 7, seg_ptr = 8, seg_obj = 9, seg_freed = 10, seg_sysvar = 11,
    seg_module = 14, seg_common = 15
  };
  // Kinds of references (in `kind`): a cell by its address, the same within brackets, whose level is the value, or a
  // heap variable by its id.
  enum e_ref : uint32_t { ref_cell = 32, ref_enclosed = 64, ref_heap = 128 };

  struct s_type {
    int is_real, is_numeric, is_integer;
    int size;  // bytes of an element, 0 where the structure decides
    int is_signed;
    int code;  // the number that users see
    int align;
    int is_plain;   // plain bytes
    int is_numstr;  // numbers and strings
    int has_tags, is_heap_ref;
    const char* name;
  };
  static const s_type ms_types[n_types];
  static const std::array<std::array<e_type, n_types>, n_types> ms_promote_db;  // common type in brackets
  static const e_type ms_tqtypes[n_types];              // by public code
  static const int ms_is_var_db[16];                    // by segment, see is_variable
  static c_pool<c_array_desc> ms_array_pool;
  static c_pool<std::string> ms_sg_pool;
  static c_array_desc ms_adesc;  // scratch shape of the creators
  static c_assoc_array<unsigned, c_struct_desc*>* ms_strucs;  // structures by id; id 0 is none

  // ---- the cell ----
  union {
    uint32_t header;
    struct {
      e_type type;
      uint8_t flags;
      uint8_t segment;
      uint8_t access;
    };
  };
  uint32_t kind;  // structure id, kind of the reference, or form of the selection
  union {
    c_array_desc* desc;     // arrays and file views
    c_data* target;         // reference to a cell
    c_select_list* select;  // general selection, owned by the cell, which is marked ALLOC
    uint32_t heap_id;       // PTR, and reference of kind ref_heap
  };
  union alignas(16) u_value {
    uint8_t u1; int8_t i1; uint16_t u2; int16_t i2; uint32_t u4; int32_t i4; uint64_t u8; int64_t i8;
    float f4; double f8; float c4[2]; double c8[2];
    t_pt pt; t_ob ob;
    std::string* sg;                                      // STRING scalar
    struct { void* ptr; int64_t capacity; } mem;          // array, STRUCT scalar; capacity in bytes (STRING: elements)
    struct { int32_t unit, packed; int64_t offset; } file;  // ASSOC
    int32_t sub[4];                                       // short selection
    uint64_t word[2];
  } value;

  // ---- construction, copies and moves ----
  c_data() : header(UNDEFINED | UNDEF << 8), kind(0), desc(nullptr) { value.word[0] = value.word[1] = 0; }
  explicit c_data(e_segment s) : c_data() { segment = s; }
  c_data(const c_data& src) : c_data() { copy_data(src); }
  ~c_data() { if (flags & (ALLOC | ASSOC)) dealloc(); }
  c_data& operator=(const c_data& src);  // the target owns nothing; copies segment and access too
  void copy_data(const c_data& src);
  void clone(const c_data* src);  // deep copy of the value, keeping segment and access
  void move(c_data* src) {  // the target owns nothing; src becomes undefined
    copy_form(*src);
    src->set_undef();
    src->access = 0;
    if (flags & ARRAY) desc->cc = 0;
  }
  void free_and_move(c_data* src);
  // The language's assignment: temporaries are moved, all else is copied; the marks of the target are tested first.
  void assign(c_data* src) {
    if (flags != SCALAR || src->flags != SCALAR || access & 0x0f) return assign_any(src);
    copy_form(*src);
    if (src->segment == seg_temp) src->set_undef();
  }

  // ---- release ----
  void dealloc();  // releases what the cell owns; the caller rewrites the header
  void free() { if (flags & (ALLOC | ASSOC)) { dealloc(); set_undef(); } }  // keeps access
  void reset() { if (flags & (ALLOC | ASSOC)) dealloc(); set_undef(); access = 0; }
  void reset_if_tmp() { if (segment == seg_temp) reset(); }
  void reset_if_tmp(const c_data* keep) { if (segment == seg_temp && this != keep) reset(); }
  // Type and flags only, in one write that keeps segment and access.
  void set_form(e_type t, int new_flags) { header = (header & 0xffff0000u) | t | uint32_t(new_flags) << 8; }
  void set_form(const c_data& src) { header = (header & 0xffff0000u) | (src.header & 0xffffu); }
  void set_undef() {  // the undefined form, keeping segment and access
    set_form(UNDEFINED, UNDEF);
    kind = 0;
    desc = nullptr;
    value.word[0] = value.word[1] = 0;
  }

  // ---- new values; the marks of the cell are tested first ----
  void set_u1(uint8_t v) { set_scalar(BYTE, v); }
  void set_i2(int16_t v) { set_scalar(INT, uint16_t(v)); }
  void set_i4(int32_t v) { set_scalar(LONG, uint32_t(v)); }
  void set_f4(float v) { set_scalar(FLOAT, std::bit_cast<uint32_t>(v)); }
  void set_f8(double v) { set_scalar(DOUBLE, std::bit_cast<uint64_t>(v)); }
  void set_u8(uint64_t v) { set_scalar(ULONG64, v); }
  void set_i8(int64_t v) { set_scalar(LONG64, uint64_t(v)); }
  void set_c4(std::complex<float> v) { auto& s = set_scalar(COMPLEX); s.c4[0] = v.real(); s.c4[1] = v.imag(); }
  void set_c8(std::complex<double> v) { auto& s = set_scalar(DCOMPLEX); s.c8[0] = v.real(); s.c8[1] = v.imag(); }
  void set_pt(int32_t id) { set_scalar(POINTER, uint32_t(id)); }
  void set_ob(uint32_t id) { set_scalar(OBJREF, id); }
  void set_sg(std::string text);

  void create_scalar(e_type t);  // plain types; value left to the caller, marks not tested
  void create_scalar(e_type t, unsigned sid);
  void create_array(e_type t, const c_array_desc* d, e_zero z);
  void create_array(e_type t, unsigned ndim, const int32_t* extents, e_zero z);  // drops trailing 1s
  void create_array(e_type t, unsigned sid, const c_struct_desc* sd, const c_array_desc* d, e_zero z);
  void create_array(e_type t, unsigned sid, const c_struct_desc* sd, unsigned ndim, const int32_t* extents, e_zero z);
  void create_vector(e_type t, int32_t n, e_zero z) { create_array(t, 1, &n, z); }
  void create_array_desc(const c_array_desc* d);  // an array without storage; the caller provides it
  void array_to_scalar(const c_data* src);
  void un_to_scalar(e_type t, unsigned sid, const void* element);
  void scalar_to_array(const c_data* src);
  void indgen();  // fills an array with its indices

  // ---- storage ----
  static c_array_desc* alloc_array_desc() { return ms_array_pool.alloc(); }
  static void free_array_desc(c_array_desc* d);
  bool fits(e_type t, int32_t n, int size) const;  // whether the array storage serves again
  void alloc_array(e_type t, int32_t n, int size, e_zero z);
  void free_array_data();
  void copy_array_data(const void* src);
  void clone_array_data(const c_data* src);

  // ---- what the cell is ----
  bool is_meta() const { return flags & META; }
  bool is_array() const { return flags & ARRAY; }
  bool is_scalar() const { return flags & SCALAR; }
  bool is_defined() const { return flags & (SCALAR | ARRAY); }
  bool is_variable() const { return ms_is_var_db[segment]; }  // may be named as a target and passed by reference
  int32_t nelem() const { return flags & ARRAY ? desc->nelem : flags & SCALAR ? 1 : 0; }
  // Address of the elements; of a STRING scalar the string.
  void* data() { return flags & (ALLOC | ARRAY) ? value.mem.ptr : &value; }
  const void* data() const { return flags & (ALLOC | ARRAY) ? value.mem.ptr : &value; }
  template <class T> T* elems() { return static_cast<T*>(data()); }
  template <class T> const T* elems() const { return static_cast<const T*>(data()); }
  const c_array_desc* shape() const { return flags & ARRAY ? desc : nullptr; }
  int get_elem_gen() const;  // bytes of an element, structures too
  void get_type_info(e_type& t, unsigned& sid, const c_struct_desc*& sd, int& size) const;
  static e_type get_type_public(int code);  // 0 to 15, else error 71

  // ---- checks; with a position the error names that argument, without it the cell itself ----
  void check_def(int position) const;
  void check_def() const;
  void check_num(int position) const;
  void check_numstr(int position) const;
  void check_pod(int position) const;
  int check_var(int position) const;
  void check_pt(int position) const;
  void check_ob(int position) const;
  void check_array(int position) const;
  void check_sg(int position) const;
  void check_sg() const;
  void check_scalar(int position) const;
  void check_scalar() const;
  void check_st() const;
  void check_type(e_type t) const;
  void check_ndim(unsigned n, int position) const;
  void check_size(int n, int position) const;
  void check_size_one(int position) const;
  void check_size_one() const;
  // Whether the marks allow a value of type t, an array when d is not null.
  void check_misc(e_type t, const c_array_desc* d) const { if (access & 0x0f) check_misc_marked(t, d); }
  static int subchk_size(int i, int n) {
    if (unsigned(i) >= unsigned(n)) throw c_error(err_range);
    return i;
  }
  void check();  // the invariants of the whole cell; for debugging

  // ---- truth and integers of scalars ----
  bool key_set() const { return key_set(this); }
  static bool key_set(const c_data* v);  // null is not set
  bool is_zero() const;
  bool is_false(int logical_predicate) const;  // without it integers count by their lowest bit
  bool is_neg() const;
  int32_t cvt_i4() const { return type == LONG ? value.i4 : cvt_i4_conv(); }
  int32_t cvt_i4_conv() const;
  uint32_t cvt_u4_conv() const;
  int32_t cvt_i4_and_reset_if_tmp() { return type == LONG ? value.i4 : cvt_i4_conv_and_reset_if_tmp(); }
  int32_t cvt_i4_conv_and_reset_if_tmp();

  void* addr(unsigned n, const int* sub) const;

  // ---- structures ----
  static void init_struct(const c_struct_desc* d, void* p);   // raw bytes to an element
  static void tini_struct(const c_struct_desc* d, void* p);   // and back
  static void reset_struct(const c_struct_desc* d, void* p);
  static void struct_assign(unsigned id, const void* src, void* dst);
  static void struct_swap(unsigned id, void* a, void* b, int size, void* tmp);
  static void struct_assign(const c_data* src, c_data* dst, int no_init, int verbose);  // by field names
  void create_struct(unsigned id);
  void new_st(const c_data* src);
  void clone_st(const c_data* src);
  void del_st();
  void del_st_array();
  void alloc_array_st(const c_struct_desc* d, int32_t n, e_zero z);
  void create_array_st(unsigned id, const c_struct_desc* d, unsigned ndim, const int32_t* dims, e_zero z);
  void create_array_st(unsigned id, const c_struct_desc* d, const c_array_desc* shape, e_zero z);
  void set_field(unsigned i, const c_data* src);
  void set_field(unsigned i, const c_data* src, int n);
  void get_field(unsigned i, c_data* dst) const;
  static int get_elem_st(const c_struct_desc* d);
  const std::string& get_struct_name() const;

  // ---- references and pending selections (machine and subscripts) ----
  void new_pref(c_data* p);             // a reference to p; releases the old content
  void new_ref(const s_data_ref& r);
  void clone_sel(const c_data* src);    // duplicates a general selection's list
  void clone_sel_gen(const c_data* src);
  void set_sel_sub(int form, const s_data_ref& r, int i, int j);
  void set_sel_gen(c_select_list* l);
  void free_sel();  // what dealloc does for a general selection

  // ---- conversion of elements; structure ids count for STRUCT only ----
  static void cvt(e_type from, int from_struct, const void* src, e_type to, int to_struct, void* dst);
  static void cvt(int n, e_type from, int from_struct, const void* src, e_type to, int to_struct, void* dst);
  static void cvt_to_string(const c_data* src, c_data* dst);  // BYTE values become characters

  // ---- literals and text ----
  static e_type int_type(const char* digits, int len, int base, int is_signed, int start);
  void add_const(e_type t, const char* text, int len, int base);

private:
  void check_misc_marked(e_type t, const c_array_desc* d) const;
  void assign_any(c_data* src);
  std::string& own_string();  // makes the cell a STRING scalar, whose old text may still be there
  void set_array_form(e_type t, const c_array_desc* d);
  // Everything but segment and access, as it stands.
  void copy_form(const c_data& src) {
    set_form(src);
    kind = src.kind;
    desc = src.desc;
    value.word[0] = src.value.word[0];
    value.word[1] = src.value.word[1];
  }
  // Makes the cell a scalar of a plain type, its value still to be stored.
  u_value& set_scalar(e_type t) {
    check_misc(t, nullptr);
    if (flags & (ALLOC | ASSOC)) dealloc();
    set_form(t, SCALAR);
    kind = 0;
    desc = nullptr;
    return value;
  }
  void set_scalar(e_type t, uint64_t word) { set_scalar(t).word[0] = word; }
};
static_assert(sizeof(c_data) == 32);

// A stored reference: to a cell (kind ref_cell) or to a heap variable (ref_heap), which may be gone when it is used.
struct s_data_ref {
  uint32_t kind = 0;
  union {
    c_data* cell = nullptr;
    uint32_t heap_id;
  };
};

// C++ type of the elements of each type, by code.
template <int T> struct s_elem;
template <> struct s_elem<c_data::BYTE> { using type = uint8_t; };
template <> struct s_elem<c_data::SBYTE> { using type = int8_t; };
template <> struct s_elem<c_data::UINT> { using type = uint16_t; };
template <> struct s_elem<c_data::INT> { using type = int16_t; };
template <> struct s_elem<c_data::ULONG> { using type = uint32_t; };
template <> struct s_elem<c_data::LONG> { using type = int32_t; };
template <> struct s_elem<c_data::FLOAT> { using type = float; };
template <> struct s_elem<c_data::DOUBLE> { using type = double; };
template <> struct s_elem<c_data::ULONG64> { using type = uint64_t; };
template <> struct s_elem<c_data::LONG64> { using type = int64_t; };
template <> struct s_elem<c_data::COMPLEX> { using type = std::complex<float>; };
template <> struct s_elem<c_data::DCOMPLEX> { using type = std::complex<double>; };
template <> struct s_elem<c_data::STRING> { using type = std::string; };
template <> struct s_elem<c_data::POINTER> { using type = t_pt; };
template <> struct s_elem<c_data::OBJREF> { using type = t_ob; };
template <int T> using el_t = typename s_elem<T>::type;

// Calls f with a value-initialised element of the C++ type that belongs to t (numbers and STRING only):
//   with_type(d->type, [&](auto e) { using T = decltype(e); ... });
template <class F>
decltype(auto) with_type(c_data::e_type t, F&& f) {
  switch (t) {
    case c_data::BYTE: return f(uint8_t());
    case c_data::SBYTE: return f(int8_t());
    case c_data::UINT: return f(uint16_t());
    case c_data::INT: return f(int16_t());
    case c_data::ULONG: return f(uint32_t());
    case c_data::LONG: return f(int32_t());
    case c_data::FLOAT: return f(float());
    case c_data::DOUBLE: return f(double());
    case c_data::ULONG64: return f(uint64_t());
    case c_data::LONG64: return f(int64_t());
    case c_data::COMPLEX: return f(std::complex<float>());
    case c_data::DCOMPLEX: return f(std::complex<double>());
    case c_data::STRING: return f(std::string());
    default: throw c_error(err_invalid_type);
  }
}

// Copies one element of a plain type from a cell into an array or a field, and back. Cells are written in whole words,
// in which they are copied: a wider read after a narrow write makes the processor wait.
inline void store_plain(void* to, const void* from, unsigned size) {
  switch (size) {
    case 1: std::memcpy(to, from, 1); break;
    case 2: std::memcpy(to, from, 2); break;
    case 4: std::memcpy(to, from, 4); break;
    case 8: std::memcpy(to, from, 8); break;
    default: std::memcpy(to, from, 16); break;
  }
}
inline void load_plain(c_data::u_value& to, const void* from, unsigned size) {
  const auto load = [&]<class T>(T value) {
    std::memcpy(&value, from, sizeof value);
    to.word[0] = value;
  };
  switch (size) {
    case 1: load(uint8_t()); break;
    case 2: load(uint16_t()); break;
    case 4: load(uint32_t()); break;
    case 8: load(uint64_t()); break;
    default: std::memcpy(&to, from, 16); break;
  }
}

// One field of a structure. The prototype gives type and shape and owns no elements.
struct c_struct_field {
  c_data proto;
  int offset = 0;
  int size = 0;  // up to the next field or the end

  // Whether the value is a plain scalar of the field's type, which is stored as it stands.
  bool takes(const c_data* v) const {
    return v->type == proto.type && c_data::ms_types[v->type].is_plain && v->is_scalar() && proto.is_scalar();
  }
  c_struct_field() = default;
  c_struct_field(const c_struct_field& src);
  c_struct_field& operator=(const c_struct_field&) = delete;
  void copy_data(const c_data& proto);
};

// Builds the keys by which layouts are recognised: of the types and shapes alone (layout), and with the tag names
// before it the name of an anonymous structure, which begins with "#" and may hold zero bytes.
class c_mangle {
public:
  void init(const char* prefix);
  void add(const std::string& name, const c_data* proto);
  const std::string& get_name();

  std::string layout;
  std::string names;
  std::string key;
};

// The layout of a structure. It is defined by def_begin, def_field for each tag and def_end; until def_end it is not
// complete and must not be registered.
class c_struct_desc {
public:
  struct s_super { unsigned id; int offset; };
  static c_symbol_table<unsigned>* ms_layouts;  // by key

  unsigned layout_id = 0;  // equal for structures of the same types and shapes
  int plain_copy = 1;      // elements may be copied as bytes
  int plain_init = 1;      // elements start as zero bytes and need no release
  int align = 1;
  int has_super = 0;
  int has_heap_refs = 0;   // not set for nested structures
  int hidden = 0;
  int size = 0;
  mutable int64_t uses = 0;  // by values, and by structures that hold it
  bool defined = false;    // def_end has been reached; a name may be known before its definition
  std::string name;
  std::vector<std::string> field_names;
  c_symbol_table<unsigned> field_index;
  std::vector<c_struct_field> fields;
  std::vector<s_super> supers;

  explicit c_struct_desc(const std::string& name) : name(name) {}
  void def_begin(c_mangle* m, unsigned n);
  // super: id of the superclass whose first field this is, else 0.
  void def_field(const std::string& name, const c_data* proto, unsigned super);
  void def_end();
  void forget();  // the definition, when nobody uses it
  const c_struct_field& field(unsigned i) const;  // checks the number
  int64_t data_size() const;                      // of all fields without the gaps between them

private:
  c_mangle m_mangle;
};

// Walks the leaf elements of a value in storage order, in runs of one plain type.
class c_data_s11n {
public:
  enum e_mode { keep_complex = 0x04, by_rows = 0x10 };
  enum e_event {
    struct_begins = 0x01, struct_ends = 0x02, complex_scalar = 0x04, array_data = 0x08, plane_ends = 0x10, last = 0x20
  };
  struct s_elem {
    void* data = nullptr;
    int count = 0;
    c_data::e_type type = c_data::UNDEFINED;
    int mode = 0;    // set by the caller
    int flags = 0;   // events of this record
    int begins = 0;  // structures that begin with it
    int ends = 0;    // structures that end with it
    unsigned struct_id = 0;
  };

  explicit c_data_s11n(c_data* root) : root(root) {}
  // The next run. False when there is none: a value of structures without fields has no leaves.
  bool next(s_elem& e);

private:
  // An open array, or an open structure when it has no shape.
  struct c_level {
    char* base;
    const c_array_desc* shape;
    c_data::e_type type;
    const c_struct_desc* sdesc;
    unsigned struct_id;
    int end;  // elements, rows or fields
    int index = 0;
    bool begun = false;
  };
  void open(const c_data& form, char* base);
  void find_run(s_elem& e);
  void array_run(c_level& level, s_elem& e);
  void close_levels(s_elem& e);

  c_data* root;
  std::vector<c_level> levels;
  bool started = false;
};

// Elements of an argument in the wanted type: for reading, converted into scratch where needed; or as a copy in dst.
void* arg_same(c_data::e_type have, c_data* arg, c_data::e_type want, int want_size, c_auto_mem_base& scratch);
void* arg_copy(c_data::e_type have, c_data* arg, c_data::e_type want, c_data* dst);

}  // namespace tq
