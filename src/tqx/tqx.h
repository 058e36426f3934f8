// What a loadable module includes: its routines' arguments, results and errors. A module is a shared library of
// functions like this one, described by a file of its name that ends in .tqm:
//
//   #include <tqx.h>                                          MODULE stretch
//   TQX_ROUTINE(stretch) {                                    FUNCTION stretch 1 1 factor
//     const tqx::arguments a(call);
//     const auto in = a[0].numbers();
//     const double factor = a.key(0).defined() ? a.key(0).number() : 2;
//     double* out = a.result().make<double>(a[0].shape());
//     for (size_t i = 0; i < in.size(); ++i) out[i] = factor * in[i];
//   }
//
// MAKE_DLL, 'stretch', OUTPUT_DIRECTORY='.' builds the library beside it.
#pragma once
#include <complex>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <type_traits>
#include <vector>

namespace tq {
class c_data;
struct s_arg;
}  // namespace tq

// The head of a routine that the description names.
#define TQX_ROUTINE(name) extern "C" void name(const tq::s_arg& call)

namespace tqx {

// Ends the routine with an error, which the program that called it sees.
[[noreturn]] void error(const std::string& message);

// The type of elements as the language numbers it: 1 BYTE, 2 INT, 3 LONG, 4 FLOAT, 5 DOUBLE, 6 COMPLEX, 7 STRING,
// 9 DCOMPLEX, 12 UINT, 13 ULONG, 14 LONG64, 15 ULONG64; 0 for an undefined value.
template <class T> constexpr int type_of = -1;
template <> inline constexpr int type_of<uint8_t> = 1;
template <> inline constexpr int type_of<int16_t> = 2;
template <> inline constexpr int type_of<int32_t> = 3;
template <> inline constexpr int type_of<float> = 4;
template <> inline constexpr int type_of<double> = 5;
template <> inline constexpr int type_of<std::complex<float>> = 6;
template <> inline constexpr int type_of<std::string> = 7;
template <> inline constexpr int type_of<std::complex<double>> = 9;
template <> inline constexpr int type_of<uint16_t> = 12;
template <> inline constexpr int type_of<uint32_t> = 13;
template <> inline constexpr int type_of<int64_t> = 14;
template <> inline constexpr int type_of<uint64_t> = 15;

// An argument, a keyword's value or the result. Good until the routine returns.
class value {
public:
  value(tq::c_data* cell, int position) : m_cell(cell), m_position(position) {}

  bool given() const { return m_cell; }  // which an output must be before it is written
  bool defined() const;                  // given, and with a value
  int type() const;
  std::vector<int> shape() const;  // extents, the first varies fastest; none for a scalar
  int size() const;                // number of elements

  // Reading. What does not fit the question is an error that names the argument.
  double number() const;                // of a scalar
  std::string text() const;             // of a scalar
  std::vector<double> numbers() const;  // all elements, converted
  // As they lie in memory; they must be of this type. They end when the same variable gets another value, also as a
  // result or from a called routine.
  template <class T>
  const T* elements() const {
    return static_cast<const T*>(elements(type_of<T>));
  }

  tq::c_data* cell() const { return m_cell; }  // what the system knows it by; null when not given

  // Writing, for the result and for arguments that return something.
  void set(int32_t number) const;
  void set(double number) const;
  void set(const std::string& text) const;
  template <class T, std::enable_if_t<std::is_integral_v<T> && !std::is_same_v<T, int32_t> && sizeof(T) >= 4, int> = 0>
  void set(T number) const {  // what may not fit a LONG becomes a LONG64
    set_long64(int64_t(number));
  }
  template <class T>
  T* make(const std::vector<int>& shape) const {  // zeros or empty strings, to be filled; what was there is gone
    return static_cast<T*>(make(type_of<T>, shape));
  }

private:
  void set_long64(int64_t number) const;
  const void* elements(int type) const;
  void* make(int type, const std::vector<int>& shape) const;
  tq::c_data* source() const;
  tq::c_data* target() const;

  tq::c_data* m_cell;
  int m_position;
};

class arguments {
public:
  explicit arguments(const tq::s_arg& call) : m_call(call) {}
  int count() const;                // positional ones that were given
  value operator[](int i) const;
  value key(int i) const;           // in the order of the description
  value result() const;             // of a function

private:
  const tq::s_arg& m_call;
};

// A value of the module's own, to call routines with. What it points to lives on.
class variable : public value {
public:
  variable();
  ~variable();
  variable(const variable&) = delete;
};

struct keyword {
  std::string name;
  value given;
};

// Run routines that are written in the language. They can change the variables that they get; keywords that have not
// been given are left out. False when an error has ended the routine, which has been reported. Only the thread that
// called the module may call them.
bool call_function(const std::string& name, std::initializer_list<value> arguments, const value& result,
                   std::initializer_list<keyword> keywords = {});
bool call_procedure(const std::string& name, std::initializer_list<value> arguments,
                    std::initializer_list<keyword> keywords = {});

}  // namespace tqx
