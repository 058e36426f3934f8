// The program tq as its users start it: options, environment, input from pipes and terminals.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <spawn.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <utility>

#include "core/tq_signal.h"

using tq::c_signal;
namespace fs = std::filesystem;

namespace {

using t_clock = std::chrono::steady_clock;

// No test takes this long unless a program hangs, however busy the machine is.
constexpr std::chrono::seconds patience{60};

struct s_result {
  // Stays -1, as finish() has it, for a program that did not exit by itself.
  int status = -1;
  std::string out, err;
};

// A file that does not exist yet gives an empty text, just as an empty one does, so tests can call
// this in a loop until something has been written.
std::string read_file(const fs::path& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

// The pointers lead into the given strings, which must outlive the list; the null at the end is
// what posix_spawn expects of both arguments and environment.
std::vector<char*> pointers(const std::vector<std::string>& texts) {
  std::vector<char*> list;
  for (const std::string& text : texts) list.push_back(const_cast<char*>(text.c_str()));
  list.push_back(nullptr);
  return list;
}

// A folder of its own, which is home and working directory of the programs that a test starts.
class program : public testing::Test {
protected:
  program() {
    // mkdtemp replaces the X's in place, hence a string that can be written to.
    std::string name = fs::temp_directory_path() / "tq-unit-XXXXXX";
    folder = mkdtemp(name.data());
    fs::create_directory(folder / "home");
  }
  ~program() override { fs::remove_all(folder); }

  void write(const std::string& name, const std::string& text) {
    // Makes the folders on the way too, so that a name such as "lib/b/deep/hello.pro" needs no
    // preparation.
    fs::create_directories((folder / name).parent_path());
    std::ofstream(folder / name) << text;
  }

  // Starts tq with these files as its channels, in a session of its own. Of the environment only the settings of the
  // sanitizers reach it.
  pid_t start(std::vector<std::string> words, std::vector<std::string> settings, const std::string& in,
              const std::string& out, const std::string& err) {
    // The program is expected in the same folder as the test executable.
    const std::string tq = fs::read_symlink("/proc/self/exe").parent_path() / "tq";
    words.insert(words.begin(), tq);
    for (const char* name : {"ASAN_OPTIONS", "UBSAN_OPTIONS"})
      if (const char* value = getenv(name)) settings.push_back(name + std::string("=") + value);
    // A test that sets HOME itself keeps its value; otherwise the home inside the folder is used,
    // so the history of whoever runs the tests is not touched.
    if (std::none_of(settings.begin(), settings.end(), [](const std::string& s) { return s.rfind("HOME=", 0) == 0; }))
      settings.push_back("HOME=" + (folder / "home").string());

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    // Must come before the files are opened, because their relative names are meant to be found in
    // this folder.
    posix_spawn_file_actions_addchdir_np(&files, folder.c_str());
    posix_spawn_file_actions_addopen(&files, 0, in.c_str(), O_RDWR, 0);
    // Opened without O_TRUNC: a file that is used again keeps its old text unless the caller
    // empties it first, as run() does.
    posix_spawn_file_actions_addopen(&files, 1, out.c_str(), O_RDWR | O_CREAT, 0600);
    posix_spawn_file_actions_addopen(&files, 2, err.c_str(), O_RDWR | O_CREAT, 0600);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    // As leader of a new session without a terminal, the program gets the first terminal it opens
    // as its controlling one. Ctrl-C and the hang-up in the terminal tests reach it through that.
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGDEF);
    sigset_t all;  // the tests may run under nohup
    sigfillset(&all);
    posix_spawnattr_setsigdefault(&attributes, &all);
    pid_t child = -1;
    const int failure = posix_spawn(&child, tq.c_str(), &files, &attributes, pointers(words).data(),
                                    pointers(settings).data());
    EXPECT_EQ(failure, 0) << tq;
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    return child;
  }

  // The exit status, or -1 for a program that did not end by itself.
  int finish(pid_t child) {
    int status = -1;
    // Polls instead of blocking in waitpid, so that a program that hangs can be killed once the
    // deadline has passed.
    while (waitpid(child, &status, WNOHANG) == 0) {
      if (t_clock::now() > deadline) {
        ADD_FAILURE() << "the program does not end";
        kill(child, SIGKILL);
        // Collects the killed child; its status then says that a signal ended it, and the result
        // is -1.
        waitpid(child, &status, 0);
        break;
      }
      usleep(1000);
    }
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }

  s_result run(const std::vector<std::string>& words, const std::string& input = "",
               const std::vector<std::string>& settings = {}) {
    write(".in", input);
    // Emptied because start() does not truncate: after a longer output of an earlier run its tail
    // would be left behind the new text.
    write(".out", "");
    write(".err", "");
    const int status = finish(start(words, settings, ".in", ".out", ".err"));
    return {status, read_file(folder / ".out"), read_file(folder / ".err")};
  }

  fs::path folder;
  // Counted from the construction of the fixture, so all programs that one test starts share the
  // same 60 seconds.
  const t_clock::time_point deadline = t_clock::now() + patience;
};

// A session in a terminal.
class terminal : public program {
protected:
  void SetUp() override {
    // O_CLOEXEC keeps this end out of the child. If the child held it too, close_window() would
    // not hang up the terminal. O_NOCTTY keeps the terminal from becoming that of the tests.
    m_terminal = posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC);
    // 80 columns hold ten numbers of width 8, which data_and_keys relies on.
    const winsize size = {24, 80, 0, 0};
    if (grantpt(m_terminal) != 0 || unlockpt(m_terminal) != 0 || ioctl(m_terminal, TIOCSWINSZ, &size) != 0)
      GTEST_SKIP() << "this machine has no pseudo-terminals";
    const std::string name = ptsname(m_terminal);
    m_child = start({}, {"TERM=dumb"}, name, name, name);
    wait_for("TQ> ");
  }
  ~terminal() override {
    // After end() the child is 0 and after a failed start -1; kill() with these would hit the
    // process group of the tests or whatever it may reach. This destructor runs before that of the
    // base, so the program is gone when its folder is removed.
    if (m_child > 0) {
      kill(m_child, SIGKILL);
      finish(m_child);
    }
    close(m_terminal);
  }

