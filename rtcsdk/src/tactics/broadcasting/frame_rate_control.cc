#include "tactics/broadcasting/frame_rate_control.h"

#include <algorithm>
#include <span>
#include <utility>

namespace vocta::rtc::netob::broadcasting {
namespace {

struct Tier {
  int32_t leastProfileRate;
  uint32_t aboveKbps;  // kAlways holds without samples too
  int32_t frameRate;
  uint32_t level;
  uint32_t holdMs;
};
constexpr uint32_t kAlways = 0;

// The first row that holds is the tier. Small pictures that find none keep the profile's own rate.
// clang-format off
constexpr Tier kSmallTiers[] = {
    {31,     500, 30, 1,  5000},
    {25,     360, 24, 2,  5000},
    { 0,     250, 15, 2,  5000},
    { 0,     150, 12, 3,  5000},
    { 0,      80,  6, 4,  5000},
};
constexpr Tier kMediumTiers[] = {
    {30,     800, 30, 1, 10000},
    {24,     600, 24, 2, 15000},
    { 0,     480, 15, 3, 20000},
    { 0,     340, 11, 4, 30000},
    { 0,     260,  8, 5, 60000},
    { 0,     180,  5, 6, 90000},
    { 0, kAlways,  3, 7,  5000},
};
constexpr Tier kLargeTiers[] = {
    {30,     880, 30, 1, 30000},
    {24,     680, 24, 2, 30000},
    { 0,     480, 15, 3, 30000},
    { 0,     380, 11, 4, 10000},
    { 0,     280,  7, 5,  5000},
    { 0, kAlways,  5, 6,  5000},
};
constexpr Tier kHugeTiers[] = {
    {30,     980, 30, 1, 30000},
    {24,     780, 24, 2, 30000},
    { 0,     620, 15, 3, 30000},
    { 0,     480, 11, 4, 10000},
    { 0,     380,  7, 5,  5000},
    { 0, kAlways,  5, 6,  5000},
};
// clang-format on

struct BandwidthGrade {
  uint32_t aboveKbps;
  int grade;
};
constexpr BandwidthGrade kSmallGrades[] = {{200, 2}, {150, 3}, {90, 4}};
constexpr BandwidthGrade kMediumGrades[] = {{500, 1}, {400, 2}, {300, 3}, {220, 4}, {150, 5}};
constexpr BandwidthGrade kLargeGrades[] = {{600, 1}, {500, 2}, {400, 3}, {300, 4}, {200, 5}};
constexpr BandwidthGrade kHugeGrades[] = {{800, 1}, {600, 2}, {400, 3}, {300, 4}, {200, 5}};

struct PictureSize {
  uint32_t maxPixels;
  std::span<const Tier> tiers;
  std::span<const BandwidthGrade> grades;
};
constexpr PictureSize kPictureSizes[] = {
    {166'079, kSmallTiers, kSmallGrades},
    {318'719, kMediumTiers, kMediumGrades},
    {664'319, kLargeTiers, kLargeGrades},
    {UINT32_MAX, kHugeTiers, kHugeGrades},
};

struct ControlledSize {
  uint32_t pixels;
  uint32_t resolutionClass;
};
constexpr ControlledSize kControlledSizes[] = {
    {101'760, 1}, {102'720, 1}, {230'400, 1}, {235'520, 1}, {407'040, 1}, {921'600, 1}, {76'800, 2},
    {172'800, 2}, {307'200, 2}, {691'200, 2}, {57'600, 3},  {129'600, 3}, {135'424, 3}, {518'400, 3},
};

const PictureSize& pictureSize(uint32_t pixels) {
  return *std::ranges::lower_bound(kPictureSizes, pixels, {}, &PictureSize::maxPixels);
}

}  // namespace

uint32_t FrameRateControl::pixels() const {
  return static_cast<uint32_t>(m_profile.width) * static_cast<uint32_t>(m_profile.height);
}

FrameRateControl::FrameRateControl(const VideoSettings& profile) : m_profile(profile) {
  const auto size = std::ranges::find(kControlledSizes, pixels(), &ControlledSize::pixels);
  m_resolutionClass = size == std::end(kControlledSizes) ? 0 : size->resolutionClass;
}

// The encoder's target never passes the profile's bitrate, which may be less than the tables ask for the
// profile's frame rate. So a target that stands there while nothing is lost means that the line is wide
// enough. As long as there are too few reports to tell, losses don't count, and the first target that has
// grown will do: on a narrow line it soon falls, and then the tables count from the sixteenth report on.
bool FrameRateControl::bearsProfile(const LinkStats& videoLink, uint32_t targetKbps) const {
  constexpr int32_t kRounding = 1;
  constexpr int32_t kFirstTargetKbps = 200;
  const History<uint32_t>& loss = videoLink.txLoss();
  if (loss.empty()) return false;
  const auto target = static_cast<int32_t>(targetKbps);
  const bool isHighest = target + kRounding >= m_profile.bitrateKbps;
  if (knowsLine(videoLink)) return isHighest && !loss.newest();
  return isHighest || (!m_level && target > kFirstTargetKbps);
}

bool FrameRateControl::knowsLine(const LinkStats& videoLink) const {
  return videoLink.txLoss().isFull() && m_reports >= History<uint32_t>::kCapacity;
}

void FrameRateControl::begin(const VideoSettings& profile, uint64_t nowMs) {
  const bool isOther = std::exchange(m_profile, profile) != profile;
  const bool hasJustBegun = !m_level && !m_holdUntilMs;
  if (hasJustBegun) return;
  m_reports = m_level = 0;
  m_holdUntilMs = nowMs;
  if (isOther) m_frameRate = profile.frameRate;
}

std::optional<int32_t> FrameRateControl::update(const LinkStats& videoLink, uint32_t targetKbps,
                                                uint64_t nowMs) {
  if (!m_resolutionClass) return std::nullopt;
  ++m_reports;
  if (bearsProfile(videoLink, targetKbps)) {
    m_level = 1;
    if (knowsLine(videoLink)) m_holdUntilMs = nowMs;
    const bool isSent = std::exchange(m_frameRate, m_profile.frameRate) == m_profile.frameRate;
    return isSent ? std::nullopt : std::optional(m_frameRate);
  }
  if (!knowsLine(videoLink)) return std::nullopt;
  if (!m_holdUntilMs) m_holdUntilMs = nowMs;
  if (nowMs < *m_holdUntilMs) return std::nullopt;

  const std::span<const Tier> tiers = pictureSize(pixels()).tiers;
  const auto tier = std::ranges::find_if(tiers, [&](const Tier& row) {
    return m_profile.frameRate >= row.leastProfileRate &&
           (row.aboveKbps == kAlways || videoLink.bandwidthExceeds(row.aboveKbps));
  });
  if (tier == tiers.end()) return m_frameRate = m_profile.frameRate;
  if (tier->level == m_level) return std::nullopt;
  m_level = tier->level;
  m_holdUntilMs = nowMs + tier->holdMs;
  return m_frameRate = tier->frameRate;
}

int FrameRateControl::bandwidthGrade(const LinkStats& videoLink) const {
  for (const BandwidthGrade& row : pictureSize(pixels()).grades) {
    if (videoLink.bandwidthExceeds(row.aboveKbps)) return row.grade;
  }
  return 0;
}

}  // namespace vocta::rtc::netob::broadcasting
