#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "video_engine/receive/receive_pipeline.h"
#include "video_engine/receive/vie_sync_module.h"
#include "video_engine/render/user_views.h"
#include "video_engine/send/video_encoding.h"
#include "video_engine/statistics/video_statistics.h"

namespace vocta::media {

// The video of the remote users, from their packets to their renderers. A user's pipeline begins with the
// first packet and ends when the user is stopped or falls silent.
//
// Its operations are for one thread at a time; what it overrides is called by the media threads.
class RemoteVideo final : public ReceivePipeline::Sink, public VoctaRTC::ViEDelaySyncCallback {
 public:
  using PacketInfo = IVideoListener::PacketInfo;

  // `unpacker` is the one that all users share. `voice` may be null.
  RemoteVideo(VideoContext& context, VoctaRTC::ViEUnpacker& unpacker, VideoEncoding& encoding,
              UserViews& views, VideoStatistics& statistics, VoctaRTC::VideoQualityListener& qualityListener,
              VoctaRTC::VoEVideoSync* voice);
  // Delete the pipelines first.
  ~RemoteVideo() override;

  // To be registered with the process thread.
  VoctaRTC::ViESyncModule& syncModule() { return m_sync; }

  int receiveNetPacket(uint32_t uid, const PacketInfo& packet);
  int receiveRtcpPacket(uint32_t uid, std::span<const uint8_t> packet);
  // Makes the user known, as one that was just heard of.
  void meet(uint32_t uid);

  int stopRemoteVideo(uint32_t uid);
  void stopAll();
  // Called for a change of transport. The renderers stay.
  void deletePipelines();
  // Ends the video of users that fell silent, and tells of those whose pictures alone stay away.
  void checkUsers(int64_t nowMs);
  // Serves a recording, which wants a key frame of everybody every half minute.
  void requestPeriodicKeyFrame(int64_t nowMs);

  // The delay counts for an audience's pipelines from now on.
  int setDefaultLiveVideoDelay(int delayMs);
  void enableColorEnhancement(bool enable) { m_enhancesColors = enable; }

  int32_t OnReceivePayload(uint32_t uid, std::span<const uint8_t> payload,
                           const VoctaRTC::VrtcRTPHeader& header) override;
  void RegisterDecoderBcManager(uint32_t uid, VoctaRTC::BcManager* manager) override;
  int32_t FrameToRender(uint32_t uid, VoctaRTC::I420VideoFrame& frame) override;
  int32_t RequestKeyFrame(uint32_t uid) override { return m_unpacker.RequestRemoteKeyFrame(uid); }
  int GetVideoDelayInMs(uint32_t uid) override;
  int SetVideoMinimumDelay(uint32_t uid, int delayMs) override;
  std::vector<uint32_t> GetRemoteUserListForSync() override;

 private:
  using Pipeline = std::shared_ptr<ReceivePipeline>;

  PacketInfo withUsualPayloadType(const PacketInfo& packet);
  Pipeline GetCodingModule(uint32_t uid, int stream);
  Pipeline createPipeline(uint32_t uid);
  void noteVideo(uint32_t uid);
  int requestedStream(uint32_t uid) const;
  void deletePipeline(uint32_t uid);
  void checkUser(uint32_t uid, int64_t nowMs);

  VideoContext& m_context;
  VoctaRTC::ViEUnpacker& m_unpacker;
  VideoEncoding& m_encoding;
  UserViews& m_views;
  VideoStatistics& m_statistics;
  VoctaRTC::VideoQualityListener& m_qualityListener;
  VoctaRTC::VoEVideoSync* const m_voice;
  VoctaRTC::ViESyncModule m_sync;

  std::atomic<bool> m_enhancesColors = false;
  int m_audienceDelayMs = 200;
  int64_t m_keyFrameIntervalStartMs = 0;
  std::vector<uint8_t> m_rewrittenPacket;
};

}  // namespace vocta::media
