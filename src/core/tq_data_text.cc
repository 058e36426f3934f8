// A value's text for those who debug the interpreter, and small services of built-ins: exclusive keywords, characters
// as numbers, and the lines of a text file.
#include <ostream>
#include "core/tq_data.h"
#include "io/tq_io.h"
#include "session/tq_system.h"

namespace tq {

[[gnu::weak]] void sf_string(const s_arg& a);
[[gnu::weak]] void sf_ubyte(const s_arg& a);

static void print_heap_id(std::ostream& os, const char* what, uint32_t id) {
  if (id) os << what << "HeapVar" << id;
  else os << "Null" << (what[0] == 'P' ? "Pointer " : "Object ");
}

static void print_element(std::ostream& os, const c_data& v, const char* p) {
  switch (v.type) {
    case c_data::STRUCT: os << "struct " << v.kind << " "; return;
    case c_data::POINTER: return print_heap_id(os, "Ptr", *reinterpret_cast<const uint32_t*>(p));
    case c_data::OBJREF: return print_heap_id(os, "Obj", *reinterpret_cast<const uint32_t*>(p));
    case c_data::UNDEFINED: os << "undef"; return;
    default: break;
  }
  with_type(v.type, [&](auto element) {
    using T = decltype(element);
    const T& e = *reinterpret_cast<const T*>(p);
    if constexpr (std::is_same_v<T, std::string>) os << '"' << e << "\" ";
    else if constexpr (sizeof(T) == 1) os << int(e) << ' ';
    else os << e << ' ';
  });
}

std::ostream& c_data::print(std::ostream& os) const {
  if (is_meta()) return dump_stat(os);
  if (!is_defined()) return os << "undef ";
  const int size = get_elem_gen();
  for (int i = 0, n = std::min(nelem(), 10); i < n; ++i) print_element(os, *this, elems<char>() + i * size);
  return os;
}

std::ostream& operator<<(std::ostream& os, const c_data& v) { return v.print(os); }

std::ostream& c_data::dump_stat(std::ostream& os) const {
  static constexpr const char* names[] = {" UNDEF", " SCALAR", " ARRAY", " ALLOC", " PTR", " REF", " SEL ", " ASS"};
  os << "type: " << ms_types[type].name << "    kind: " << kind << "    desc:";
  if (flags == 0) os << " 0";
  for (int bit = 0; bit < 8; ++bit) {
    if (!(flags & 1 << bit)) continue;
    os << names[bit];
    if (1 << bit == SEL) os << kind;
  }
  return os << "    segm: " << int(segment) << "    misc: " << int(access) << std::endl;
}

int key_set_exclusive(const c_data* a, const c_data* b) {
  const bool first = c_data::key_set(a), second = c_data::key_set(b);
  if (first && second) throw c_error(err_keyword_combination);
  return first ? 1 : second ? 2 : 0;
}

static void convert(void (*function)(const s_arg&), c_data* src, c_data* dst) {
  s_arg a;
  a.count = 1;
  a.args = &src;
  a.result = dst;
  function(a);
}
void byte_to_string(c_data* src, c_data* dst) { convert(sf_string, src, dst); }
void string_to_byte(c_data* src, c_data* dst) { convert(sf_ubyte, src, dst); }

int c_data::read_textfile(const std::string& name) {
  c_file_unit unit;
  unit.open(name, c_file_unit::file_read);
  std::vector<std::string> lines;
  for (std::string line; unit.read_line(line, 0);) lines.push_back(std::move(line));
  unit.close();

  const int n = lines.size();
  if (n == 0) {
    set_sg("");
    return 0;
  }
  create_vector(STRING, n, no_zero);
  std::move(lines.begin(), lines.end(), elems<std::string>());
  return n;
}

}  // namespace tq
