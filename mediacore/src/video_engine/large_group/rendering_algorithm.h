#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "video_engine/picture_size.h"
#include "video_engine/video_engine.h"

namespace vocta::media {

// For calls with many participants: gives the large stream to the few users whose pictures gain most from it,
// and sends the less the more users there are. A cycle is the three operations in their order; each answers
// 0, or -1 when the cycle ends with it.
class RenderingAlgorithm {
 public:
  struct SendSettings {
    int bitrate = 0;  // bit/s
    int frameRate = 0;
    PictureSize size = {};
  };

  int CollectVideoStatusData(VideoEngine* engine, int durationMs);
  int MakeDecision();
  int Execution(VideoEngine* engine);

 private:
  struct User {
    enum Decision { kCandidate, kSmall, kLarge };

    uint32_t uid = 0;
    int renderedFrames = 0;
    bool hasLargeStream = false;
    float sizeRatio = 0;  // of the view to the large stream's pictures
    Decision decision = kSmall;
    float score = 0;
  };

  bool parse(const std::string& text);
  bool parseUser(const std::string& line);
  void score(User& user) const;
  void chooseStreams();

  std::vector<User> m_users;  // the remote ones
  int m_onlineUsers = 0;
  int m_durationMs = 0;
  SendSettings m_current;
  SendSettings m_baseline;  // of the first cycle
  SendSettings m_wanted;
  bool m_wasLarge = false;  // the group, in the last cycle
};

}  // namespace vocta::media
