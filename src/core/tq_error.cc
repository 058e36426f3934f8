// Message table and formatting of errors.
#include "core/tq_error.h"

#include "core/tq_data.h"

namespace tq {

std::string c_error::ms_last;

const std::string c_error::ms_msgs[err_count] = {
#define TQ_ERROR(number, name, text) text,
#include "core/tq_errors.def"
#undef TQ_ERROR
};
#define TQ_ERROR(number, name, text) static_assert(err_##name == number);
#include "core/tq_errors.def"
#undef TQ_ERROR

// What has no name of its own may be gone when the error is reported: cells on the stack and temporaries. These stand
// for them.
static const c_data s_unnamed, s_expression(c_data::seg_temp);

static const c_data* lasting(const c_data* data) {
  if (!data) return nullptr;
  if (data->segment == c_data::seg_local) return &s_unnamed;
  if (data->segment != c_data::seg_temp) return data;
  return data->flags & c_data::REF && data->kind == c_data::ref_cell ? data->target : &s_expression;
}

c_error::c_error(e_errno code, const c_data* data) : code(code), data(lasting(data)) {
  if (data && code == err_invalid_type) text = c_data::ms_types[data->type].name;
}

// What has no name may be told by the text, which else goes on after the name. Names and texts that the message has no
// place for follow it.
const std::string& c_error::format(const std::string& value_name) const {
  const std::string& message = ms_msgs[code];
  const std::string& name = value_name.empty() && message.find("%s") == std::string::npos ? text : value_name;
  std::string out;
  bool has_place = false;
  for (size_t i = 0; i < message.size(); ++i) {
    if (message[i] != '%') {
      out += message[i];
      continue;
    }
    // Substituted texts are not scanned again; a character that is no placeholder vanishes with its "%".
    switch (++i < message.size() ? message[i] : 0) {
      case 'd':
        out += name;
        if ((code == err_undefined || (code == err_range && data)) && !value_name.empty()) out += text;
        if (out.ends_with(' ') && message.compare(i + 1, 1, " ") == 0) ++i;
        break;
      case 's': out += text; break;
      case 'n': out += std::to_string(number); continue;
      case 'f': out += names; continue;
      default: break;
    }
    has_place = true;
  }
  const bool is_real = !value_name.empty() && value_name[0] != '(';  // and no placeholder
  if (is_real && message.find('%') == std::string::npos) out += ": " + value_name;
  if (!has_place && !text.empty()) out += ": " + text;
  return ms_last = std::move(out);
}

}  // namespace tq
