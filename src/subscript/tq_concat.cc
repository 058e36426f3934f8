// Brackets: [a, b, ...] joins values into an array.
#include <algorithm>
#include "core/tq_mismatch.h"
#include "subscript/tq_access.h"

namespace tq {

// What a bracket will give, worked out before anything is touched.
struct s_join {
  c_data::e_type type;
  unsigned sid;
  const c_struct_desc* layout;
  int size;
  const unsigned dim;  // along which the operands are joined
  std::vector<int32_t> extents;
  int32_t count = 1;

  s_join(int n, c_data** ops, unsigned dim);
  int32_t length(const c_data* v) const { return v->is_array() && v->desc->ndim > dim ? v->desc->extent(dim) : 1; }

private:
  void find_type(int n, c_data** ops);
  void find_extents(int n, c_data** ops);
};

s_join::s_join(int n, c_data** ops, unsigned dim) : dim(dim) {
  ops[0]->get_type_info(type, sid, layout, size);
  find_type(n, ops);
  find_extents(n, ops);
}

void s_join::find_type(int n, c_data** ops) {
  for (int i = 0; i < n; ++i) {
    const char *before = c_data::ms_types[type].name, *added = c_data::ms_types[ops[i]->type].name;
    type = c_data::ms_promote_db[type][ops[i]->type];
    if (type == c_data::UNDEFINED) {
      c_error error(err_undefined, i + 1);
      if (ops[i]->is_defined()) error.text = std::string(", ") + before + " and " + added + " make no array";
      throw error;
    }
    if (type == c_data::STRUCT && c_data::ms_strucs->values[ops[i]->kind]->layout_id != layout->layout_id)
      throw c_error(err_invalid_type, i + 1, "is another structure");
  }
  if (type != c_data::STRUCT) size = c_data::ms_types[type].size;
}

void s_join::find_extents(int n, c_data** ops) {
  const c_array_desc* first = ops[0]->shape();
  extents.assign(std::max(first ? first->ndim : 0, dim + 1), 1);
  if (first) std::copy_n(first->dims.begin(), first->ndim, extents.begin());

  int64_t total = 0;
  for (int i = 0; i < n; ++i) {
    const c_array_desc* d = ops[i]->shape();
    for (unsigned k = 0; k < std::max<size_t>(extents.size(), d ? d->ndim : 0); ++k) {
      const int32_t extent = d && k < d->ndim ? d->extent(k) : 1;
      const int32_t wanted = k < extents.size() ? extents[k] : 1;
      if (k == dim || extent == wanted) continue;
      const auto [less, more] = std::minmax(extent, wanted);
      if (!k) throw wrong_count(less, more);
      throw c_error(err_size_mismatch,
                    std::to_string(less) + " and " + std::to_string(more) + " in dimension " + std::to_string(k + 1));
    }
    total += length(ops[i]);
  }
  int64_t all = total;
  for (unsigned k = 0; k < extents.size(); ++k)
    if (k != dim && (all *= extents[k]) > INT32_MAX) break;
  if (all > INT32_MAX) throw c_error(err_too_many_elements);
  extents[dim] = int32_t(total);
  count = int32_t(all);
}

// Operand after operand, each in runs that lie a whole joined length apart.
static void join(const s_join& j, int n, c_data** ops, c_data* result) {
  int32_t block = 1;  // elements for each unit of the dimension
  for (unsigned k = 0; k < j.dim; ++k) block *= j.extents[k];
  const int32_t rows = j.count / (block * j.extents[j.dim]);
  const int64_t stride = int64_t(j.count / rows) * j.size;
  unsigned char* to = result->elems<unsigned char>();
  for (int i = 0; i < n; ++i) {
    c_data* v = ops[i];
    if (rows == 1) {
      c_data::cvt(v->nelem(), v->type, j.sid, v->data(), j.type, j.sid, to);
    } else {
      const s_axis run{v->nelem() / rows, 0, j.size};
      c_view(j.type, j.sid, to, run, {rows, 0, stride}).store(v);
    }
    to += int64_t(block) * j.size * j.length(v);
  }
}

// Whether a = [a, ...] only adds elements behind those of a. A temporary gives its storage to the result.
static bool grows(const s_join& j, int n, c_data** ops, const c_data* result) {
  return ops[0] == result && result->flags == (c_data::ARRAY | c_data::ALLOC) && result->type == j.type &&
         result->desc->ndim <= j.dim + 1 && std::find(ops + 1, ops + n, result) == ops + n;
}

// Adds them where the storage has room. The array grows when all is there.
static bool extend(const s_join& j, int n, c_data** ops, c_data* result) {
  if (int64_t(j.count) * (j.type == c_data::STRING ? 1 : j.size) > result->value.mem.capacity) return false;
  result->check_misc(j.type, result->desc);
  unsigned char* to = result->elems<unsigned char>() + size_t(result->nelem()) * j.size;
  for (int i = 1; i < n; ++i) {
    const int more = ops[i]->nelem();
    // What lies behind the last structure is raw memory.
    if (j.type == c_data::STRUCT)
      for (int64_t k = 0; k < more; ++k) c_data::init_struct(j.layout, to + k * j.size);
    c_data::cvt(more, ops[i]->type, int(ops[i]->kind), ops[i]->data(), j.type, int(j.sid), to);
    to += size_t(more) * j.size;
  }
  result->desc->reform(unsigned(j.extents.size()), j.extents.data(), j.count);
  return true;
}

// [x] makes an array of a scalar and passes an array on.
static void enclose(c_data* x, unsigned level, c_data* result) {
  if (!x->is_defined()) throw c_error(err_undefined, 1);
  if (x->is_array()) {
    if (x != result) result->assign(x);
  } else {
    c_data value(c_data::seg_temp);
    value.scalar_to_array(x);
    result->assign(&value);
  }
  if (result->segment == c_data::seg_temp) result->desc->cc = level + 1;
}

// [x, y, z]: single numbers of one type, by far the most common case. False: another one.
static bool join_numbers(int n, c_data** ops, c_data* result) {
  const c_data::e_type type = ops[0]->type;
  if (!c_data::ms_types[type].is_numeric) return false;
  for (int i = 0; i < n; ++i)
    if (ops[i]->flags != c_data::SCALAR || ops[i]->type != type) return false;
  const unsigned size = unsigned(c_data::ms_types[type].size);
  c_data value(c_data::seg_temp);
  value.create_vector(type, n, c_data::no_zero);
  for (int i = 0; i < n; ++i) store_plain(value.elems<char>() + i * size, &ops[i]->value, size);
  result->assign(&value);
  if (result->segment == c_data::seg_temp) result->desc->cc = 1;
  return true;
}

// What has come out of brackets is joined along the next dimension by the outer ones.
void c_machine::concat(int n, c_data** operands, unsigned level, c_data* result) {
  if (n == 1) return enclose(operands[0], level, result);
  if (join_numbers(n, operands, result)) return;
  const s_join j(n, operands, level);
  c_data* const base = operands[0]->segment == c_data::seg_temp ? operands[0] : result;
  const bool growing = grows(j, n, operands, base);
  if (growing && extend(j, n, operands, base)) {
    if (base != result) result->assign(base);
  } else {
    // An array that grows will grow again: with room for an eighth more, n steps copy some n elements, not n * n.
    std::vector<int32_t> extents = j.extents;
    if (growing && int64_t(j.count) * j.size < INT32_MAX / 8 * 7) extents[j.dim] += extents[j.dim] / 8;
    c_data value(c_data::seg_temp);
    value.create_array(j.type, j.sid, j.layout, unsigned(extents.size()), extents.data(), c_data::no_zero);
    if (growing) value.desc->reform(unsigned(j.extents.size()), j.extents.data(), j.count);
    join(j, n, operands, &value);
    result->assign(&value);
  }
  if (result->segment == c_data::seg_temp) result->desc->cc = 1;
}

}  // namespace tq
