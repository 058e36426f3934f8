// FLUSH, units: buffered output goes to their files.
#include "builtins/io/tq_unit_args.h"

namespace tq {

// Resolves the units in a first loop and flushes in a second, so a bad argument raises its error
// before anything is flushed; kinds other than the four listed are passed over.
void sp_flush(const s_arg& a) {
  std::vector<c_file_unit*> units;
  for (int i = 0; i < a.count; ++i) {
    a.args[i]->check_scalar(s_arg::pos(i));
    a.args[i]->check_pod(s_arg::pos(i));
    units.push_back(unit_arg(a, i));
  }
  for (c_file_unit* unit : units) switch (unit->kind()) {
      case c_file_unit::file_write: case c_file_unit::file_update: case c_file_unit::gzip_write:
      case c_file_unit::string_write: unit->flush();
      default: break;
    }
}

}  // namespace tq