  // What the terminal shows up to this text.
  std::string wait_for(const std::string& text) {
    size_t at;
    // Looks first at what earlier reads have left over, since one read may bring several answers
    // at once.
    while ((at = m_shown.find(text)) == std::string::npos && t_clock::now() < deadline) {
      pollfd ready = {m_terminal, POLLIN, 0};
      char buffer[4096];
      // Wakes up after a second at the latest to look at the deadline again.
      if (poll(&ready, 1, 1000) <= 0) continue;
      const ssize_t n = read(m_terminal, buffer, sizeof buffer);
      // On Linux reading fails once the program has closed its side, and no more can come then.
      if (n <= 0) break;
      m_shown.append(buffer, n);
    }
    if (at == std::string::npos) {
      ADD_FAILURE() << "the terminal does not show \"" << text << "\" but \"" << m_shown << "\"";
      return "";
    }
    const std::string before = m_shown.substr(0, at);
    // Drops the text that was found as well; otherwise the prompt of the last statement would
    // satisfy the next call at once.
    m_shown.erase(0, at + text.size());
    return before;
  }
  // The result begins with the echo of the keys where the terminal shows them. A text that occurs
  // in the keys therefore needs something before it, such as a line break, to tell the answer from
  // the echo.
  std::string type(const std::string& keys, const std::string& answer = "TQ> ") {
    EXPECT_EQ(::write(m_terminal, keys.data(), keys.size()), ssize_t(keys.size()));
    return wait_for(answer);
  }
  // Sets the child to 0, so that the destructor does not signal a process number that is no longer
  // its own.
  int end() { return finish(std::exchange(m_child, 0)); }
  // Closing this end is a hang-up for the session at the other one.
  void close_window() { close(std::exchange(m_terminal, -1)); }

private:
  pid_t m_child = 0;
  int m_terminal = -1;
  std::string m_shown;
};

}  // namespace

TEST_F(program, options_that_end_it) {
  const s_result help = run({"-hv"});
  EXPECT_EQ(help.status, 0);
  // The table has 18 lines of 47 characters, line break included, and nothing of -v behind it.
  EXPECT_EQ(help.out.size(), 18 * 47u);
  EXPECT_EQ(help.out.find(" -h:           help                           \n"), 0u);

  // An undefined word wins over the -h that follows it.
  const s_result undefined = run({"--nothing=1", "-h"});
  EXPECT_EQ(undefined.status, 1);
  EXPECT_EQ(undefined.out, "option not defined: --nothing=1\n");

  const s_result no_display = run({"--gui"});
  EXPECT_EQ(no_display.status, 1);
  EXPECT_EQ(no_display.err, "% Error: can not open display: DISPLAY is not set; set_plot, 'pdf' draws into a file\n");
  EXPECT_EQ(run({}, "", {"TQ_DIR="}).status, 1);
  // The program does not keep a TQ_DIR that it is given, so the comparison yields 0. The empty
  // line behind the result is what a session writes when it ends, and it returns in the outputs
  // below.
  EXPECT_EQ(run({}, "print, getenv('TQ_DIR') eq '/another'\n", {"TQ_DIR=/another"}).out, "   0\n\n");
}

TEST_F(program, host_options) {
  const std::string print = "print, !cpu.hw_ncpu, !cpu.cache_size, !cpu.hw_vector\n";
  // The command line wins over TQ_OPTION: 3 processors, not 2. What only TQ_OPTION says still
  // counts, so --no-simd turns the vector units off.
  EXPECT_EQ(run({"--ncpu=3", "--cache=64"}, print, {"TQ_OPTION=--ncpu=2 --no-simd --sse"}).out,
            "           3          64           0\n\n");
  const s_result r = run({"-v", "--ncpu=2", "--no-mmx"});
  EXPECT_EQ(r.out.find("number of CPU's:  2\nCPU speed:        "), 0u);
  EXPECT_NE(r.out.find("\nMMX extension:    no\nSSE extension:    yes\n"), std::string::npos);
  EXPECT_NE(r.err.find("\nTanqor Language 0.79a (linux x86_64 m64)\n"), std::string::npos);
}

