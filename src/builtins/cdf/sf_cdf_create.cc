// CDF_CREATE: makes a new CDF file.
#include "builtins/cdf/tq_cdf.h"
#include "builtins/tq_excluded.h"

namespace tq {

TQ_KEYWORDS(sf_cdf_create, alphaosf1_decoding, alphaosf1_encoding, alphavmsd_decoding, alphavmsd_encoding,
            alphavmsg_decoding, alphavmsg_encoding, alphavmsi_decoding, alphavmsi_encoding, clobber, col_major,
            decstation_decoding, decstation_encoding, host_decoding, host_encoding, hp_decoding, hp_encoding,
            ibmpc_decoding, ibmpc_encoding, ibmrs_decoding, ibmrs_encoding, mac_decoding, mac_encoding, multi_file,
            network_decoding, network_encoding, next_decoding, next_encoding, row_major, sgi_decoding, sgi_encoding,
            single_file, sun_decoding, sun_encoding, vax_decoding, vax_encoding);

struct s_machine {
  int code, encoding, decoding;
};
static constexpr s_machine machines[] = {
    {1, k_network_encoding, k_network_decoding},       {2, k_sun_encoding, k_sun_decoding},
    {3, k_vax_encoding, k_vax_decoding},               {4, k_decstation_encoding, k_decstation_decoding},
    {5, k_sgi_encoding, k_sgi_decoding},               {6, k_ibmpc_encoding, k_ibmpc_decoding},
    {7, k_ibmrs_encoding, k_ibmrs_decoding},           {8, k_host_encoding, k_host_decoding},
    {9, k_mac_encoding, k_mac_decoding},               {11, k_hp_encoding, k_hp_decoding},
    {12, k_next_encoding, k_next_decoding},            {13, k_alphaosf1_encoding, k_alphaosf1_decoding},
    {14, k_alphavmsd_encoding, k_alphavmsd_decoding},  {15, k_alphavmsg_encoding, k_alphavmsg_decoding},
    {16, k_alphavmsi_encoding, k_alphavmsi_decoding},
};

// The code of the only keyword that is set.
static int machine_key(const s_arg& a, int s_machine::*key, int otherwise) {
  int code = 0, first = 0;
  for (const s_machine& m : machines) {
    if (!a.key_set(m.*key)) continue;
    if (code) throw excluded_keys(a, {first, m.*key});
    code = m.code;
    first = m.*key;
  }
  return code ? code : otherwise;
}

void sf_cdf_create(const s_arg& a) {
  const std::string name = c_cdf::file_arg(a);
  c_cdf_file::s_form form;
  if (c_data* dims = a.arg(1)) {
    dims->check_def(s_arg::pos(1));
    if (dims->nelem() > cdf_max_dims) throw c_error(err_too_many_dims, s_arg::pos(1));
    form.dims = numbers_of<int32_t>(dims);
  }
  const bool is_multi = chosen_key(a, {k_single_file, k_multi_file}) == k_multi_file;
  form.row_major = chosen_key(a, {k_row_major, k_col_major}) != k_col_major;
  form.encoding = machine_key(a, &s_machine::encoding, cdf_host_encoding);
  const int decoding = machine_key(a, &s_machine::decoding, form.encoding);
  if (form.row_major) std::reverse(form.dims.begin(), form.dims.end());
  cdf_require(!is_multi, cdf_bad_format);

  auto file = c_cdf_file::create(name, form, a.key_set(k_clobber));
  file->decoding = decoding;
  a.result->set_u8(c_cdf::add_id(a, std::move(file)));
}

}  // namespace tq
