#include "video_engine/large_group/rendering_algorithm.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <sstream>

#include "video_engine/video_trace.h"

namespace vocta::media {
namespace {

using SendSettings = RenderingAlgorithm::SendSettings;

constexpr int kMinOnlineUsers = 4;
constexpr int kMaxSignificantUsers = 9;
constexpr float kFpsFactor = 1;
constexpr float kSizeFactor = 2;
// Rendered frames a second: below the first a user stalls, above the second the video is smooth.
constexpr float kStallingRate = 1;
constexpr float kSmoothRate = 3;
constexpr float kMinSizeRatio = 0.8f;
constexpr float kSmallStreamShare = 0.25f;  // of the large one's area

constexpr int kMinFrameRate = 8;
constexpr int kTotalFrameRate = 60;
constexpr int64_t kTotalBitrate = 400000;
constexpr int64_t kPixelRateOfTotalBitrate = 640 * 360 * 15;

struct SizeLimit {
  int maxUsers;
  PictureSize size;
};
constexpr SizeLimit kSizeLimits[] = {{6, {640, 360}}, {12, {320, 320}}, {INT_MAX, {240, 240}}};

int bitrateShare(int users, PictureSize size, int frameRate) {
  const int64_t share = size.Area() * frameRate * kTotalBitrate / kPixelRateOfTotalBitrate;
  return static_cast<int>(users * share >= kTotalBitrate ? kTotalBitrate / users : share);
}

// `baseline` is what a few users get.
SendSettings chooseSending(int onlineUsers, const SendSettings& baseline) {
  if (onlineUsers < kMinOnlineUsers) return baseline;
  const PictureSize largest = std::ranges::find_if(kSizeLimits, [&](const SizeLimit& row) {
                                return onlineUsers <= row.maxUsers;
                              })->size;
  const int frameRate = std::min(baseline.frameRate, std::max(kMinFrameRate, kTotalFrameRate / onlineUsers));
  return {.bitrate = std::min(baseline.bitrate, bitrateShare(onlineUsers, baseline.size, frameRate)),
          .frameRate = frameRate,
          .size = baseline.size.Area() <= largest.Area() ? baseline.size : largest};
}

}  // namespace

// --- Reading

int RenderingAlgorithm::CollectVideoStatusData(VideoEngine* engine, int durationMs) {
  if (!engine) return -1;
  m_users.clear();
  m_onlineUsers = 0;
  m_current = {};
  m_durationMs = durationMs;
  chatEngineTrace(kTraceInfo, "[STREAMING] #########################################");
  chatEngineTrace(kTraceInfo, "[STREAMING] Duration: %d ms", durationMs);
  chatEngineTrace(kTraceInfo, "[STREAMING] max significant remote users = %d fpsFactor = %f sizeFactor = %f",
                  kMaxSignificantUsers, kFpsFactor, kSizeFactor);
  chatEngineTrace(kTraceInfo, "[STREAMING] threshold(S=%.1f P=%.1f)", kStallingRate, kSmoothRate);

  const char* const text = engine->getUserParams();
  if (!text || !parse(text)) return -1;
  if (m_baseline.size.width == 0) m_baseline = m_current;
  return 0;
}

bool RenderingAlgorithm::parse(const std::string& text) {
  std::istringstream lines(text);
  std::string line;
  unsigned count = 0;
  if (!std::getline(lines, line) || std::sscanf(line.c_str(), " users: %u", &count) != 1 || count == 0) {
    return false;
  }
  chatEngineTrace(kTraceInfo, "[STREAMING] video engine parameters:");
  chatEngineTrace(kTraceInfo, "[STREAMING] %s", text.c_str());
  chatEngineTrace(kTraceInfo, "[STREAMING] total user count %u", count);
  for (unsigned i = 0; i < count; ++i) {
    if (!std::getline(lines, line) || !parseUser(line)) return false;
  }
  chatEngineTrace(kTraceInfo, "[STREAMING] online remote users: %d", m_onlineUsers);
  return std::getline(lines, line) &&
         std::sscanf(line.c_str(), " bpscfg %d fpscfg %d sizecfg %d x %d", &m_current.bitrate,
                     &m_current.frameRate, &m_current.size.width, &m_current.size.height) == 4;
}

bool RenderingAlgorithm::parseUser(const std::string& line) {
  User user;
  PictureSize view, video;
  int high = 0, connected = 0;
  if (std::sscanf(line.c_str(), " size %d x %d rendered %d high %d vedio %d x %d uid %u connected %d",
                  &view.width, &view.height, &user.renderedFrames, &high, &video.width, &video.height,
                  &user.uid, &connected) != 8) {
    return false;
  }
  if (user.uid == 0) return true;
  user.hasLargeStream = high == 1;
  if (video.Area() != 0) user.sizeRatio = static_cast<float>(view.Area()) / static_cast<float>(video.Area());
  if (!user.hasLargeStream) user.sizeRatio *= kSmallStreamShare;
  if (connected) ++m_onlineUsers;
  m_users.push_back(user);
  return true;
}

// --- Deciding

int RenderingAlgorithm::MakeDecision() {
  const bool isLargeGroup = m_onlineUsers >= kMinOnlineUsers;
  // What a small group sends is the application's choice, once it has got back what was lowered.
  if (!isLargeGroup && !m_wasLarge) return -1;
  m_wasLarge = isLargeGroup;
  if (isLargeGroup) {
    chooseStreams();
  } else {
    m_users.clear();  // they keep their streams
  }
  chatEngineTrace(kTraceInfo, "[STREAMING] original settings: %d x %d, bps %d fps %d", m_baseline.size.width,
                  m_baseline.size.height, m_baseline.bitrate, m_baseline.frameRate);
  const bool isComplete = m_baseline.size.IsSet() && m_baseline.bitrate > 0 && m_baseline.frameRate > 0;
  m_wanted = isComplete ? chooseSending(m_onlineUsers, m_baseline) : m_current;
  return 0;
}

void RenderingAlgorithm::score(User& user) const {
  const float frames = static_cast<float>(user.renderedFrames) * 1000;
  const auto durationMs = static_cast<float>(m_durationMs);
  if (frames > kSmoothRate * durationMs) {
    user.score = kFpsFactor * (user.hasLargeStream ? 1 : 0.25f);
  } else if (frames >= kStallingRate * durationMs && user.hasLargeStream) {
    user.score = kFpsFactor * 0.125f;
  } else {
    return;
  }
  if (user.sizeRatio < kMinSizeRatio) return;
  user.score += user.sizeRatio * kSizeFactor;
  user.decision = User::kCandidate;
}

void RenderingAlgorithm::chooseStreams() {
  for (User& user : m_users) {
    score(user);
    chatEngineTrace(kTraceInfo, "[STREAMING] user %u score %f", user.uid, user.score);
  }
  const auto candidateScore = [](const User& user) {
    return user.decision == User::kCandidate ? user.score : -1;
  };
  for (int i = 0; i < kMaxSignificantUsers; ++i) {
    User& best = *std::ranges::max_element(m_users, {}, candidateScore);
    if (best.decision != User::kCandidate) return;
    best.decision = User::kLarge;
    chatEngineTrace(kTraceInfo, "[STREAMING] user %u rendered frames %d duration %u", best.uid,
                    best.renderedFrames, m_durationMs);
  }
}

// --- Acting

int RenderingAlgorithm::Execution(VideoEngine* engine) {
  if (!engine) return -1;
  for (const User& user : m_users) {
    const bool isLarge = user.decision == User::kLarge;
    chatEngineTrace(kTraceInfo,
                    isLarge ? "[STREAMING] Set high resolution video for user %u"
                            : "[STREAMING] Set low resolution video for user %u",
                    user.uid);
    engine->SetUserStream(user.uid, isLarge ? kLargeStream : kSmallStream);
  }
  if (const PictureSize size = m_wanted.size; size != m_current.size) {
    chatEngineTrace(kTraceInfo, "[STREAMING] set video resolution %d x %d", size.width, size.height);
    engine->setCodecResolution(size.width, size.height);
  }
  if (m_wanted.bitrate != m_current.bitrate) {
    chatEngineTrace(kTraceInfo, "[STREAMING] set video bitrate %d", m_wanted.bitrate);
    engine->setMaxVideoBitrate(m_wanted.bitrate);
  }
  if (m_wanted.frameRate != m_current.frameRate) {
    chatEngineTrace(kTraceInfo, "[STREAMING] set video fps %d", m_wanted.frameRate);
    engine->setCodecRates(0, m_wanted.frameRate);
  }
  return 0;
}

}  // namespace vocta::media
