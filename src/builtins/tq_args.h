// For everybody who writes a built-in routine: its arguments, its keywords, and what many routines do with them.
//
//   TQ_KEYWORDS(sf_half, double);
//   void sf_half(const s_arg& a) {
//     const double half = double_arg(a, 0) / 2;
//     if (a.key_set(k_double)) a.result->set_f8(half);
//     else a.result->set_f4(float(half));
//   }
//
// makes HALF(x, /DOUBLE), once src/session/tq_registry.def has a row for it. Of its call a routine sees:
//
//   a.count, a.args[i]           the arguments; a.arg(i) is null where the caller gives none
//   a.key(k_x), a.key_set(k_x)   a keyword's cell, or null; whether it is set
//   a.result                     takes the value of a function
//   a.put({{a.key(k_x), &x}})    stores outputs, once nothing can fail any more
//   s_arg::pos(i), key_pos(k_x)  name them to checks and errors: a.args[0]->check_array(s_arg::pos(0))
#pragma once
#include <initializer_list>
#include <limits>
#include <string>
#include <vector>
#include "convert/tq_convert.h"
#include "machine/tq_builtin.h"

namespace tq {

void check_args(const s_arg& a);  // all have a value
// For an argument that takes a result. Elements and fields are refused: they come as values, so it would be lost.
void check_target(const s_arg& a, int i);

// Scalar arguments by their place, from 0 on. Numbers may be of any type, and texts that hold one.
int32_t int_arg(const s_arg& a, int i);
int32_t int_arg(const s_arg& a, int i, int32_t otherwise);  // which is taken where the caller gives none
int64_t long64_arg(const s_arg& a, int i);
double double_arg(const s_arg& a, int i);
const std::string& text_arg(const s_arg& a, int i);
const std::string& name_arg(const s_arg& a, int i);  // a text that is not empty

// Scalar keywords, and what is taken where the caller gives none: int_key(a, k_dimension, 0).
int32_t int_key(const s_arg& a, int key, int32_t otherwise);
double double_key(const s_arg& a, int key, double otherwise);
std::string text_key(const s_arg& a, int key, const std::string& otherwise = "");
int32_t int_key(const s_arg& a, int key, int32_t otherwise, int32_t low, int32_t high);  // from low to high

// A keyword with an array of exactly n elements, for numbers_of, or null where the caller gives none. Texts that hold
// numbers will do; numbers_key refuses them.
const c_data* list_key(const s_arg& a, int key, int n);
const c_data* numbers_key(const s_arg& a, int key, int n);

// The one keyword of the group that is set, or -1. Several exclude each other.
int chosen_key(const s_arg& a, std::initializer_list<int> group);

// The texts of a STRING argument, and those of a STRING value.
std::vector<std::string> texts_arg(const s_arg& a, int i);
std::vector<std::string> texts_of(const c_data* v);

// The elements of a value as numbers: numbers_of<double>(a.args[0]). What 32 bits can't hold is refused, as in scalars.
void check_32_bits(const c_data* v, double most);
template <class T>
std::vector<T> numbers_of(const c_data* v) {
  if constexpr (std::is_integral_v<T> && sizeof(T) == 4) check_32_bits(v, std::numeric_limits<T>::max());
  std::vector<T> numbers(v->nelem());
  c_data::cvt(v->nelem(), v->type, int(v->kind), v->data(), type_of<T>(), 0, numbers.data());
  return numbers;
}

// The scalar v as one element of type t, for what a routine takes in the type of its data: limits, scales, stand-ins for
// missing values. Where only numbers will do, texts are refused.
void scalar_as(const c_data* v, int position, c_data::e_type t, c_data& to);
void number_as(const c_data* v, int position, c_data::e_type t, c_data& to);

// The shape that the arguments from `first` on give: an extent each, or one array of extents.
c_array_desc shape_arg(const s_arg& a, int first);

// ---- results, for a.result and for values that a.put() stores into outputs ----

// Makes the cell a value of this shape, a scalar when it is null; its elements are to be stored.
template <class T>
T* create_like(c_data* cell, const c_array_desc* shape) {
  if (shape) cell->create_array(type_of<T>(), shape, c_data::no_zero);
  else if constexpr (std::is_same_v<T, std::string>) cell->set_sg(std::string());
  else cell->create_scalar(type_of<T>());
  return cell->elems<T>();
}

// A vector of texts, or "" when there are none.
void set_texts(c_data* result, const std::vector<std::string>& texts);

}  // namespace tq
