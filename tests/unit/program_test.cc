// The program tq as its users start it: options, environment, input from pipes and terminals.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>

namespace fs = std::filesystem;

namespace {

struct s_result {
  int status = -1;
  std::string out, err;
};

std::string read_file(const fs::path& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

// A folder of its own, which is home and working directory of the programs that a test starts.
class program : public testing::Test {
protected:
  program() {
    std::string name = fs::temp_directory_path() / "tq-unit-XXXXXX";
    folder = mkdtemp(name.data());
    write("home/.keep", "");
  }
  ~program() override { fs::remove_all(folder); }

  void write(const std::string& name, const std::string& text) {
    fs::create_directories((folder / name).parent_path());
    std::ofstream(folder / name) << text;
  }

  [[noreturn]] void execute(const std::vector<std::string>& words, const std::vector<std::string>& environment) {
    for (const char* name : {"TQ_DIR", "TQ_PATH", "TQ_STARTUP", "TQ_OPTION", "PRO_PATH", "PRO_STARTUP", "COLUMNS"})
      unsetenv(name);
    setenv("HOME", (folder / "home").c_str(), 1);
    for (const std::string& setting : environment) putenv(const_cast<char*>(setting.c_str()));
    const std::string tq = fs::read_symlink("/proc/self/exe").parent_path() / "tq";
    std::vector<char*> argv = {const_cast<char*>(tq.c_str())};
    for (const std::string& word : words) argv.push_back(const_cast<char*>(word.c_str()));
    argv.push_back(nullptr);
    if (chdir(folder.c_str()) == 0) execv(tq.c_str(), argv.data());
    _exit(127);
  }

  s_result run(const std::vector<std::string>& words, const std::string& input = "",
               const std::vector<std::string>& environment = {}) {
    write(".in", input);
    const pid_t child = fork();
    if (child == 0) {
      dup2(open((folder / ".in").c_str(), O_RDONLY), 0);
      dup2(open((folder / ".out").c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600), 1);
      dup2(open((folder / ".err").c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600), 2);
      execute(words, environment);
    }
    int status;
    waitpid(child, &status, 0);
    return {WIFEXITED(status) ? WEXITSTATUS(status) : -1, read_file(folder / ".out"), read_file(folder / ".err")};
  }

  fs::path folder;
};

// A session in a terminal.
class terminal : public program {
protected:
  void start(const std::vector<std::string>& words = {}) {
    winsize size = {24, 80, 0, 0};
    m_child = forkpty(&m_terminal, nullptr, nullptr, &size);
    if (m_child == 0) execute(words, {"TERM=dumb"});
  }
  // What the terminal shows up to this text.
  std::string wait_for(const std::string& text) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    size_t at;
    while ((at = m_shown.find(text)) == std::string::npos && std::chrono::steady_clock::now() < end) {
      pollfd ready = {m_terminal, POLLIN, 0};
      char buffer[4096];
      if (poll(&ready, 1, 100) <= 0) continue;
      const ssize_t n = read(m_terminal, buffer, sizeof buffer);
      if (n <= 0) break;
      m_shown.append(buffer, n);
    }
    if (at == std::string::npos) {
      ADD_FAILURE() << "the terminal does not show \"" << text << "\" but \"" << m_shown << "\"";
      return "";
    }
    const std::string before = m_shown.substr(0, at);
    m_shown.erase(0, at + text.size());
    return before;
  }
  std::string type(const std::string& keys, const std::string& answer = "TQ> ") {
    EXPECT_EQ(::write(m_terminal, keys.data(), keys.size()), ssize_t(keys.size()));
    return wait_for(answer);
  }
  int finish() {
    int status = -1;
    for (int i = 0; i < 1000 && waitpid(m_child, &status, WNOHANG) == 0; ++i) usleep(10000);
    if (kill(m_child, SIGKILL) == 0) waitpid(m_child, nullptr, 0);
    close(m_terminal);
    m_child = 0;
    m_shown.clear();
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }
  ~terminal() override {
    if (m_child <= 0) return;
    kill(m_child, SIGKILL);
    finish();
  }

private:
  pid_t m_child = 0;
  int m_terminal = -1;
  std::string m_shown;
};

}  // namespace

TEST_F(program, options_that_end_it) {
  const s_result help = run({"-hv"});
  EXPECT_EQ(help.status, 0);
  EXPECT_EQ(help.out.size(), 12 * 47u);
  EXPECT_EQ(help.out.find(" -h:           help                           \n"), 0u);

  const s_result undefined = run({"--nothing=1", "-h"});
  EXPECT_EQ(undefined.status, 1);
  EXPECT_EQ(undefined.out, "option not defined: --nothing=1\n");

  for (const char* later : {"--gui", "--daemon"}) {
    const s_result r = run({later});
    EXPECT_EQ(r.status, 1);
    EXPECT_EQ(r.err, std::string("% Error: not implemented yet: ") + later + "\n");
  }
  EXPECT_EQ(run({}, "", {"TQ_DIR="}).status, 1);
}

TEST_F(program, host_options) {
  const std::string print = "print, !cpu.hw_ncpu, !cpu.cache_size, !cpu.hw_vector\n";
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
  write("start.pro", "print, 'start'\n");
  const s_result r = run({"my data.pro", "b"}, "print, 'typed'\n", {"TQ_STARTUP=start b.pro", "PRO_STARTUP=nothing"});
  EXPECT_EQ(r.status, 0);
  EXPECT_EQ(r.out, "start\nthird\nfirst\nsecond\nthird\ntyped\n\n");
  EXPECT_NE(r.err.find("undefined variable: NOTHING\n% Execution halted at: $MAIN$          2  my data.pro\n"),
            std::string::npos) << r.err;

  const s_result missing = run({"missing", "b"}, "print, 'typed'");
  EXPECT_EQ(missing.out, "typed\n\n");
  EXPECT_NE(missing.err.find("% Error: file not found: missing.pro\n"), std::string::npos);
}

