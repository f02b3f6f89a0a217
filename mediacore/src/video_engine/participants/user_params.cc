#include "video_engine/participants/user_params.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "video_engine/participants/participant_manager.h"

namespace vocta::media {
namespace {

constexpr size_t kMaxUsers = 60;
constexpr size_t kLineSize = 256;

}  // namespace

std::string describeUser(uint32_t uid) {
  const LockedParticipant user = gParticipantsManager.LockParameters(uid);
  const PictureSize window = user ? user->windowSize : PictureSize{};
  const PictureSize picture = user ? user->pictureSize : PictureSize{};
  char line[kLineSize];
  std::snprintf(line, sizeof(line), " size %d x %d rendered %d high %d vedio %d x %d uid %u connected %d ",
                window.width, window.height, user ? std::exchange(user->renderedCount, 0) : 0,
                user && user->currentStream != kSmallStream, picture.width, picture.height, uid,
                user && user->decoded);
  return line;
}

std::string describeUsers(int bitrate, int frameRate, PictureSize size) {
  std::vector<uint32_t> users = gParticipantsManager.GetRemoteParticipantList();
  users.push_back(kLocalUid);
  users.resize(std::min(users.size(), kMaxUsers));
  std::string text = " users: " + std::to_string(users.size()) + "\n";
  for (const uint32_t uid : users) text += describeUser(uid) + "\n";
  char line[kLineSize];
  std::snprintf(line, sizeof(line), " bpscfg %d fpscfg %d sizecfg %d x %d \n", bitrate, frameRate, size.width,
                size.height);
  return text + line;
}

}  // namespace vocta::media