TEST_F(program, batch_files_and_input) {
  write("my data.pro", "print, 'first'\nprint, nothing\nprint, 'second'\n");
  write("b.pro", "print, 'third'\n");
  write("start up.pro", "never\n");
  write("start.pro", "print, 'start'\n.reset_session\n");
  // TQ_STARTUP is split at its blank into start and b.pro, which run before the files of the
  // command line, and PRO_STARTUP is ignored beside it. A file name with a blank stays whole as an
  // argument.
  const s_result r = run({"my data.pro", "b"}, "print, 'typed'\n", {"TQ_STARTUP=start b.pro", "PRO_STARTUP=nothing"});
  EXPECT_EQ(r.out, "start\nthird\nfirst\nsecond\nthird\ntyped\n\n");
  EXPECT_NE(r.err.find("undefined variable: NOTHING\n% Execution halted at: $MAIN$          2  my data.pro\n"),
            std::string::npos) << r.err;

  const s_result missing = run({"missing", "b"}, "print, 'typed'");
  // A missing file ends the list, so b, which would print "third", does not run; the statements
  // from the input still do.
  EXPECT_EQ(missing.out, "typed\n\n");
  EXPECT_NE(missing.err.find("% Error: file not found: missing.pro\n"), std::string::npos);
}

// The status of a job tells whether it has done its work.
TEST_F(program, status_of_a_job) {
  write("broken.pro", "pro broken\n  print, (\nend\n");
  // Returns quietly when its handler is entered, so the error counts as dealt with. EXECUTE
  // likewise keeps its error to itself, and the first case ends with 0.
  write("asks.pro", "pro asks\n  catch, failure\n  if failure eq 0 then print, nothing\nend\n");
  const struct {
    const char* lines;
    int status;
  } cases[] = {{"asks & r = execute('print, nothing')", 0},
               {"print, nothing\nexit", 1},
               {"print, (", 1},
               {"@missing", 1},
               {".compile broken", 1},
               {".continue", 1},
               {"openw, 1, '/dev/full' & printf, 1, 'text'", 1},
               {"spawn, 'kill -INT $PPID'\nexit", 128 + SIGINT},
               {"$kill -INT $PPID", 128 + SIGINT}};
  for (const auto& [lines, status] : cases) EXPECT_EQ(run({}, lines).status, status) << lines;
  // /dev/full refuses what is written to it, and output that is lost makes the job fail as well.
  EXPECT_EQ(run({"--output=/dev/full"}, "print, 1").status, 1);
  EXPECT_EQ(run({"missing"}).status, 1);
}

TEST_F(program, shows_where_a_statement_is_wrong) {
  write("a.pro", "x = 'é' = 3\n\ty = [1,\t2 3]\nz = 1 + $\n");
  const s_result r = run({"a.pro"}, "x = 0\nx = = 1\n");
  // The caret stands below the second "=", four columns in, and the line is counted within the
  // input.
  EXPECT_NE(r.err.find("\nx = = 1\n    ^\n% Error: syntax error (syntax error) at line 2\n"), std::string::npos)
      << r.err;
  // Columns count characters, not bytes: the second "=" of the first line is at column 8, though
  // 'é' takes two bytes. The line with the caret repeats the tabs of the source, so the two line
  // up at any tab width.
  for (const char* text : {"x = 'é' = 3\n        ^\n", "\ty = [1,\t2 3]\n\t       \t  ^\n", "z = 1 + $\n        ^\n"})
    EXPECT_NE(r.err.find(std::string("\n") + text + "% Error: syntax error"), std::string::npos) << text << r.err;
}

TEST_F(program, output_goes_to_a_file) {
  write("a.pro", "print, 1\nprint, two\n.reset_session\nprint, 3\n");
  EXPECT_EQ(run({"--output=log", "a.pro"}).out, "");
  const std::string log = read_file(folder / "log");
  const size_t one = log.find("       1\n"), two = log.find("TWO"), three = log.find("       3\n\n");
  // find() gives npos, the largest number, for a missing text. With the order checked, it is
  // enough to test the last position for it.
  EXPECT_TRUE(one < two && two < three && three != std::string::npos) << log;
  // The message about the undefined variable goes into the file as well, so the write error alone
  // is left for the error channel.
  EXPECT_EQ(run({"--output=/dev/full", "a.pro"}).err, "% Error: write error, lun: -2\n");
}

