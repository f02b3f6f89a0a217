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
constexpr SizeLimit kSizeLimits[] = {
    {1, {INT_MAX, INT_MAX}}, {2, {1280, 720}}, {6, {640, 360}}, {12, {320, 320}}, {INT_MAX, {240, 240}},
};

std::optional<PictureSize> adaptSize(int users, PictureSize current, PictureSize baseline) {
  const PictureSize limit =
      std::ranges::find_if(kSizeLimits, [&](const SizeLimit& row) { return users <= row.maxUsers; })->size;
  if (current.Area() > limit.Area()) return limit;
  if (baseline.Area() <= limit.Area() && baseline != current) return baseline;
  return std::nullopt;
}

std::optional<int> adaptTo(int allowance, int current, int baseline) {
  if (current > allowance) return allowance;
  if (allowance >= baseline) return baseline;
  return std::nullopt;
}

int bitrateShare(int users, PictureSize size, int frameRate) {
  const int64_t share = size.Area() * frameRate * kTotalBitrate / kPixelRateOfTotalBitrate;
  return static_cast<int>(users * share >= kTotalBitrate ? kTotalBitrate / users : share);
}

}  // namespace

RenderingAlgorithm::SendChanges RenderingAlgorithm::adaptSending(int onlineUsers, const SendSettings& current,
                                                                 const SendSettings& baseline) {
  SendChanges changes = {.size = adaptSize(onlineUsers, current.size, baseline.size)};
  if (onlineUsers > 0) {
    const int allowance = std::max(kMinFrameRate, kTotalFrameRate / onlineUsers);
    changes.frameRate = adaptTo(allowance, current.frameRate, baseline.frameRate);
  }
  if (onlineUsers >= kMinOnlineUsers) {
    const int share = bitrateShare(onlineUsers, baseline.size, changes.frameRate.value_or(current.frameRate));
    changes.bitrate = adaptTo(share, current.bitrate, baseline.bitrate);
  } else if (current.bitrate < baseline.bitrate) {
    changes.bitrate = baseline.bitrate;
  }
  return changes;
}

// --- Reading

int RenderingAlgorithm::CollectVideoStatusData(VideoEngine* engine, int durationMs) {
  if (!engine) return -1;
  m_users.clear();
  m_onlineUsers = 0;
  m_current = {};
  m_changes = {};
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
  if (m_onlineUsers < kMinOnlineUsers) return -1;
  for (User& user : m_users) {
    score(user);
    chatEngineTrace(kTraceInfo, "[STREAMING] user %u score %f", user.uid, user.score);
  }
  chooseSignificantUsers();
  chatEngineTrace(kTraceInfo, "[STREAMING] original settings: %d x %d, bps %d fps %d", m_baseline.size.width,
                  m_baseline.size.height, m_baseline.bitrate, m_baseline.frameRate);
  if (m_baseline.size.IsSet() && m_baseline.bitrate > 0 && m_baseline.frameRate > 0) {
    m_changes = adaptSending(m_onlineUsers, m_current, m_baseline);
  }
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

void RenderingAlgorithm::chooseSignificantUsers() {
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
  if (const auto size = m_changes.size) {
    chatEngineTrace(kTraceInfo, "[STREAMING] set video resolution %d x %d", size->width, size->height);
    engine->setCodecResolution(size->width, size->height);
  }
  if (const auto bitrate = m_changes.bitrate) {
    chatEngineTrace(kTraceInfo, "[STREAMING] set video bitrate %d", *bitrate);
    engine->setMaxVideoBitrate(*bitrate);
  }
  if (const auto frameRate = m_changes.frameRate) {
    chatEngineTrace(kTraceInfo, "[STREAMING] set video fps %d", *frameRate);
    engine->setCodecRates(0, *frameRate);
  }
  return 0;
}

}  // namespace vocta::media
