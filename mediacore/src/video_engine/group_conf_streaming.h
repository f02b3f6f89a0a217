#pragma once

#include <memory>

#include "mediacore/i_chat_engine.h"

namespace vocta::media {

// Chooses, in calls with many participants, whose picture is received large. The media engine tells it how
// far it is.
class GroupConfStreaming {
 public:
  virtual ~GroupConfStreaming() = default;
  // May only be called before there is a voice or video engine.
  virtual void enableLargeGroupCall(bool enable) = 0;
  virtual void videoEngineWillStart() = 0;
  virtual void engineStarted() = 0;
  virtual void willTerminate() = 0;
};

// The chat engine's video engine must be a VideoEngine, and stay until `willTerminate`.
std::unique_ptr<GroupConfStreaming> createGroupConfStreaming(IChatEngine& chatEngine);

}  // namespace vocta::media
