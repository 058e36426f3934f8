// JOURNAL: keeps a file of what is typed and printed, which can be run again as a batch file.
#include "core/tq_clock.h"
#include "core/tq_osdep.h"
#include "core/tq_version.h"
#include "io/tq_io.h"
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

static void start_journal(c_session* session, const std::string& name) {
  c_file_unit* unit = session->get_file_unit(session->get_lun());
  if (!name.empty()) session->refuse_source(name);
  unit->open(name.empty() ? "tqsave.pro" : name, c_file_unit::file_write);  // the last journal may have been run again
  unit->width = session->get_file_unit(-2)->width + 1;  // for the ";" before printed lines
  for (const std::string& line :
       {std::string("; Tanqor Language " TQ_VERSION " (linux x86_64 m64 f64)  "),
        "; Working directory: " + c_osdep::getcwd(),
        "; Date: " + c_clock::date(), std::string(";")})
    unit->write_nl(line);
  c_file_unit::set_journal(unit);
}

void sp_journal(const s_arg& a) {
  std::string text;
  if (const c_data* v = a.arg(0)) {
    v->check_scalar(s_arg::pos(0));
    v->check_sg(s_arg::pos(0));
    text = *v->value.sg;
  }
  c_file_unit* const running = c_file_unit::ms_journal;
  if (!running) return start_journal(a.session, text);
  if (!a.count) return running->close();
  running->write_nl(text);
  running->flush();
}

}  // namespace tq
