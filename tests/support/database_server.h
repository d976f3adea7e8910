#pragma once

// A PostgreSQL server with PostGIS for the time of one test or benchmark. It listens only on a
// socket in a folder of its own, asks for a password, and ends with the process that started it.
// What goes wrong with it is thrown.

#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

class DatabaseServer {
 public:
  static constexpr const char* kPassword = "open-sesame";

  // The database "postgres" has the extension, "template1" has not.
  explicit DatabaseServer(const std::filesystem::path& folder) : folder_(folder) {
    std::ofstream(folder_ / "password") << kPassword;
    if (owner_ && chown(folder_.c_str(), owner_->pw_uid, owner_->pw_gid))
      throw std::runtime_error("the server cannot have its folder");
    run({"initdb", "--no-sync", "--no-locale", "--encoding=UTF8", "--auth=scram-sha-256",
         "--username=tester", "--pwfile=password", "data"});
    start();
    query("CREATE EXTENSION postgis");
  }
  ~DatabaseServer() { stop(); }
  DatabaseServer(const DatabaseServer&) = delete;
  DatabaseServer& operator=(const DatabaseServer&) = delete;

  void start() {
    server_ =
        spawn({"postgres", "-D", "data", "-k", folder_, "-p", kPort, "-h", "", "-c", "jit=off"},
              "server.log");
    while (!succeeds(spawn({"pg_isready", "-h", folder_, "-p", kPort}, "output"))) {
      if (waitpid(server_, nullptr, WNOHANG)) throw std::runtime_error(read("server.log"));
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
  }

  // As a power cut would.
  void stop() {
    if (!server_) return;
    kill(server_, SIGQUIT);
    waitpid(std::exchange(server_, 0), nullptr, 0);
  }

  // Later lines replace the values of a good login.
  std::string connection_file(const std::string& later_lines = "") const {
    std::ofstream(folder_ / "connection")
        << "SERVER " << folder_.string() << "\nINSTANCE " << kPort
        << "\nDATABASE postgres\nUSERNAME tester\nPASSWORD " << kPassword << '\n'
        << later_lines;
    return folder_ / "connection";
  }

  // "1|a\n2|b" for two rows of two columns.
  std::string query(const std::string& statement) const {
    run({"psql", "-XAtq", "-c", statement,
         "dbname=postgres user=tester host='" + folder_.string() + "' port=" + kPort +
             " password=" + kPassword});
    std::string rows = read("output");
    if (rows.ends_with('\n')) rows.pop_back();
    return rows;
  }

 private:
  static constexpr const char* kPort = "5433";
  using Command = std::vector<std::string>;

  // Debian keeps the server's programs off the path, in a folder for each version.
  static std::filesystem::path program(const std::string& name) {
    std::filesystem::path newest;
    for (const auto& version : std::filesystem::directory_iterator("/usr/lib/postgresql"))
      if (exists(version.path() / "bin/postgres")) newest = std::max(newest, version.path());
    return newest / "bin" / name;
  }

  pid_t spawn(Command command, const char* output) const {
    command[0] = program(command[0]);
    std::vector<char*> arguments;
    for (std::string& argument : command) arguments.push_back(argument.data());
    arguments.push_back(nullptr);
    const pid_t child = fork();
    if (child < 0) throw std::runtime_error("no process for " + command[0]);
    if (child) return child;
    if (chdir(folder_.c_str())) _exit(1);
    const int file = open(output, O_WRONLY | O_CREAT | O_TRUNC, 0600);
    dup2(file, STDOUT_FILENO);
    dup2(file, STDERR_FILENO);
    if (owner_ && (setgroups(0, nullptr) || setgid(owner_->pw_gid) || setuid(owner_->pw_uid)))
      _exit(1);
    prctl(PR_SET_PDEATHSIG, SIGQUIT);
    execv(arguments[0], arguments.data());
    _exit(1);
  }

  static bool succeeds(pid_t child) {
    int status = -1;
    waitpid(child, &status, 0);
    return status == 0;
  }

  void run(const Command& command) const {
    if (!succeeds(spawn(command, "output")))
      throw std::runtime_error(command[0] + " failed: " + read("output"));
  }

  std::string read(const char* name) const {
    std::ifstream file(folder_ / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  const std::filesystem::path folder_;
  // The server refuses to run as root.
  const passwd* const owner_ = geteuid() == 0 ? getpwnam("postgres") : nullptr;
  pid_t server_ = 0;
};
