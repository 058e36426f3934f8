// Signals of the process as flags that everybody polls who runs or waits for long.
#pragma once
#include <atomic>
#include <csignal>

namespace tq {

// Flags that signal handlers and operators raise and the machine polls.
class c_signal {
public:
  static volatile std::sig_atomic_t sigint;
  static volatile std::sig_atomic_t end_batch;  // Ctrl-C also ends the batch files that run
  static volatile std::sig_atomic_t was_interrupted;  // by Ctrl-C, at any time
  // The signal that ends the session, or 0. It also raises sigint, which stays: whatever runs or waits stops as after
  // Ctrl-C, and the main loop leaves through c_session::exit.
  static volatile std::sig_atomic_t ending;
  // From there on nothing is left to stop, and its waits are for what slaves still send.
  static volatile std::sig_atomic_t leaving;
  static volatile std::sig_atomic_t terminal;  // it was given back to the process, or has another size
  static std::atomic<int> intdiv;  // an integer was divided by zero
  static void setup();
  static void clear_interrupt();    // once Ctrl-C has taken effect
  static void handle_child();       // ended children leave no zombies
  static void handle_terminal();
  // Waits until the channel can be read. False when one of the flags above was raised, also just before the wait.
  static bool wait_for_input(int fd);
  // Does the waiting once there are windows, which it serves meanwhile: until one of the two channels can be read.
  static void (*serve_windows)(int fd, int raised);
  static void clear_math();

  using t_handler = void (*)(int);
  static t_handler set_sigfun(int signal, t_handler handler);  // returns the old one
};

// For transfers, searches and all else that may take long: error 32 once Ctrl-C has been typed.
void check_interrupt();

// Waits until the channel can be read, or for this time: false. Without a channel (-1) for the time only. Ctrl-C is
// error 32.
bool wait_for_channel(int fd, double seconds);

}  // namespace tq
