// Other programs that the session starts and waits for: SPAWN, lines that begin with "$", the compiler of modules.
#pragma once
#include <string>
#include <vector>

namespace tq {

// Whose Ctrl-C it is while both are at the terminal. The program gets it in any case.
enum e_ctrl_c { stops_both, stops_program };

// Runs a program and returns its status as the system reports it. Its output and errors can go to open files. A signal
// that ends the session goes to the program too, and ends the waiting as Ctrl-C would: error 32.
int run_program(const std::vector<std::string>& words, e_ctrl_c ctrl_c, int out = -1, int err = -1);

// The same for a command of the system's shell.
int run_in_shell(const std::string& command);

}  // namespace tq
