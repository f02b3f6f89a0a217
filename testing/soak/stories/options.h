#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

namespace stories {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

struct Options {
  // Throws std::exception, with the usage as its text where an option is unknown.
  static Options parse(int argc, char** argv);

  std::vector<std::string> arguments;  // as they were given
  uint32_t first = 0;                  // seeds
  uint32_t last = 0;
  std::string file;  // with a story, in place of seeds
  int atOnce = 1;
  bool shortens = false;
  bool isLenient = false;
  std::string logFolder;

  // Only for an actor.
  std::string name;  // of the story
  uint32_t uid = 0;
  int socket = -1;
  int people = 0;
  uint16_t directoryPort = 0;
};

}  // namespace stories
