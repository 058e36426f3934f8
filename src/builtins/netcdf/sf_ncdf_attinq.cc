// NCDF_ATTCOPY, NCDF_ATTDEL, NCDF_ATTGET, NCDF_ATTINQ, NCDF_ATTNAME, NCDF_ATTPUT and NCDF_ATTRENAME: the attributes of
// netCDF files and of their variables.
#include "builtins/netcdf/tq_netcdf.h"
#include "builtins/tq_holds.h"

namespace tq {

TQ_LATE(netcdf_library, nc_copy_att);
TQ_LATE(netcdf_library, nc_del_att);
TQ_LATE(netcdf_library, nc_get_att);
TQ_LATE(netcdf_library, nc_inq_att);
TQ_LATE(netcdf_library, nc_inq_attid);
TQ_LATE(netcdf_library, nc_inq_attname);
TQ_LATE(netcdf_library, nc_put_att);
TQ_LATE(netcdf_library, nc_rename_att);

TQ_KEYWORDS(sf_ncdf_attcopy, in_global, out_global);
// Several routines have this keyword, so its key is written with the routine's own key type. Keys
// that occur in one list only are used without it.
TQ_KEYWORDS(sf_ncdf_attinq, global);
TQ_KEYWORDS(sf_ncdf_attname, global);
TQ_KEYWORDS(sp_ncdf_attdel, global);
TQ_KEYWORDS(sp_ncdf_attget, global);
TQ_KEYWORDS(sp_ncdf_attput, byte, char, double, float, global, length, long, short);
TQ_KEYWORDS(sp_ncdf_attrename, global);

namespace {

// Whose attribute a call is about. With /GLOBAL it is the file's: the variable is left out, and all that follows moves
// up by one.
struct s_owner {
  int id, variable = NC_GLOBAL;
  int next = 1;  // the argument after it

  // n_args is the number of arguments with the variable among them. For NCDF_ATTINQ it is 3: file,
  // variable and name, with the name at 2. With /GLOBAL the name is at 1, and a third argument is
  // an error.
  s_owner(const s_arg& a, int global, int n_args) {
    for (int i = 0; i < 2; ++i) a.args[i]->check_scalar(s_arg::pos(i));
    const bool is_global = a.key_set(global);
    if (is_global && a.count == n_args) throw c_error(err_too_many_args);
    if (!is_global && a.count < n_args) throw c_error(err_too_few_args);
    id = c_netcdf::id_arg(a);
    if (is_global) return;
    variable = c_netcdf::varnum(id, a.args[1]);
    next = 2;
  }
};

// An attribute as the file knows it.
struct s_attribute {
  char name[NC_MAX_NAME + 1] = "";
  nc_type type = NC_NAT;
  size_t length = 0;

