// Subscripts and tags: what one access names, and the view of the selected elements through which they are read and
// stored. Serves the machine's subscript instructions, pending selections and brackets, and built-ins that move
// elements in patterns.
#pragma once
#include <algorithm>
#include <boost/container/small_vector.hpp>
#include "core/tq_data.h"
#include "machine/tq_place.h"

namespace tq {

class c_machine;
namespace arch { struct t_rcode; }

// One subscript as it was written. It knows no array yet: bounds are tested when it is applied.
class c_subscript {
public:
  enum e_form : uint8_t { all, index, range, list };

  e_form form = all;
  int32_t lo = 0;
  int32_t hi = to_end;
  int32_t step = 1;

  static constexpr int32_t to_end = INT32_MIN;

  // From a scalar or an array of indices. With `keep` the access comes later: the indices are taken over or copied,
  // because the program may change them until then.
  void set_value(c_data* v, bool keep);
  // lo:hi:step, where hi and step may be missing (null).
  void set_range(c_data* lo, c_data* hi, c_data* step);

  // The indices of a list: a LONG array.
  const c_data* indices() const { return m_borrowed ? m_borrowed : &m_own; }

private:
  const c_data* m_borrowed = nullptr;
  c_data m_own;
};
using t_subscripts = boost::container::small_vector<c_subscript, 4>;

// A range error that tells the subscript, of a dimension or an array with `count` elements.
[[noreturn]] void subscript_error(const c_data* owner, int32_t subscript, int32_t count);

// Positions along one dimension: steps of equal length, or a list of indices, which are clamped to 0..limit.
struct s_axis {
  int32_t count = 1;
  int32_t limit = 0;
  int64_t step = 0;  // bytes
  const int32_t* list = nullptr;

  int64_t at(int32_t k) const { return (list ? std::clamp(list[k], 0, limit) : k) * step; }
};

// Selected elements of a value: where they lie and what shape they have together. Subscripts and tags narrow it.
// It refers to the value and to the subscripts, which must outlive it.
class c_view {
public:
  explicit c_view(c_data* v);
  // Elements in memory that belong to no cell, in up to two dimensions.
  c_view(c_data::e_type type, unsigned sid, void* base, s_axis inner, s_axis outer = {});

  c_view(c_view&&) = default;
  c_view& operator=(c_view&&) = default;

  c_data::e_type type;
  unsigned sid;
  const c_struct_desc* layout;
  int size;  // bytes of an element

  using t_shape = boost::container::small_vector<int32_t, 4>;

  bool is_single() const { return m_shape.empty(); }
  int64_t count() const;  // any number above 2^31-1 stands for all of them
  int32_t nelem() const;  // the same, refused where no value could have so many elements
  const t_shape& shape() const { return m_shape; }
  const c_data* owner() const { return m_owner; }

  // tagged: the access has tags too, and then a list of indices gives no trailing dimensions of 1.
  void select(const t_subscripts& subs, bool tagged = false);
  void tag(unsigned field);
  void go_to(const s_place& place);  // from all elements of a variable
  void merge() { m_pending = none; }  // further subscripts apply to all elements, not to those of the last field

  // The elements as a new value of the result, which is neither the value itself nor an index list.
  void read(c_data* result) const;
  void read(void* dense) const;  // one after the other
  // A value of their type and shape that owns no elements, unless it is a single number or text.
  void describe(c_data* result) const;
  // Stores the elements of a value, converted: one for all, or one for each.
  void store(const c_data* value, bool may_be_longer = false) const;
  void store(const void* dense) const;  // elements of the right type
  void fill(const void* element) const;

private:
  static constexpr int none = -1;
  using t_axes = boost::container::small_vector<s_axis, 4>;

  void set_layout();
  void take_form(const c_data& field);
  int64_t place_of_first() const;
  void select_flat(const c_subscript& s, t_axes& axes, t_shape& shape);
  void select_paired(const t_subscripts& subs, t_axes& axes, t_shape& shape);
  void select_crossed(const t_subscripts& subs, t_axes& axes, t_shape& shape);
  s_axis select_axis(const c_subscript& s, s_axis dim, bool strict);
  bool is_regular() const;
  void select_irregular(const t_subscripts& subs, bool tagged);
  [[noreturn]] void range_error() const { throw c_error(err_range, m_owner); }

  const c_data* m_owner = nullptr;  // for the marks and for messages
  unsigned char* m_base = nullptr;
  t_axes m_axes;    // the first varies fastest
  t_shape m_shape;  // of the elements together; empty for a single one
  int m_pending = none;  // leading dimensions that belong to the last field, to which further subscripts apply
  std::vector<std::vector<int32_t>> m_offsets;  // lists that the axes use
};

// One step of a chained access.
struct c_select {
  enum e_kind : uint8_t { subscripts, tag, separator, place };
  e_kind kind = subscripts;
  t_subscripts subs;
  s_place to;  // of a place, which comes first
  // A tag: the field and the structure that it was found in, or id 0 where the structure is known only when the access
  // is carried out. Then the instruction finds it again.
  unsigned sid = 0;
  unsigned field = 0;
  const arch::t_rcode* site = nullptr;
};

// A chained access, a[i].b[j]: the variable it starts from and its steps. Owned by the cell of a general selection.
class c_select_list {
public:
  s_data_ref base;
  std::vector<c_select> levels;  // the first n count; the others keep their storage
  unsigned n = 0;
  bool has_tags = false;
  // What the access gives so far, for the next tag; UNDEFINED where that is not known yet.
  c_data::e_type type = c_data::UNDEFINED;
  unsigned sid = 0;

  static c_select_list* alloc();
  static void free(c_select_list* list);
  c_select& add(c_select::e_kind kind);
  void add_tag(unsigned sid, unsigned field);
  void add_tag(const arch::t_rcode* site, unsigned field);  // found later
  void add_place(const s_place& place);
  void copy(const c_select_list& src);

private:
  void reset();
};

}  // namespace tq
