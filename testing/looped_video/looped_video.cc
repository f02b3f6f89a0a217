#include "testing/looped_video/looped_video.h"

#include <utility>

#include "common_video/video_mode.h"
#include "modules/video_render/video_render.h"
#include "profile/device_profile.h"
#include "system_wrappers/tick_time.h"
#include "video_engine/capture/pipeline_manager.h"
#include "video_engine/participants/participant_manager.h"

namespace vocta::media {

IVideoListener::PacketInfo LoopedVideo::Packet::record() const {
  PacketInfo record = info;
  record.data = bytes.data();
  record.length = static_cast<uint16_t>(bytes.size());
  return record;
}

LoopedVideo::LoopedVideo(const std::string& settings) {
  profile::SetProfile(("{\"audioEngine\": {" + settings + "}}").c_str());
  setExternalVideoRenderFactory(&ownViewRenderers());
  m_engine = createVideoEngine(this, nullptr);
  m_engine->setListener(this);
  m_engine->init();
}

// Leaves the process as it was.
LoopedVideo::~LoopedVideo() {
  m_engine.reset();
  thePipelineManager.setSource(nullptr);
  gParticipantsManager.Clear();
  gParticipantsManager.SetLayoutType(0);
  setExternalVideoRenderFactory(nullptr);
  profile::SetProfile("{}");
  VoctaRTC::g_tv_fec = true;
  VoctaRTC::gApplicationMode = 0;
  VoctaRTC::gLocalNetworkType = VoctaRTC::gRemoteNetworkType = 2;
  VoctaRTC::gBarOrientation = -1;
}

void LoopedVideo::useSource() { thePipelineManager.setSource(&m_source); }

void LoopedVideo::deliver(const pictures::Picture& picture, int rotation) {
  m_source.deliver(m_source.context, picture.bytes.data(), picture.width, picture.height, 0, 0, 0, 0,
                   rotation, VoctaRTC::TickTime::Milliseconds(), VideoSource::kI420);
}

std::vector<LoopedVideo::Packet> LoopedVideo::carry(std::chrono::milliseconds patience) {
  std::unique_lock hold(m_lock);
  m_sent.wait_for(hold, patience, [this] {
    return !m_packets.empty() && m_packets.back().info.packetIndex + 1 >= m_packets.back().info.framePackets;
  });
  const auto packets = std::exchange(m_packets, {});
  const auto reports = std::exchange(m_reports, {});
  hold.unlock();

  for (const Packet& packet : packets) {
    if (packet.info.stream() != stream || isLost()) continue;
    for (const uint32_t uid : users) m_engine->receiveNetPacket(uid, packet.record());
  }
  for (const auto& [uid, report] : reports) {
    if (users.empty() || uid != users.front() || isLost()) continue;
    m_lastReport = report;
    m_engine->receiveRtcpPacket(uid, report.data(), static_cast<uint32_t>(report.size()), false);
  }
  return packets;
}

void LoopedVideo::show(uint32_t uid, int width, int height) {
  show(uid, {width, height, [this, uid](const OwnView::Shown& shown) {
               std::scoped_lock hold(m_lock);
               m_seen[uid] = {m_seen[uid].frames + 1, shown};
             }});
}

void LoopedVideo::show(uint32_t uid, OwnView view) {
  m_views.push_back(std::move(view));
  gParticipantsManager.PendingView(&m_views.back(), uid);
  gParticipantsManager.BindUserView(uid, &m_views.back(), 1);
}

LoopedVideo::Seen LoopedVideo::seen(uint32_t uid) {
  std::scoped_lock hold(m_lock);
  return m_seen[uid];
}

LoopedVideo::Heard LoopedVideo::heard() {
  std::scoped_lock hold(m_lock);
  return m_heard;
}

void LoopedVideo::forgetHeard() {
  std::scoped_lock hold(m_lock);
  m_heard = {};
}

// --- On the engine's threads

void LoopedVideo::note(std::string event) {
  std::scoped_lock hold(m_lock);
  m_heard.events.push_back(std::move(event));
}

int LoopedVideo::sendVideoPacket(const PacketInfo& packet) {
  std::scoped_lock hold(m_lock);
  m_packets.push_back({packet, {packet.bytes().begin(), packet.bytes().end()}});
  m_sent.notify_all();
  return 0;
}

int LoopedVideo::sendVideoRtcpPacket(uint32_t uid, const void* data, uint16_t length, bool) {
  const auto* const bytes = static_cast<const uint8_t*>(data);
  std::scoped_lock hold(m_lock);
  m_reports.emplace_back(uid, std::vector(bytes, bytes + length));
  return length;
}

void LoopedVideo::onRemoteVideoInterrupted(uint32_t uid, uint32_t elapsedMs) {
  note("interrupted " + std::to_string(uid) + " for " + std::to_string(elapsedMs));
}

void LoopedVideo::onVideoStat(const LocalVideoStat& local, const RemoteVideoStat* remotes, int count) {
  std::scoped_lock hold(m_lock);
  m_heard.local = local;
  m_heard.remotes.assign(remotes, remotes + count);
}

void LoopedVideo::switchVideoStream(uint32_t uid, VideoStreamType type) {
  note("stream " + std::to_string(type) + " of " + std::to_string(uid));
}

void LoopedVideo::onStatus(uint32_t status) {
  std::scoped_lock hold(m_lock);
  m_heard.statuses.push_back(static_cast<VideoStatus>(status));
}

}  // namespace vocta::media
