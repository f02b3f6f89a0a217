#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <span>

#include "video_engine/video_context.h"

namespace vocta::media {

// Decides which stream of each remote user is asked for. The layout, the application and the quality of the
// reception all have wishes; the last outranks the others for as long as it holds a user on the small stream.
// Callable from any thread.
class StreamSelector {
 public:
  explicit StreamSelector(const VideoContext& context) : m_context(context) {}

  // While this is off, the layout counts only for up to three users.
  void setFewParties(bool few) { m_fewParties = few; }

  void checkLayoutAndAssignStreams();
  // Called with each report.
  void remoteUserNetAnalyze(std::span<const IVideoListener::RemoteVideoStat> records, int64_t nowMs);
  // `fromNetOb` marks the wishes of that analysis.
  int switchStream(uint32_t uid, VideoStreamType type, bool fromNetOb);

 private:
  const VideoContext& m_context;
  std::atomic<bool> m_fewParties = true;
  std::atomic<size_t> m_usersInLayout = 0;
};

}  // namespace vocta::media