TEST_F(program, options_and_variables_of_its_environment) {
  write("lib/hello.pro", "pro hello\n  print, 'hello'\nend\n");
  write("start.pro", "print, 'start'\n");
  // Describes a module whose library does not exist: it is listed as not loaded, and the call of
  // far() then fails to open far.so.
  write("modules/far.tqm", "MODULE far\nFUNCTION far 0 0\n");
  // -arg and -args hand "-v", "--gui" and "b" to command_line_args(), so no window is asked for
  // and no file b is looked for.
  const s_result r = run({"--print", "-arg", "-v", "-args", "--gui", "b"},
                         "print, indgen(5)\nprint, command_line_args()\nhelp, /dlm\nx = far()\n.compile hello\n",
                         {"TQ_STARTUP=", "PRO_STARTUP=start", "PRO_PATH=lib", "PRO_DLM_PATH=modules", "COLUMNS=20"});
  EXPECT_EQ(r.out.find("start\n       0       1\n       2       3\n       4\n-v --gui b\n ** FAR (not loaded)\n"), 0u);
  // With --print the source is listed as it is compiled.
  EXPECT_NE(r.out.find("\npro hello\n  print, 'hello'\nend\n"), std::string::npos) << r.out;
  EXPECT_NE(r.err.find("far.so: cannot open shared object file"), std::string::npos);
}

TEST_F(program, search_path) {
  write("lib/a/quiet.txt", "");
  write("lib/b/deep/hello.pro", "pro hello\n  print, 'hello'\nend\n");
  // A link back to the top makes the tree endless, so the search through its subfolders has to
  // stop by itself.
  fs::create_directory_symlink(folder / "lib", folder / "lib/b/back");
  write("a file", "");
  // The "+" takes in the folders below lib. The path may have blanks in it and entries that are no
  // directories.
  const s_result r = run({}, "hello\nprint, !path\n", {"TQ_PATH=a file:+lib:/nowhere"});
  EXPECT_EQ(r.out.substr(0, 6), "hello\n");
  EXPECT_NE(r.out.find("lib/b/deep\n"), std::string::npos) << r.out;
  EXPECT_NE(r.err.find("% Warning: not a directory: a file\n"), std::string::npos);
}

TEST_F(program, lives_without_home_and_terminal) {
  const s_result r = run({}, "print, 1+2\n", {"HOME=/nowhere", "DISPLAY="});
  EXPECT_EQ(r.status, 0);
  EXPECT_EQ(r.out, "       3\n\n");

  write("a.pro", "print, 'runs'\n");  // even where its working directory is gone
  // The shell removes the folder it stands in and starts the program there. $HOME/../a.pro is an
  // absolute name and can still be opened.
  const s_result homeless = run({}, "spawn, 'tq=$(readlink /proc/$PPID/exe); mkdir a; cd a; rmdir ../a; "
                                    "\"$tq\" \"$HOME/../a.pro\" </dev/null'");
  // Two sessions end here, the inner and the outer one, and each adds its empty line.
  EXPECT_EQ(homeless.out, "runs\n\n\n") << homeless.err;
}

// Files are whole after each signal that asks for the end, also when it comes twice, to the process and to its group, and
// the journal is whole at any time.
TEST_F(program, ends_in_order_on_signals) {
  // The file is left open with its text not yet flushed by the program, and the handler must not
  // catch the signal as it would an error.
  const std::string begin = "openw, 1, 'data' & printf, 1, 'text'\ncatch, failed\n";
  const auto signalled = [&](const std::string& kill) {
    // If the signal did not end the session, it would wait 100 seconds and then print "lives".
    return run({}, begin + "r = execute('spawn, ''" + kill + "'', output') & wait, 100\nprint, 'lives'\n");
  };
  const s_result ended = signalled("kill -TERM $PPID");
  EXPECT_EQ(ended.status, 128 + SIGTERM);
  EXPECT_EQ(ended.out, "\n");
  EXPECT_EQ(ended.err.find('%'), std::string::npos) << ended.err;
  EXPECT_EQ(read_file(folder / "data"), "text\n");
  // The command replaces its shell by a long sleep, so the signal finds the session waiting for
  // it, and it must not wait to the end.
  EXPECT_EQ(signalled("(sleep 0.2; kill -TERM $PPID) & exec sleep 1000").status, 128 + SIGTERM);
  for (const int signal : {SIGTERM, SIGHUP, SIGXCPU, SIGUSR1, SIGUSR2}) {
    const std::string number = std::to_string(signal);
    // Both signals are sent while the session is stopped, so they are pending together when it
    // goes on. Which one it takes first is open, hence a status that is merely above 128.
    const std::string twice = "kill -STOP $PPID; kill -" + number + " $PPID; kill -TERM $PPID; kill -CONT $PPID";
    EXPECT_GT(signalled(twice).status, 128) << signal;
    EXPECT_EQ(read_file(folder / "data"), "text\n") << signal;
  }

  // 30001 lines of 5 bytes are about 150 kB, more than a pipe holds by default, so the program is
  // still writing when head has gone.
  write("a.pro", begin + "for i = 0, 30000 do print, 'line'\n");
  run({}, "spawn, '/proc/$PPID/exe a.pro 2>errors | head -1'\n");
  EXPECT_EQ(read_file(folder / "data"), "text\n");
  EXPECT_EQ(read_file(folder / "errors").find('%'), std::string::npos) << read_file(folder / "errors");
  // SIGKILL leaves no time to write anything, so the journal must already hold the very statement
  // that sends it. Output stands in it as a comment.
  run({}, "journal, 'log'\nprint, 'line'\nspawn, 'kill -KILL $PPID'\n");
  EXPECT_NE(read_file(folder / "log").find("\n;line\nspawn, 'kill -KILL $PPID'\n"), std::string::npos);

  write("b.pro", "spawn, 'kill -HUP $PPID' & print, 'lives'\n");
  // The shell ignores SIGHUP and passes this on through exec, as nohup does, and the program must
  // leave it ignored.
  EXPECT_EQ(run({}, "spawn, 'trap \"\" HUP; exec /proc/$PPID/exe b.pro </dev/null'\n").out, "lives\n\n\n");
}

