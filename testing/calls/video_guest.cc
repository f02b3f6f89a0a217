// The other party of a test with video, in a process of its own:
//
//   video_guest DIRECTORY_PORT UID PARAMETERS KEY WATCHED_UID...
//
// It prints the user and the width of each picture that it sees, or 0 for the width when it is told of the
// user's first one. It leaves when nobody reads that any more.

#include <poll.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "testing/calls/video_party.h"

using namespace vocta::rtc::testing;

int main(int argc, char** argv) {
  if (argc < 5) return 2;
  std::signal(SIGPIPE, SIG_IGN);
  VideoParty guest(std::stoi(argv[1]), [](uint32_t uid, const OwnView::Shown& shown) {
    dprintf(STDOUT_FILENO, "%u %d\n", uid, shown.picture.width);
  });
  guest.useSource();
  guest.party().set(argv[3]);
  if (*argv[4]) guest.party()->setEncryptionSecret(argv[4]);
  for (int i = 5; i < argc; ++i) guest.show(std::stoul(argv[i]));
  guest.party().join(std::stoul(argv[2]));

  pollfd reader = {STDOUT_FILENO, 0, 0};
  while (poll(&reader, 1, 10) <= 0) {
    for (int i = 5; i < argc; ++i) {
      if (guest.party().events.hasCome(std::string("video decoded ") + argv[i]))
        dprintf(STDOUT_FILENO, "%s 0\n", argv[i]);
    }
  }
  guest.party()->leaveChannel();
  return guest.party().events.waitFor("left", kVideoPatience) ? 0 : 1;
}
