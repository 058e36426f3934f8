// CREATE_STRUCT(tag, value, ..., structure, ...): a structure put together from tags with values and from others.
#include <cctype>
#include "builtins/tq_args.h"
#include "session/tq_system.h"

namespace tq {

TQ_KEYWORDS(sf_create_struct, name);

namespace {

// A field of the new structure: a value with its tag, or field `from` of another structure.
struct s_part {
  std::string tag, given_tag;
  const c_data* value;
  int from = -1;
};

std::string check_tag(const std::string& given) {
  if (given.empty()) throw c_error(err_empty_string);
  std::string tag = upper(given);
  std::replace_if(tag.begin(), tag.end(), [](unsigned char c) { return std::isspace(c); }, '_');
  if (!c_util::is_validname(tag)) throw c_error(err_invalid_tag, given);
  return tag;
}

std::vector<s_part> gather(const s_arg& a) {
  std::vector<s_part> parts;
  for (int i = 0; i < a.count; ++i) {
    const c_data* arg = a.args[i];
    if (arg->type == c_data::STRUCT) {
      arg->check_scalar(s_arg::pos(i));
      const auto& names = a.session->structures.values[arg->kind]->field_names;
      for (size_t k = 0; k < names.size(); ++k) parts.push_back({names[k], names[k], arg, int(k)});
      continue;
    }
    if (arg->type != c_data::STRING) throw c_error(err_invalid_type, s_arg::pos(i));
    const std::vector<std::string> tags = texts_of(arg);
    if (tags.size() >= size_t(a.count - i)) throw c_error(err_size_mismatch);
    for (const std::string& tag : tags) {
      ++i;
      a.args[i]->check_def(s_arg::pos(i));
      parts.push_back({"", tag, a.args[i]});
    }
  }
  for (s_part& part : parts)
    if (part.from < 0) part.tag = check_tag(part.given_tag);
  return parts;
}

unsigned find_or_define(c_session* session, const std::string& name, const std::vector<s_part>& parts) {
  std::vector<std::string> tags;
  std::vector<const c_data*> protos;
  for (const s_part& part : parts) {
    tags.push_back(part.tag);
    protos.push_back(part.from < 0 ? part.value : &session->structures.values[part.value->kind]->fields[part.from].proto);
  }
  const unsigned id = session->define_struct(name, tags, protos);
  // A name that was defined before must have these tags.
  const auto& names = session->structures.values[id]->field_names;
  for (size_t i = 0; i < parts.size(); ++i) {
    if (i >= names.size()) throw c_error(err_range);
    if (names[i] != tags[i]) throw c_error(err_invalid_tag, parts[i].given_tag);
  }
  return id;
}

}  // namespace

void sf_create_struct(const s_arg& a) {
  const std::string name = a.has_key(k_name) ? upper(text_key(a, k_name)) : "";
  if (!a.count) {
    if (name.empty()) throw c_error(err_empty_string);
    return a.result->create_struct(a.session->get_struct(name));
  }
  const std::vector<s_part> parts = gather(a);
  a.result->create_struct(find_or_define(a.session, name, parts));
  for (size_t i = 0; i < parts.size(); ++i) {
    const s_part& part = parts[i];
    if (part.from < 0) {
      a.result->set_field(unsigned(i), part.value);
      continue;
    }
    c_data field;
    part.value->get_field(unsigned(part.from), &field);
    a.result->set_field(unsigned(i), &field);
  }
}

}  // namespace tq