// Whoever asks again after a second ends the session at once, but for the signals that come again by themselves.
TEST(signals, end_at_once_when_asked_again) {
  // Each block runs in a child of its own, so the handlers do not stay in the test process. In the
  // first, the quick repeats and, after 1.1 seconds, SIGXCPU and SIGPIPE leave it alive to write
  // "lives"; the SIGTERM after that ends it. In the second, the status 10 * at_once + sigint is 1
  // when the early repeat left sigint at 0 and the late one set it to 1.
  EXPECT_EXIT(
      {
        c_signal::setup();
        for (const int signal : {SIGXCPU, SIGTERM, SIGTERM}) raise(signal);
        usleep(1100000);
        for (const int signal : {SIGXCPU, SIGPIPE}) raise(signal);
        std::fputs("lives", stderr);
        raise(SIGTERM);
      },
      testing::ExitedWithCode(128 + SIGTERM), "lives");
  // Nor does Ctrl-C that comes twice cut short what the end waits for.
  EXPECT_EXIT(
      {
        c_signal::setup();
        raise(SIGINT);
        c_signal::leaving = 1;
        c_signal::clear_interrupt();
        raise(SIGINT);
        const int at_once = c_signal::sigint;
        usleep(1100000);
        raise(SIGINT);
        _exit(10 * at_once + c_signal::sigint);
      },
      testing::ExitedWithCode(1), "");
}

// What its slaves print can be seen, and they work on where it can't be written any more. Their files are whole after a
// signal that ends their master, and the journal tells which one is not.
TEST_F(program, daemon_in_the_foreground) {
  // The second round gives the daemon an output that can't be written, and all the rest must work
  // as before.
  for (const std::string out : {"daemon.out", "/dev/full"}) {
    // The log of the first round would give the port of a daemon that has ended.
    fs::remove(folder / "log");
    // Port 0 lets the system choose a free one, which the test then reads from the log.
    const pid_t daemon = start({"--daemon", "--fg", "--port=0", "--logfile=log"}, {}, "/dev/null", out, "daemon.err");
    std::string port;
    while (port.empty() && t_clock::now() < deadline) {
      usleep(10000);
      const std::string log = read_file(folder / "log"), before = " on port ";
      // The line counts once its line break is there; before that the number might be cut short,
      // 43210 read as 432.
      if (!log.empty() && log.back() == '\n')
        port = std::to_string(std::stoi(log.substr(log.find(before) + before.size())));
    }
    const std::string begin = "s = obj_new('DTQ_SLAVE', host='127.0.0.1', port=" + port + ")\n";
    // The slave prints its 3 on the output of the daemon, so the master shows x alone.
    EXPECT_EQ(run({}, begin + "s->execute, 'print, 1+2 & x = 9' & dtq_join, s, /all & print, s->getvar('x')\n").out,
              "       9\n\n");
    // The folder none does not exist, so opening the second file fails on the slave, while the
    // first stays open there when the master is killed.
    run({}, begin +
                "journal, 'journal.pro'\n"
                "s->execute, 'openw, 1, \"data\" & printf, 1, \"text\" & openw, 2, \"none/x\"' & dtq_join, s, /all\n"
                "spawn, 'kill -TERM $PPID'\n");
    EXPECT_EQ(read_file(folder / "data"), "text\n");
    EXPECT_NE(read_file(folder / "journal.pro").find("none/x (for a slave)\n"), std::string::npos);
    // Otherwise the next round would find the file of this one and prove nothing.
    fs::remove(folder / "data");

    // A job's own files are whole while it waits for a slave that hangs. The log is the last to get its text.
    write("job.pro", begin + "s->execute, 'spawn, \"echo $PPID >pid; mv pid slave; kill -STOP $PPID\"'\n"
                             "while not file_test('slave') do wait, 0.01\n"
                             "h = hdf_sd_start('own.hdf', /create) & hdf_sd_attrset, h, 'a', 7\n"
                             "set_plot, 'pdf' & plot, [0, 1] & print, 'shown'\n"
                             "openw, 1, 'own', /compress & printf, 1, 'text'\n");
    const pid_t job = start({"--output=job.log", "job.pro"}, {}, "/dev/null", "job.out", "job.err");
    while (read_file(folder / "job.log").empty() && t_clock::now() < deadline) usleep(10000);
    // SIGKILL lets the job clean up nothing, so whatever its files hold now was written while it
    // waited.
    kill(job, SIGKILL);
    // The slave is stopped, which SIGKILL does not mind.
    kill(std::stoi(read_file(folder / "slave")), SIGKILL);
    EXPECT_EQ(finish(job), -1);  // it was still waiting
    EXPECT_NE(read_file(folder / "job.log").find("shown\n"), std::string::npos);
    EXPECT_TRUE(read_file(folder / "tq.pdf").ends_with("%%EOF\n"));
    // Another session reads the files back, which shows that they are complete and not just there.
    EXPECT_EQ(run({}, "hdf_sd_attrinfo, hdf_sd_start('own.hdf'), 0, data=x & print, x\n"
                      "openr, 1, 'own', /compress & t = '' & readf, 1, t & print, t\n").out, "       7\ntext\n\n");
    // A job.log or slave left over would end the waiting of the next round before its job has done
    // anything.
    for (const char* const file : {"own", "own.hdf", "tq.pdf", "job.log", "slave"}) fs::remove(folder / file);

    kill(daemon, SIGINT);
    EXPECT_EQ(finish(daemon), 128 + SIGINT);
  }
  while (fs::is_empty(folder / "daemon.out") && t_clock::now() < deadline) usleep(10000);
  EXPECT_EQ(read_file(folder / "daemon.out").find("       3\n"), 0u);
}

