// Values as text on a unit: free format and under a compiled format.
#include <climits>

#include "core/tq_signal.h"
#include "io/tq_format.h"
#include "io/tq_unit.h"
#include "session/tq_session.h"

namespace tq {

void c_file_unit::write(int n, c_data** values, c_format* format) {
  check_write();
  for (int i = 0; i < n; ++i) values[i]->check_def(i + 1);
  {
    s_hold hold(*m);
    if (format) write_formatted(n, values, format);
    else write_free(n, values);
  }
  settle();
}

void c_file_unit::print(int n, c_data** values, c_format* format) {
  {
    s_hold hold(*m);
    write(n, values, format);
    if (!format) write();
  }
  settle();
}

// A few values are written whole even after Ctrl-C, which then ends the program behind them.
void c_file_unit::put_value(const std::string& text, int wrap) {
  if (transfer_count > 1000 && c_signal::sigint) {
    if (column) write();  // the report stands on a line of its own
    check_interrupt();
  }
  if (text.empty()) return;
  put(text.data(), text.size(), wrap);
  echo(text.data(), text.size());
}

// ---- free format ----

static std::string pointer_text(t_pt p) {
  return p.id ? "<PtrHeapVar" + std::to_string(p.id) + ">" : "<NullPointer>";
}

static std::string object_text(t_ob o) {
  if (!o.id) return "<NullObject>";
  c_machine& machine = *g_session->machine;
  const std::string name = "<ObjHeapVar" + std::to_string(o.id);
  if (!machine.heap_valid(o.id, c_data::seg_obj)) throw c_error(err_invalid_object, name + ">");
  return name + "(" + machine.obj_addr(o.id, 0)->get_struct_name() + ")>";
}

// The elements of one run. Strings are separated by blanks, and by one from what stands before them when an earlier
// value has been written; all other texts have their distance in themselves.
void c_file_unit::write_run(const c_data_s11n::s_elem& e, bool is_first_value) {
  static const std::string blank = " ";
  std::string text;
  switch (e.type) {
    case c_data::STRING: {
      const auto* s = static_cast<const std::string*>(e.data);
      for (int i = 0; i < e.count; ++i, ++transfer_count) {
        if (is_first_value ? i > 0 : e.count > 1) put_value(blank, 0);
        put_value(s[i], 1);
      }
      return;
    }
    case c_data::POINTER:
      for (int i = 0; i < e.count; ++i, ++transfer_count) put_value(pointer_text(static_cast<t_pt*>(e.data)[i]), 0);
      return;
    case c_data::OBJREF:
      for (int i = 0; i < e.count; ++i, ++transfer_count) put_value(object_text(static_cast<t_ob*>(e.data)[i]), 0);
      return;
    case c_data::STRUCT: case c_data::UNDEFINED: throw c_error(err_internal);
    default:
      with_type(e.type, [&](auto type) {
        const auto* v = static_cast<const decltype(type)*>(e.data);
        for (int i = 0; i < e.count; ++i, ++transfer_count) {
          num_to_str(v + i, text, nullptr);
          put_value(text, 0);
        }
      });
  }
}

// Rows of arrays stand on lines of their own, planes are separated by an empty line; the breaks come before what
// follows, and so not behind the last value.
void c_file_unit::write_free(int n, c_data** values) {
  int before = 0;
  for (int i = 0; i < n; ++i) {
    c_data_s11n walk(values[i]);
    c_data_s11n::s_elem e;
    e.mode = c_data_s11n::keep_complex | c_data_s11n::by_rows;
    while (walk.next(e)) {
      if ((before & c_data_s11n::array_data) && column) write();
      if (before & c_data_s11n::plane_ends) write();
      before = e.flags;
      if (e.flags & c_data_s11n::struct_begins) put_value(std::string(e.begins, '{'), 0);
      write_run(e, i == 0);
      if (e.flags & c_data_s11n::struct_ends) put_value(std::string(e.ends, '}'), 0);
      if (e.flags & c_data_s11n::last) break;
    }
  }
}

// ---- under a format ----

// Performs the items up to the next one for data, which is returned. When the format starts over, a new line begins.
s_fmt_code* c_file_unit::next_write_item(c_format* format, int mode, bool more) {
  s_fmt_code* item = format->next(c_format::e_revert(mode));
  if (format->reverted) write();
  for (; item && !c_format::is_data(*item); item = format->next(c_format::no_revert)) switch (item->code) {
      case s_fmt_code::fmt_text: put_value(item->text, 0); break;
      case s_fmt_code::fmt_slash: write(); break;
      case s_fmt_code::fmt_x: put_value(std::string(item->width, ' '), 0); break;
      case s_fmt_code::fmt_colon:
        if (!more) return nullptr;
        break;
      default: break;
    }
  if (item || mode == c_format::no_revert) return item;
  if (format->repeats_data) return next_write_item(format, mode, more);
  // What is left gets the default form, each value on a line of its own.
  write();
  return nullptr;
}

void c_file_unit::write_formatted(int n, c_data** values, c_format* format) {
  // A format decides where its lines end, unless a width was asked for.
  struct s_width {
    unsigned& now;
    const unsigned before;
    ~s_width() { now = before; }
  } const keep{width, width};
  if (!m->keeps_width) width = UINT_MAX;
  std::string text;
  const auto write_all = [&](auto* v, int count) {
    for (int i = 0; i < count; ++i) {
      num_to_str(v + i, text, next_write_item(format, c_format::revert, true));
      put_value(text, 0);
    }
  };
  format->start();
  for (int i = 0; i < n; ++i) {
    c_data_s11n walk(values[i]);
    c_data_s11n::s_elem e;
    e.mode = c_data_s11n::keep_complex;
    while (walk.next(e)) {
      if (!c_data::ms_types[e.type].is_numstr)
        throw c_error(e.type == c_data::POINTER ? err_pointer_not_allowed : err_object_not_allowed, values[i]);
      with_type(e.type, [&](auto type) {
        using T = decltype(type);
        for (int k = 0; k < e.count; ++k, ++transfer_count) {
          T* v = static_cast<T*>(e.data) + k;
          // Complex numbers take an item for each part.
          if constexpr (std::is_same_v<T, std::complex<float>>) write_all(reinterpret_cast<float*>(v), 2);
          else if constexpr (std::is_same_v<T, std::complex<double>>) write_all(reinterpret_cast<double*>(v), 2);
          else write_all(v, 1);
        }
      });
      if (e.flags & c_data_s11n::last) break;
    }
  }
  next_write_item(format, c_format::no_revert, false);
  if (!format->has_dollar) write();
}

}  // namespace tq