TEST_F(program, output_goes_to_a_file) {
  write("a.pro", "print, 1\nprint, two\n.reset_session\nprint, 3\n");
  EXPECT_EQ(run({"--output=log", "a.pro"}).out, "");
  const std::string log = read_file(folder / "log");
  const size_t one = log.find("       1\n"), two = log.find("TWO"), three = log.find("       3\n\n");
  EXPECT_TRUE(one < two && two < three && three != std::string::npos) << log;
}

TEST_F(program, options_and_variables_of_its_environment) {
  write("lib/hello.pro", "pro hello\n  print, 'hello'\nend\n");
  write("start.pro", "print, 'start'\n");
  write("modules/far.tqm", "MODULE far\nFUNCTION far 0 0\n");
  const s_result r = run({"--print", "-arg", "-v", "-args", "--gui", "b"},
                         "print, indgen(5)\nprint, command_line_args()\nhelp, /dlm\nx = far()\n.compile hello\n",
                         {"TQ_STARTUP=", "PRO_STARTUP=start", "PRO_PATH=lib", "PRO_DLM_PATH=modules", "COLUMNS=20"});
  EXPECT_EQ(r.out.find("start\n       0       1\n       2       3\n       4\n-v --gui b\n ** FAR (not loaded)\n"), 0u);
  EXPECT_NE(r.out.find("\npro hello\n  print, 'hello'\nend\n"), std::string::npos) << r.out;
  EXPECT_NE(r.err.find("far.so: cannot open shared object file"), std::string::npos);
}

TEST_F(program, search_path) {
  write("lib/a/quiet.txt", "");
  write("lib/b/deep/hello.pro", "pro hello\n  print, 'hello'\nend\n");
  fs::create_directory_symlink(folder / "lib", folder / "lib/b/back");
  write("a file", "");
  const s_result r = run({}, "hello\nprint, !path\n", {"TQ_PATH=a file:+lib:/nowhere"});
  EXPECT_EQ(r.out.substr(0, 6), "hello\n");
  EXPECT_NE(r.out.find("lib/b/deep\n"), std::string::npos) << r.out;
  EXPECT_NE(r.err.find("% Warning: not a directory: a file\n"), std::string::npos);
}

TEST_F(program, lives_without_home_and_terminal) {
  const s_result r = run({}, "print, 1+2\n", {"HOME=/nowhere", "DISPLAY="});
  EXPECT_EQ(r.status, 0);
  EXPECT_EQ(r.out, "       3\n\n");
}

TEST_F(terminal, prompt_and_history) {
  start();
  wait_for("TQ> ");
  EXPECT_NE(type("print, 1+2\n").find("       3\r\n"), std::string::npos);
  EXPECT_NE(type("print, nothing\n").find("undefined variable: NOTHING"), std::string::npos);
  type("!prompt = 'more> '\n", "\nmore> ");
  type("!prompt = ptr_new(1)\n", "\nTQ> ");
  type("\x04", "\r\n");
  EXPECT_EQ(finish(), 0);
  EXPECT_NE(read_file(folder / "home/.tq_history").find("print,"), std::string::npos);
}

// Each READ takes a line of its own, also after a bad one, and finds the end of the input.
TEST_F(program, data_between_statements) {
  const s_result r = run({}, "a = 0 & read, a\n\n5 6\nprint, a, get_kbrd()\nkread, a\nx\nread, 'value', a\n7\n"
                             "print, a\ncopy_lun, 0, -1, /lines, /eof\nthe rest");
  EXPECT_EQ(r.out, "       5k\n       7\nthe rest\n\n");
  EXPECT_NE(r.err.find("invalid conversion: x"), std::string::npos) << r.err;
}

TEST_F(terminal, data_and_keys) {
  start();
  wait_for("TQ> ");
  type("read, 'value? ', a\n", "\nvalue? ");
  EXPECT_NE(type("\x03").find("control-c pressed"), std::string::npos);
  type("read, 'value? ', a\n", "\nvalue? ");
  type("5\n");
  type("k = get_kbrd()\n", "\r\n");
  type("q");
  EXPECT_NE(type("print, a, k\n").find("      5.00000q\r\n"), std::string::npos);
}

TEST_F(terminal, control_c_stops_a_program) {
  start();
  wait_for("TQ> ");
  EXPECT_NE(type("for i = 0l, 2000000000l do if i eq 3 then print, 'go'\n", "go").size(), 0u);
  wait_for("go");
  EXPECT_NE(type("\x03").find("User interrupt"), std::string::npos);
  EXPECT_NE(type("print, 4\n").find("       4\r\n"), std::string::npos);

  write("endless.pro", "print, 'begins' & while 1 do x = 1\nprint, 'after it'\n");
  write("outer.pro", "@endless\nprint, 'outer'\n");
  type("@outer endless\n", "begins\r\n");
  EXPECT_NE(type("\x03").find("$MAIN$          1  endless.pro"), std::string::npos);
  const std::string next = type("print, 5\n");
  EXPECT_TRUE(next.find("       5\r\n") != std::string::npos && next.find("after it") == std::string::npos) << next;
}