#ifndef __SANITIZE_ADDRESS__
// Left out under the address sanitizer, which reserves far more address space than the limit
// allows.
TEST_F(program, lives_in_little_address_space) {
  write("small.pro", "a = fltarr(300, 300) + 1 & p = ptrarr(99)\nfor i = 0, 98 do p[i] = ptr_new(bytarr(20000000))\n"
                     "b = a # a\nptr_free, p & b = a # a & print, b[0]\n"
                     "t = strarr(5000000) + 'a text that needs memory of its own'\nprint, 'alive'\n"
                     "t = 0 & p = ptr_new() & while 1 do p = ptr_new({next: p, d: dblarr(1000)})\nprint, 'alive'\n"
                     "p = 0 & heap_gc & p = dblarr(10000000)\nprint, 'alive'\n");
  const s_result r = run({}, "spawn, 'ulimit -v 600000; /proc/$PPID/exe --ncpu=2 small < /dev/null'\n");
  EXPECT_EQ(r.out, "      300.000\nalive\nalive\nalive\n\n\n");
  // These are the lines that must fail; that the others work shows in the output above.
  for (const char* line : {"2", "3", "5", "7"})
    EXPECT_NE(r.err.find(std::string("$MAIN$          ") + line + "  small.pro"), std::string::npos) << r.err;
  EXPECT_EQ(r.err.find("small.pro:"), std::string::npos) << r.err;

  // Some of the threads' buffers for BLAS fit, not all.
  for (const char* work : {"ptr_free, p[0:20] & b = a # a", "ptr_free, p[0:9] & la_choldc, a"}) {
    // The loop asks for about 200 GB and so fills whatever the limit gives. Freeing elements 0 to
    // 20 then leaves 420 MB, freeing 0 to 9 leaves 200 MB, for matrices of 6.5 MB and the buffers
    // of the threads.
    write("wide.pro", std::string("a = identity(900, /double) & p = ptrarr(9999)\n"
                                  "for i = 0, 9998 do p[i] = ptr_new(bytarr(20000000, /nozero))\n") +
                          work + " & print, 'alive'\n");
    // The limit grows with the number of processors: 13 GB for 8 of them. timeout turns threads
    // that wait for each other into a failure.
    EXPECT_EQ(run({}, "spawn, 'ulimit -v $(((11 + $(nproc) / 4) * 1048576)); "
                      "timeout -s KILL 30 /proc/$PPID/exe wide < /dev/null'\n").out, "alive\n\n\n") << work;
  }

  // 20000 nested parentheses on a stack of 256 kB leave 13 bytes for each level. The depth has to
  // end in an error that EXECUTE takes, not in a crash, so that "on" is printed.
  write("deep.pro",
        "s = execute('x = ' + strjoin(replicate('(', 20000)) + '1' + strjoin(replicate(')', 20000)))\nprint, 'on'\n");
  EXPECT_EQ(run({}, "spawn, 'ulimit -s 256; /proc/$PPID/exe deep </dev/null'\n").out, "on\n\n\n");
}
#endif

