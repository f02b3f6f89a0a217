/*
 * Starts copies of the running program, waits for them and counts what this process holds, by way
 * of /proc and POSIX calls.
 */
#include "testing/instruments/processes.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

pid_t startMyselfWith(std::vector<std::string> arguments) {
  std::string program = std::filesystem::read_symlink("/proc/self/exe");
  std::vector<char*> pointers = {program.data()};
  for (std::string& argument : arguments) pointers.push_back(argument.data());
  pointers.push_back(nullptr);
  pid_t process = -1;
  posix_spawn(&process, program.c_str(), nullptr, nullptr, pointers.data(), environ);
  return process;
}

bool succeeded(pid_t process) {
  int status = 0;
  // A failed start must not reach waitpid, where -1 means any child. Being killed by a signal
  // counts as failure too.
  return process > 0 && waitpid(process, &status, 0) == process && WIFEXITED(status) && !WEXITSTATUS(status);
}

Resources resourcesOfProcess() {
  const auto countIn = [](const char* folder) {
    return static_cast<int>(std::distance(std::filesystem::directory_iterator(folder), {}));
  };
  double pages = 0, residentPages = 0;
  std::ifstream("/proc/self/statm") >> pages >> residentPages;
  // statm counts in pages: 25600 of 4096 bytes make about 104.9 MB.
  return {.residentMb = residentPages * getpagesize() / 1e6,
          .threads = countIn("/proc/self/task"),
          .descriptors = countIn("/proc/self/fd")};
}
