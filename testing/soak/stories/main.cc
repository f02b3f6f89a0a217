// What people do in a call who change their minds: random stories, in which nothing is wrong with the
// network. Each person is a process of its own; all stays on loopback.

#include <cstdio>
#include <exception>

#include "testing/soak/stories/actor.h"
#include "testing/soak/stories/storytelling.h"

using namespace stories;

int main(int argc, char** argv) try {
  const Options options = Options::parse(argc, argv);
  if (options.uid) {
    beActor(options);
    return 0;
  }
  return tellStories(options) ? 0 : 1;
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 2;
}