TEST_F(terminal, prompt_and_history) {
  EXPECT_NE(type("print, 1+2\n").find("       3\r\n"), std::string::npos);
  EXPECT_NE(type("print, nothing\n").find("undefined variable: NOTHING"), std::string::npos);
  // The caret allows for the prompt: 4 columns of "TQ> " and 11 characters before the ")" make 15,
  // with 'ä' counted as one.
  EXPECT_NE(type("print, 'ä' )\n").find("\r\n               ^\r\n"), std::string::npos);
  // The line break belongs to the answer because the echo of this statement contains the new
  // prompt too.
  type("!prompt = 'µ> '\n", "\nµ> ");
  EXPECT_NE(type("1)\n", "\nµ> ").find("\r\n   ^\r\n"), std::string::npos);
  // A value that is no text brings the default prompt back.
  type("!prompt = ptr_new(1)\n", "\nTQ> ");
  // Ctrl-D on an empty line ends the session in the ordinary way, with status 0.
  type("\x04", "\r\n");
  EXPECT_EQ(end(), 0);
  EXPECT_NE(read_file(folder / "home/.tq_history").find("print,"), std::string::npos);
}

TEST_F(terminal, history_outlives_its_window) {
  type("print, 1\n");
  type("  \n");
  const fs::path history = folder / "home/.tq_history";
  // The line of blanks is not kept. Blanks and line breaks are stored as octal codes, \040 and
  // \012.
  EXPECT_EQ(read_file(history), "_HiStOrY_V2_\nprint,\\0401\\012\n");
  std::ofstream(history, std::ios::app) << "other\\012\n";  // from another terminal
  type("print, 2\n");
  // The line of the other terminal survives, so a statement is added to the file and does not
  // replace it by what this session remembers.
  EXPECT_EQ(read_file(history), "_HiStOrY_V2_\nprint,\\0401\\012\nother\\012\nprint,\\0402\\012\n");
  // Waits for "go" at the start of a line, as the echo of the statement has it too, but behind a
  // quote.
  type("openw, 1, 'data' & printf, 1, 'text' & print, 'go' & wait, 100\n", "\ngo");
  close_window();
  EXPECT_EQ(end(), 128 + SIGHUP);
  EXPECT_EQ(read_file(folder / "data"), "text\n");
}

// Each READ takes a line of its own, also after a bad one, and finds the end of the input. Texts are taken as they are.
TEST_F(program, data_between_statements) {
  // The first READ passes over the empty line and the comment, takes 5 and drops the 6. get_kbrd()
  // then gets the "k" in front of the next READ, which fails on "x". The texts of s are taken
  // literally: an empty one, two blanks and ";c".
  const s_result r = run({}, "a = 0 & read, a\n\n; b\n5 6\nprint, a, get_kbrd()\nkread, a\nx\nread, 'value', a\n7\n"
                             "s = strarr(3) & read, s\n\n  \n;c\nprint, a, '[' + s + ']'\n"
                             "c = 'x' & read, 'code', c, format='(A3)'\n\nprint, '[' + c + ']'\n"
                             "copy_lun, 0, -1, /lines, /eof\n\n; the rest");
  EXPECT_EQ(r.out, "       5k\n       7 [] [  ] [;c]\n[]\n\n; the rest\n\n");
  EXPECT_NE(r.err.find("invalid conversion: x"), std::string::npos) << r.err;
  // The last line has no line break and is read all the same, before EOF becomes true.
  EXPECT_EQ(run({}, "x = 0 & while ~eof(0) do begin & readf, 0, x & print, x & end & print, 'end'\n1\n2").out,
            "       1\n       2\nend\n\n");
}

TEST_F(terminal, data_and_keys) {
  type("read, 'value? ', a\n", "\nvalue? ");
  EXPECT_NE(type("\x03").find("control-c pressed"), std::string::npos);
  type("read, 'value? ', a\n", "\nvalue? ");
  type("5\n");
  type("k = get_kbrd()\n", "\r\n");
  // The key counts at once, without Return, and the prompt follows.
  type("q");
  // get_kbrd(0) does not wait: with no key pressed it gives an empty text.
  EXPECT_NE(type("print, a, k, '[' + get_kbrd(0) + ']'\n").find("      5.00000q[]\r\n"), std::string::npos);
  type("read, 'value? ', a\n", "\nvalue? ");
  // Here Ctrl-D ends the input of READ with an error, not the session.
  EXPECT_NE(type("\x04").find("\r\n% Error: READ: read error"), std::string::npos);
  type("s = 'x' & read, 'name? ', s\n", "\nname? ");
  type("\n");
  EXPECT_NE(type("print, '[' + s + ']'\n").find("\r\n[]\r\n"), std::string::npos);
  // What was written before an answer takes no room from the lines below it.
  type("print, 'two ', format='(A,$)' & read, a & print, indgen(10)\n", "two : ");
  // Ten numbers of width 8 fill the 80 columns exactly. If the text before the answer still
  // counted, the 9 would move to the next line.
  EXPECT_NE(type("2\n").find("       8       9\r\n"), std::string::npos);
}

