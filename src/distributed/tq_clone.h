// A slave begins as a copy of its master: with the same structures, common blocks, system variables, heap variables and
// compiled routines.
#pragma once
#include "distributed/tq_dtq_socket.h"

namespace tq {

class c_session;

// Returns the serial number of the message.
uint32_t send_clone(c_dtq_socket& to, c_session* session);

// What follows the header, into a session that has run nothing yet. Returns the master's directory. After an error the
// session is of no use.
std::string receive_clone(c_dtq_socket& from, const c_dtq_socket::s_header& header, c_session* session);

}  // namespace tq
