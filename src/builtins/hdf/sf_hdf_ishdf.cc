// What HDF files and their data sets are known by, and the version of the library: HDF_EXISTS, HDF_PRO2HDFTYPE,
// HDF_ISHDF, HDF_SD_IDTOREF, HDF_SD_ISCOORDVAR, HDF_SD_NAMETOINDEX, HDF_SD_REFTOINDEX and HDF_LIB_INFO.
#include "builtins/hdf/tq_hdf.h"

namespace tq {

TQ_KEYWORDS(sp_hdf_lib_info, major, minor, release, version);

void sf_hdf_exists(const s_arg& a) { a.result->set_i2(1); }

void sf_hdf_pro2hdftype(const s_arg& a) {
  const int32_t code = int_arg(a, 0);
  a.result->set_i4(code < 0 || code > 15 ? 0 : c_hdf4::hdftype(c_data::ms_tqtypes[code]));
}

void sf_hdf_ishdf(const s_arg& a) { a.result->set_i2(int16_t(Hishdf(name_arg(a, 0).c_str()))); }

void sf_hdf_sd_idtoref(const s_arg& a) { a.result->set_i4(SDidtoref(c_hdf4::id_arg(a))); }

void sf_hdf_sd_iscoordvar(const s_arg& a) {
  const int32 id = c_hdf4::id_arg(a);
  int32 rank = FAIL, type, n_attributes;
  SDgetinfo(id, nullptr, &rank, nullptr, &type, &n_attributes);
  a.result->set_i4(rank ? SDiscoordvar(id) : 0);  // without dimensions it would end the session
}

void sf_hdf_sd_nametoindex(const s_arg& a) {
  const int32 id = c_hdf4::id_arg(a);
  text_arg(a, 1);
  c_hdf4::check_id(id);
  a.result->set_i4(SDnametoindex(id, name_arg(a, 1).c_str()));
}

void sf_hdf_sd_reftoindex(const s_arg& a) {
  const int32 id = c_hdf4::id_arg(a);
  a.args[1]->check_scalar(s_arg::pos(1));
  c_hdf4::check_id(id);
  a.result->set_i4(SDreftoindex(id, int_arg(a, 1)));
}

struct s_hdf_version {
  uint32 major = 0, minor = 0, release = 0;
  char text[c_hdf4::name_room] = {};
};

// The version is asked of the file itself, not of its data sets.
static void read_file_version(int32 id, s_hdf_version& v) {
  std::string name(size_t(c_hdf4::check(SDgetfilename(id, nullptr))) + 1, '\0');
  c_hdf4::check(SDgetfilename(id, name.data()));
  const int32 file = c_hdf4::check(Hopen(name.c_str(), DFACC_READ, 0));
  const intn result = Hgetfileversion(file, &v.major, &v.minor, &v.release, v.text);
  Hclose(file);
  c_hdf4::check(result);
}

void sp_hdf_lib_info(const s_arg& a) {
  s_hdf_version v;
  if (a.count) read_file_version(c_hdf4::check_id(c_hdf4::id_arg(a)), v);
  else c_hdf4::check(Hgetlibversion(&v.major, &v.minor, &v.release, v.text));
  c_data major, minor, release, version;
  major.set_i4(int32_t(v.major));
  minor.set_i4(int32_t(v.minor));
  release.set_i4(int32_t(v.release));
  version.set_sg(v.text);
  a.put(
      {{a.key(k_major), &major}, {a.key(k_minor), &minor}, {a.key(k_release), &release}, {a.key(k_version), &version}});
}

}  // namespace tq
