// CREATE_STRUCT(tag, value, ..., structure, ...): a structure put together from tags with values and from others.
#include <cctype>
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

// Flattens the positional arguments into a list of fields and a parallel list of tags, finds or
// defines a descriptor for them, then fills the result by position. Both lists must keep the same
// order and length, because one index serves for a part, its tag and its field in the result.
// Without positional arguments the result is just a structure looked up by NAME.
TQ_KEYWORDS(sf_create_struct, name);

namespace {

// A field of the new structure: a value with its tag, or field `from` of another structure.
struct s_part {
  // With `from` below 0 this is the field's own value, otherwise the whole structure that holds
  // field `from`, counted from 0. `given_tag` keeps the spelling of the caller for error messages.
  const c_data* value;
  int from = -1;
  std::string given_tag = {};
};

// White space becomes "_" before the validity test, so "my tag" passes as "MY_TAG". The error
// quotes the text as it was given.
std::string check_tag(const std::string& given) {
  if (given.empty()) throw c_error(err_empty_string);
  std::string tag = upper(given);
  std::replace_if(tag.begin(), tag.end(), [](unsigned char c) { return std::isspace(c); }, '_');
  if (!c_util::is_validname(tag)) throw c_error(err_invalid_tag, given);
  return tag;
}

std::vector<s_part> gather(const s_arg& a, std::vector<std::string>& tags) {
  std::vector<s_part> parts;
  for (int i = 0; i < a.count; ++i) {
    const c_data* arg = a.args[i];
    if (arg->type == c_data::STRUCT) {
      arg->check_scalar(s_arg::pos(i));
      const auto& names = a.session->structures.values[arg->kind]->field_names;
      for (size_t k = 0; k < names.size(); ++k) parts.push_back({arg, int(k)});
      tags.insert(tags.end(), names.begin(), names.end());
      continue;
    }
    if (arg->type != c_data::STRING) throw c_error(err_invalid_type, s_arg::pos(i));
    const std::vector<std::string> names = texts_of(arg);
    // Each name needs a value after it, which also keeps `a.args[i]` below in range. With 3
    // arguments and i = 0, two names pass and use arguments 1 and 2, while three names throw.
    if (names.size() >= size_t(a.count - i)) throw c_error(err_size_mismatch);
    for (const std::string& name : names) {
      ++i;
      a.args[i]->check_def(s_arg::pos(i));
      parts.push_back({a.args[i], -1, name});
      tags.push_back(name);
    }
  }
  // Tags taken over from structures stay as their descriptors have them.
  for (size_t i = 0; i < parts.size(); ++i)
    if (parts[i].from < 0) tags[i] = check_tag(tags[i]);
  return parts;
}

unsigned find_or_define(c_session* session, const std::string& name, const std::vector<s_part>& parts,
                        const std::vector<std::string>& tags) {
  std::vector<const c_data*> protos;
  for (const s_part& part : parts) {
    const c_data* const v = part.value;
    // A field from a structure is described by the prototype in its descriptor, so its value need
    // not be fetched yet.
    protos.push_back(part.from < 0 ? v : &session->structures.values[v->kind]->fields[part.from].proto);
  }
  const unsigned id = session->define_struct(name, tags, protos);
  // A name that was defined before must have these tags.
  const auto& names = session->structures.values[id]->field_names;
  for (size_t i = 0; i < parts.size(); ++i) {
    if (i >= names.size()) throw c_error(err_range);
    if (names[i] != tags[i]) throw c_error(err_invalid_tag, parts[i].from < 0 ? parts[i].given_tag : tags[i]);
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
  a.session->forget_structs();
  std::vector<std::string> tags;
  const std::vector<s_part> parts = gather(a, tags);
  a.result->create_struct(find_or_define(a.session, name, parts, tags));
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
