#pragma once

#include <cstdint>
#include <optional>

#include "context/call_services.h"
#include "tactics/link_stats.h"

namespace vocta::rtc::netob::broadcasting {

// Says how many frames of a broadcaster's video profile its line carries. After each change it waits for a
// time that depends on the tier.
class FrameRateControl {
 public:
  // `profile` is the video profile at the join.
  explicit FrameRateControl(const VideoSettings& profile);

  // Returns the shape of the profile: 1 for wide sizes, 2 for 4:3, 3 for square ones, and 0 for all others.
  // Only calls that begin with a profile of a usual size are controlled.
  uint32_t resolutionClass() const { return m_resolutionClass; }

  // The frame rate is five until the line seems to bear the profile, or there are enough samples to tell.
  int32_t frameRate() const { return m_frameRate; }
  // A profile was chosen, or a camera or a share begins. Until there are enough new reports, a new profile's
  // frame rate holds, and otherwise the present one, for the line is the same. A call that has just begun
  // goes on with its five.
  void begin(const VideoSettings& profile, uint64_t nowMs);
  // While nothing is sent nothing is learned of the line, and then the encoder's rate has to grow first.
  void pause() { m_reports = 0; }
  // To be called with each video report. Returns the frame rate to apply now, if any. `targetKbps` is what
  // the encoder aims at. The link's bandwidth counts from the sixteenth report on.
  std::optional<int32_t> update(const LinkStats& videoLink, uint32_t targetKbps, uint64_t nowMs);

  // Returns a grade from 1 (ample for the profile) to 5; or 0 when even the least is not reached, or nothing
  // is known.
  int bandwidthGrade(const LinkStats& videoLink) const;

  // Returns the tier: 1 is the best, and 0 means that there is none yet.
  uint32_t level() const { return m_level; }
  uint64_t holdUntilMs() const { return m_holdUntilMs.value_or(0); }

 private:
  uint32_t pixels() const;
  bool bearsProfile(const LinkStats& videoLink, uint32_t targetKbps) const;
  bool knowsLine(const LinkStats& videoLink) const;

  VideoSettings m_profile;
  uint32_t m_resolutionClass;
  uint32_t m_reports = 0;  // in a row
  uint32_t m_level = 0;
  int32_t m_frameRate = 5;
  std::optional<uint64_t> m_holdUntilMs;  // not set while the call has just begun
};

}  // namespace vocta::rtc::netob::broadcasting
