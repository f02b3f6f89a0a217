#pragma once

#include "common/signal.h"

namespace vocta::rtc {

class CallContext;
struct VosStreamStatList;

// Fits the bitrate of our video in a live broadcast to what the media servers say of its reception.
class BitrateAdjuster : public SlotOwner {
 public:
  explicit BitrateAdjuster(CallContext& context);
  ~BitrateAdjuster();

 private:
  void onStreamStats(int linkId, const VosStreamStatList& stats);
  void raise(int receivedKbps);
  void restore();
  void apply(int bitrateKbps);

  CallContext& m_context;
  int m_maxKbps = 1000000;
  int m_currentKbps = 1000000;
};

}  // namespace vocta::rtc
