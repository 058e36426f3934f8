// A value's text for those who debug the interpreter.
#include <ostream>
#include "core/tq_data.h"

namespace tq {

// The first letter of what selects the word for id 0: "Ptr" gives "Null Pointer ", while id 5
// gives "PtrHeapVar5".
static void print_heap_id(std::ostream& os, const char* what, uint32_t id) {
  if (id) os << what << "HeapVar" << id;
  else os << "Null" << (what[0] == 'P' ? "Pointer " : "Object ");
}

// v supplies only type and kind; the element itself is read at p, which must point to storage of
// that type.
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
  // Tested before is_defined(), so that a meta cell shows its flags and not just "undef".
  if (is_meta()) return dump_stat(os);
  if (!is_defined()) return os << "undef ";
  const int size = get_elem_gen();
  // At most ten elements are printed, none for an empty array. The pointer counts in bytes, hence
  // the factor size.
  for (int i = 0, n = std::min(nelem(), 10); i < n; ++i) print_element(os, *this, elems<char>() + i * size);
  return os;
}

std::ostream& operator<<(std::ostream& os, const c_data& v) { return v.print(os); }

std::ostream& c_data::dump_stat(std::ostream& os) const {
  // In the order of the flag bits: names[i] belongs to 1 << i, so a new flag needs its name at the
  // same place.
  static constexpr const char* names[] = {" UNDEF", " SCALAR", " ARRAY", " ALLOC", " PTR", " REF", " SEL ", " ASS"};
  os << "type: " << ms_types[type].name << "    kind: " << kind << "    desc:";
  if (flags == 0) os << " 0";
  for (int bit = 0; bit < 8; ++bit) {
    if (!(flags & 1 << bit)) continue;
    os << names[bit];
    // The kind follows its flag directly: kind 3 gives " SEL 3".
    if (1 << bit == SEL) os << kind;
  }
  return os << "    segm: " << int(segment) << "    misc: " << int(access) << std::endl;
}

}  // namespace tq
