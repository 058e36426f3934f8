// A slave begins as a copy of its master: with the same structures, common blocks, system variables, heap variables and
// compiled routines.
#pragma once
#include "distributed/tq_dtq_socket.h"

namespace tq {

class c_session;

// What the value in the clone's header says. Older slaves know the first bit only and pass over the others, which older
// masters leave 0.
enum e_clone_value : uint32_t {
  with_details = 1,   // what follows the call areas is there
  takes_changes = 2,  // the master takes OP_PUTFILE in the form changed_file, and answers it
  live_ids_only = 4,  // of the ids of heap variables, only those in use are there
  number_shift = 8    // from this bit on: the slave's number
};

// Returns the serial number of the message.
uint32_t send_clone(c_dtq_socket& to, c_session* session, uint32_t slave_number);

// What follows the header, into a session that has run nothing yet. Returns the master's directory. After an error the
// session is of no use.
std::string receive_clone(c_dtq_socket& from, const c_dtq_socket::s_header& header, c_session* session);

}  // namespace tq
