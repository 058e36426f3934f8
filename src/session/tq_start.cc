// The way into the system: tqmain finds out about the machine, reads the options and the environment, makes the
// session and hands over to its main loop.
#include <fcntl.h>
#include <unistd.h>
#include <x86intrin.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "core/tq_failure.h"
#include "core/tq_osdep.h"
#include "core/tq_signal.h"
#include "core/tq_util.h"
#include "core/tq_version.h"
#include "distributed/tq_daemon.h"
#include "distributed/tq_distributed.h"
#include "graphics/tq_window_system.h"
#include "io/tq_console.h"
#include "io/tq_io.h"
#include "session/tq_getopt.h"
#include "session/tq_session.h"

namespace tq {

c_getopt* c_session::ms_options = nullptr;
s_host_info c_session::ms_host_info;
std::string c_session::ms_tqdir;
std::vector<std::string> c_session::ms_startup;
int c_session::ms_slave = 0;
bool c_session::ms_has_failed = false;

static const char short_options[] = "hv";
static const char long_options[] =
    "cache:,ncpu:,print,cmd,gui,help,daemon,fg,no-history,host=,port=,logfile=,output=,"
    "msr,mmx,sse,sse2,no-msr,no-mmx,no-sse,no-sse2,no-simd";

static const char help_text[] =
    " -h:           help                           \n"
    " -v:           show host info                 \n"
    " -args WORDS:  words for the program          \n"
    " --cache=N:    sets L1 data cache to N KByte  \n"
    " --ncpu=N:     sets # of used CPU's to N      \n"
    " --cmd:        starts in command line mode    \n"
    " --gui:        starts in GUI mode             \n"
    " --mmx:        use MMX extension              \n"
    " --sse:        use SSE extension              \n"
    " --sse2:       use SSE2 extension             \n"
    " --no-mmx:     don't use MMX extension        \n"
    " --no-sse:     don't use SSE extension        \n"
    " --no-sse2:    don't use SSE2 extension       \n"
    " --no-history: without a history of lines     \n"
    " --daemon:     works for other sessions       \n"
    " --host=NAME:  where the daemon listens       \n"
    " --port=N:     its port instead of 30303      \n"
    " --logfile=F:  its log                        \n";

static s_host_info probe_host() {
  s_host_info host;
  if (const long n = sysconf(_SC_NPROCESSORS_CONF); n > 0) host.ncpu = int(n);
  if (const long bytes = sysconf(_SC_LEVEL1_DCACHE_SIZE); bytes >= 1024) host.cache_kb = int(bytes / 1024);
  return host;  // every 64-bit processor has the rest
}

// What the user says about the machine goes before what was found.
static void override_host(const c_getopt& options, s_host_info& host) {
  const struct { const char* name; int s_host_info::*flag; } flags[] = {
      {"msr", &s_host_info::cycle_counter}, {"mmx", &s_host_info::mmx},
      {"sse", &s_host_info::sse}, {"sse2", &s_host_info::sse2}};
  for (const auto& [name, flag] : flags) {
    if (options.get_int_opt(name)) host.*flag = 1;
    if (options.get_int_opt(std::string("no-") + name)) host.*flag = 0;
  }
  if (options.get_int_opt("no-simd")) host.mmx = host.sse = host.sse2 = 0;
  if (const int n = options.get_int_opt("ncpu"); n >= 1 && n <= 64) host.ncpu = n;
  if (const int kb = options.get_int_opt("cache"); kb > 0) host.cache_kb = kb;
}

static void read_options(int argc, char** argv) {
  std::vector<std::string> words;
  split_line(c_osdep::getenv("TQ_OPTION"), words, " \t\f");
  words.insert(words.end(), argv + 1, argv + argc);
  c_session::ms_options = new c_getopt(short_options, long_options, words);
  const c_getopt& options = *c_session::ms_options;

  if (!options.undefined.empty()) {
    std::printf("option not defined: %s\n", options.undefined.c_str());
    std::exit(1);
  }
  if (options.get_int_opt("h") || options.get_int_opt("help")) {
    std::fputs(help_text, stdout);
    std::exit(0);
  }
  c_session::ms_slave = options.get_int_opt("daemon");
  // The history that the daemon knows is older than what its user has typed since.
  if (options.get_int_opt("no-history") || c_session::ms_slave) c_input_command::ms_hist = 0;
}

// Processor clock in MHz, measured over a tenth of a second.
static int measure_clock() {
  using clock = std::chrono::steady_clock;
  const auto start = clock::now();
  const uint64_t ticks = __rdtsc();
  double seconds;
  do seconds = std::chrono::duration<double>(clock::now() - start).count();
  while (seconds < 0.1);
  return int(double(__rdtsc() - ticks) / seconds / 1e6 + 0.499);
}

static void print_host(c_file_unit* out) {
  const s_host_info& host = c_session::ms_host_info;
  const auto yes_no = [](int flag) { return flag ? "yes" : "no"; };
  out->write_nl("number of CPU's:  " + std::to_string(host.ncpu));
  out->write_nl("CPU speed:        " + std::to_string(measure_clock()) + " MHz");
  out->write_nl("L1 data cache:    " + std::to_string(host.cache_kb) + " Kbyte");
  out->write_nl(std::string("cycle counter:    ") + yes_no(host.cycle_counter));
  out->write_nl(std::string("MMX extension:    ") + yes_no(host.mmx));
  out->write_nl(std::string("SSE extension:    ") + yes_no(host.sse));
  out->write_nl(std::string("SSE2 extension:   ") + yes_no(host.sse2));
  out->write();
}

static void print_banner(c_file_unit* err) {
  for (const char* line :
       {"", "Tanqor Language " TQ_VERSION " (linux x86_64 m64)", "",
        "If this program is older than 3-6 months, consider downloading a newer version.", "", "", ""})
    err->write_nl(line);
}

// The system's own start-up file, then those of the user.
static std::vector<std::string> startup_files() {
  std::vector<std::string> users;
  std::string names = c_osdep::getenv("TQ_STARTUP");
  if (names.empty()) names = c_osdep::getenv("PRO_STARTUP");
  split_line(names, users, " \t\f");
  users.insert(users.begin(), c_session::ms_tqdir + "/lib/system_functions.pro");
  return users;
}

// Whoever starts the system with closed channels gets no other file in their place.
static void open_channels() {
  for (int fd = STDIN_FILENO; fd <= STDERR_FILENO; ++fd)
    if (fcntl(fd, F_GETFD) < 0) open("/dev/null", O_RDWR);
}

// Returns in the daemon once a signal has ended it, and in each of its slaves when that has done its work.
static void run_daemon(const c_getopt& options) {
  std::string port = options.get_string_opt("port");
  if (port.empty()) port = dtq_default_port;
  unsetenv("DISPLAY");  // slaves open windows where !SLAVE says
  c_tcp_server server(options.get_string_opt("host"), port, options.get_string_opt("logfile"),
                      options.get_int_opt("fg"));
  server.serve_requests([](int fd) {
    auto& slave = g_session->distributed->slave;
    slave = std::make_unique<c_slave>(g_session, fd);
    try {
      slave->run();
    } catch (const c_error&) {
      // The master is another user, or speaks another version. It sees that the connection ends.
    }
  });
}

static void start(int argc, char** argv) {
  open_channels();
  read_options(argc, argv);
  c_session::ms_host_info = probe_host();
  override_host(*c_session::ms_options, c_session::ms_host_info);
  c_signal::setup();
  c_session::ms_tqdir = c_osdep::getenv("TQ_DIR");
  if (c_session::ms_tqdir.empty()) throw c_error(err_internal, "TQ_DIR not set");
  c_session::ms_startup = startup_files();

  if (c_session::ms_options->get_int_opt("gui") && !c_session::ms_slave)
    c_console::use(&c_window_system::open().console());
  c_session* session = new c_session;
  c_spare_memory();  // sets it aside
  if (!c_session::ms_slave) print_banner(session->err);
  if (c_session::ms_options->get_int_opt("v")) print_host(session->out);
  if (c_session::ms_slave) return run_daemon(*c_session::ms_options);
  session->startup();
  session->commander(c_session::ms_options->files);
}

}  // namespace tq

extern "C" int tqmain(int argc, char** argv, char** envp) {
  try {
    tq::start(argc, argv);
  } catch (...) {
    const tq::c_spare_memory spare;
    std::fprintf(stderr, "%% Error: %s\n", tq::caught_error().print().c_str());
    return 1;
  }
  tq::c_session::exit();
}