TEST_F(terminal, output_to_a_file) {
  // The inner session still shows its prompt on the terminal although its output goes to the file,
  // so the same waiting works for it.
  type("spawn, '\"$TQ_DIR/bin/tq\" >log'\n");
  type("print, 1+2\n");
  // Ends the inner session, and the prompt that follows is that of the outer one.
  type("\x04");
  EXPECT_EQ(read_file(folder / "log"), "       3\n\n");
}

// At the prompt it drops what has been typed, of statements that go on in further lines the whole.
TEST_F(terminal, control_c_drops_a_line) {
  type("print, 'dropped'\x03", "^C\r\n");
  wait_for("TQ> ");
  type("print, 5 + $\n", " > ");
  EXPECT_NE(type("6\x03", "\nTQ> ").find("control-c pressed"), std::string::npos);
  type("print, 7 + $\n", " > ");
  // An error in the further line drops the beginning as well, and the ordinary prompt returns.
  EXPECT_NE(type(")\n", "\nTQ> ").find("syntax error"), std::string::npos);
  EXPECT_EQ(type("print, 8\n").find("dropped"), std::string::npos);
}

TEST_F(terminal, pasted_code) {
  type("if 1 then $\n", " > ");
  // A comment between the lines does not end the statement, which goes on to the next one.
  type("; its comments and tabs\n", " > ");
  // A pasted tab is text, not a request for completion, and the one inside the quotes must come
  // out again.
  EXPECT_NE(type("\tprint,\t'a\tb'\n").find("\r\na\tb\r\n"), std::string::npos);
}

TEST_F(terminal, control_c_stops_a_program) {
  type("print, 'go' & while 1 do i = 1\n", "\ngo");
  EXPECT_NE(type("\x03").find("User interrupt"), std::string::npos);
  type("print, 'on' & again: goto, again\n", "\non");
  EXPECT_NE(type("\x03").find("User interrupt"), std::string::npos);
  EXPECT_NE(type("print, 4\n").find("       4\r\n"), std::string::npos);
  // Repeated because the moment at which the signal arrives differs from turn to turn.
  for (int i = 0; i < 9; i++) {  // it may come while the terminal is asked for a key
    type("print, 'go' & while 1 do k = get_kbrd(0)\n", "\ngo");
    ASSERT_NE(type("\x03").find("User interrupt"), std::string::npos);
  }

  // Opening a pipe to read waits for a writer, so Ctrl-C has to break off the opening itself.
  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);  // which nobody writes to
  type("print, 'go' & openr, 1, 'pipe' & readf, 1, i\n", "\ngo");
  type("\x03");
  write("ask.pro", "pro ask\n  catch, failure\n  read, 'value? ', x\nend\n");
  type("ask\n", "\nvalue? ");
  // The handler in ASK does not catch the interrupt. The session stays inside the procedure until
  // retall leaves it.
  EXPECT_NE(type("\x03").find("User interrupt in ASK"), std::string::npos);
  type("retall\n");
  // EXECUTE does not make the loop go on.
  type("for i=0,3 do r=execute('print, \"go\", lindgen(2000000)')\n", "\ngo");
  const std::string stopped = type("\x03");
  EXPECT_NE(stopped.find("\r\n% Error: PRINT: control-c pressed"), std::string::npos);
  // Without a second "go" the loop has stopped with the statement inside EXECUTE.
  EXPECT_EQ(stopped.find("go"), std::string::npos);
  type("a = string(bytarr(1000000) + 97b) & print, 'go' & i = stregex(a, '[a-z]+ *=')\n", "\ngo");
  usleep(100000);  // until it searches, which would take half an hour
  type("\x03");

  write("endless.pro", "print, 'begins' & while 1 do x = 1\nprint, 'after it'\n");
  write("outer.pro", "@endless\nprint, 'outer'\n");
  type("@outer endless\n", "begins\r\n");
  EXPECT_NE(type("\x03").find("$MAIN$          1  endless.pro"), std::string::npos);
  const std::string next = type("print, 5\n");
  // The interrupt gives up the included files with their remaining lines; otherwise "after it"
  // would come before the 5.
  EXPECT_TRUE(next.find("       5\r\n") != std::string::npos && next.find("after it") == std::string::npos) << next;
}

// Here its signal comes while the condition is computed.
TEST_F(terminal, stopped_loop_goes_on) {
  // The second turn raises n to 2 and sends the signal. After .continue the condition must still
  // be judged properly: turns three and four raise n to 4, which is greater than 3, and the loop
  // ends.
  write("turns.pro", "pro turns\n  n = 0\n  repeat if n++ eq 1 then spawn, 'kill -INT $PPID', output until [n] gt [3]\n"
                     "  print, 'turns', n\nend\n");
  EXPECT_NE(type("turns\n").find("User interrupt in TURNS"), std::string::npos);
  EXPECT_NE(type(".continue\n").find("turns       4"), std::string::npos);
}
