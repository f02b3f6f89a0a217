#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

// Starts this program once more, with these arguments behind its name. Returns -1 when that fails.
pid_t startMyselfWith(std::vector<std::string> arguments);

// Waits for the process: whether it ended with 0.
bool succeeded(pid_t process);

// What this process holds now.
struct Resources {
  double residentMb = 0;
  int threads = 0;
  int descriptors = 0;
};
Resources resourcesOfProcess();