  // The designator becomes a number and then the name in the file, which the second call needs.
  // Later calls use this name and not the caller's argument.
  s_attribute(const s_owner& o, const c_data* designator) {
    c_netcdf::check(nc_inq_attname(o.id, o.variable, c_netcdf::attnum(o.id, designator, o.variable), name));
    c_netcdf::check(nc_inq_att(o.id, o.variable, name, &type, &length));
  }
};

}  // namespace

void sf_ncdf_attcopy(const s_arg& a) {
  const int from = c_netcdf::id_arg(a, a.count);
  const bool in_global = a.key_set(k_in_global), out_global = a.key_set(k_out_global);
  // All five arguments are source file, variable, name, target file and variable. Each of the two
  // keywords takes one variable away, so with both of them three remain.
  const int wanted = 5 - in_global - out_global;
  if (a.count < wanted) throw c_error(err_too_few_args, 0, wanted);
  if (a.count > wanted) throw c_error(err_too_many_args, 0, wanted);
  // The places after the name are counted from it. With only the source global, the name is at 1,
  // the target file at 2 and its variable at 3.
  const int name_at = in_global ? 1 : 2;
  const int to = c_netcdf::get_id(a.args[name_at + 1]->cvt_i4());
  const int source = in_global ? NC_GLOBAL : c_netcdf::varnum(from, a.args[1]);
  const int target = out_global ? NC_GLOBAL : c_netcdf::varnum(to, a.args[name_at + 2]);
  const char* name = text_arg(a, name_at).c_str();
  c_netcdf::check(nc_copy_att(from, source, name, to, target));
  // The result is the attribute's number in the target, so it can be asked for only after the
  // copy.
  int number;
  c_netcdf::check(nc_inq_attid(to, target, name, &number));
  a.result->set_i4(number);
}

void sf_ncdf_attinq(const s_arg& a) {
  const s_owner owner(a, sf_ncdf_attinq_key::k_global, 3);
  // Called for its check alone: the attribute must be named by text, although s_attribute takes
  // the argument itself.
  text_arg(a, owner.next);
  const s_attribute attribute(owner, a.args[owner.next]);
  c_fields f;
  f.add("DATATYPE", c_data::ms_types[c_netcdf::tqtype(attribute.type)].name).add("LENGTH", int(attribute.length));
  a.session->make_struct("", f, a.result);
}

// Here the attribute is given by its number, which netCDF counts from 0, so s_attribute is not
// needed.
void sf_ncdf_attname(const s_arg& a) {
  const s_owner owner(a, sf_ncdf_attname_key::k_global, 3);
  char name[NC_MAX_NAME + 1] = "";
  c_netcdf::check(nc_inq_attname(owner.id, owner.variable, int_arg(a, owner.next), name));
  a.result->set_sg(name);
}

void sp_ncdf_attdel(const s_arg& a) {
  const s_owner owner(a, sp_ncdf_attdel_key::k_global, 3);
  c_netcdf::check(nc_del_att(owner.id, owner.variable, text_arg(a, owner.next).c_str()));
}

void sp_ncdf_attget(const s_arg& a) {
  const s_owner owner(a, sp_ncdf_attget_key::k_global, 4);
  // The variable for the value is checked before anything is read from the file.
  check_target(a, owner.next + 1);
  text_arg(a, owner.next);
  const s_attribute attribute(owner, a.args[owner.next]);
  c_data value;
  // Only an attribute with more than one element gets a dimension; lengths of 1 and 0 are
  // allocated without any.
  if (attribute.length > 1) c_netcdf::alloc(&value, attribute.type, {attribute.length});
  else c_netcdf::alloc(&value, attribute.type, {});
  // nc_get_att converts nothing and writes the elements in the attribute's own type, so the memory
  // must have been made for that type and length.
  c_netcdf::check(nc_get_att(owner.id, owner.variable, attribute.name, value.data()));
  s_arg::put(a.args[owner.next + 1], std::move(value));
}

void sp_ncdf_attput(const s_arg& a) {
  const s_owner owner(a, sp_ncdf_attput_key::k_global, 4);
  const char* name = text_arg(a, owner.next).c_str();
  c_data* value = a.args[owner.next + 1];
  value->check_def(s_arg::pos(owner.next + 1));
  // A type keyword decides how the attribute is stored; without one the type follows from the
  // value.
  const nc_type type =
      c_netcdf::type_key(a, {k_byte, k_char, k_double, k_float, k_long, k_short}, c_netcdf::netcdftype(value->type));
  const int length = int_key(a, k_length, INT32_MAX);
  if (length <= 0) throw c_error(err_range, s_arg::key_pos(k_length));
  const bool is_text = value->type == c_data::STRING;
  if (is_text && value->is_array()) throw c_error(err_netcdf, "string array not allowed");
  if (value->is_array() && value->desc->ndim > 1) throw c_error(err_netcdf, "multi-dimensional array not allowed");

  const c_data::e_type stored = c_netcdf::tqtype(type);
  // Declared outside the branches because the converted values may lie in it until nc_put_att has
  // read them.
  c_auto_mem<8> scratch;
  const void* values;
  size_t count = value->nelem();
  // Text that is stored as bytes is passed as its characters, and its size replaces the element
  // count, which is 1 for a scalar string. A string for any other type is converted like a number.
  if (is_text && stored == c_data::BYTE) {
    values = value->value.sg->data();
    count = value->value.sg->size();
  } else {
    // nc_put_att takes the values in the type of the attribute and does not convert them, so that
    // has to happen here.
    values = arg_same(value->type, value, stored, c_data::ms_types[stored].size, scratch);
    warn_of_lost_numbers(a, value, stored);
  }
  // LENGTH can only shorten: of the six characters of "metres" a LENGTH of 4 writes four, and a
  // LENGTH of 10 writes six. So nothing is read behind the value's end.
  c_netcdf::check(nc_put_att(owner.id, owner.variable, name, type, std::min(count, size_t(length)), values));
}

void sp_ncdf_attrename(const s_arg& a) {
  const s_owner owner(a, sp_ncdf_attrename_key::k_global, 4);
  text_arg(a, owner.next);
  const std::string& name = text_arg(a, owner.next + 1);
  // The old name is looked up in the file first, so an attribute that does not exist fails here,
  // before the renaming.
  const s_attribute attribute(owner, a.args[owner.next]);
  c_netcdf::check(nc_rename_att(owner.id, owner.variable, attribute.name, name.c_str()));
}

}  // namespace tq
