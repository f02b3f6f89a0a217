#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "mediacore/i_video_engine.h"
#include "modules/rtp_rtcp/back_channel/bc_manager.h"
#include "modules/rtp_rtcp/bitrate/remote_bitrate_estimator.h"
#include "modules/rtp_rtcp/formats/rtp_header_parser.h"
#include "modules/rtp_rtcp/packet_fec/fec_decoder.h"
#include "modules/rtp_rtcp/receiver/receive_statistics.h"
#include "modules/rtp_rtcp/receiver/rtp_payload_registry.h"
#include "modules/rtp_rtcp/receiver/rtp_receiver.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "modules/rtp_rtcp/ulpfec/fec_receiver.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "video_engine/video_trace.h"

namespace VoctaRTC {

// Leads what is unpacked to the users' coding modules.
class ViEUnpackerReceiver {
 public:
  // In the evp mode `payload` is a whole frame, and the call comes on the thread of the user's FEC decoder.
  virtual int32_t OnReceivePayload(uint32_t uid, std::span<const uint8_t> payload,
                                   const VrtcRTPHeader& header) = 0;
  // The manager ends with RemoveRemoteVideo.
  virtual void RegisterDecoderBcManager(uint32_t uid, BcManager* manager) = 0;
  virtual int32_t OnInitializeDecoder(int32_t id, int8_t payload_type, const char* name, int32_t frequency,
                                      uint8_t channels, uint32_t rate) {
    return 0;
  }

 protected:
  ~ViEUnpackerReceiver() = default;
};

// Lets the encoder read what a user reports.
class ViEUnpackerBcManager {
 public:
  // The manager ends with RemoveRemoteVideo: take it from the encoder first.
  virtual void RegisterBcManager2Encoder(uint32_t uid, BcManager* manager) = 0;

 protected:
  ~ViEUnpackerBcManager() = default;
};

// Turns received packets into payloads for the coding modules, and leads back-channel messages to their
// managers.
//
// In the evp mode one unpacker serves all users, and has for each a back-channel manager and a FEC decoder.
// In the standard mode each user has an unpacker, which takes plain RTP, RED with ULPFEC, and RTX.
//
// Callable from any thread. What is registered or set is lent, and may be null.
class ViEUnpacker final : public RtpData,
                          public RtpFeedback,
                          public RemoteBitrateObserver,
                          public FecFrameReceiver {
 public:
  using PacketInfo = vocta::media::IVideoListener::PacketInfo;
  enum UserError : int { kUnknownUser = -2, kNoDecoder = -3 };

  explicit ViEUnpacker(int32_t engine_id);
  ~ViEUnpacker() override;

  void RegisterReceiver(ViEUnpackerReceiver* receiver) { receiver_ = receiver; }
  void DeregisterReceiver() { receiver_ = nullptr; }
  void RegisterEncoderMsg(ViEUnpackerBcManager* encoder) { encoder_ = encoder; }
  // The module is that of the sending side.
  void SetRtpRtcpModule(RtpRtcp* module) { rtp_ = module; }
  void SetRemoteBitrateEstimator(RemoteBitrateEstimator* estimator) { estimator_ = estimator; }

  // Media packets are refused until the first call.
  void StartReceive() { is_receiving_ = true; }
  void StopReceive() { is_receiving_ = false; }

  // Returns -1 for a packet that is refused; otherwise 0, or in the evp mode a FecDecoder::DecodeResult.
  // `requested_stream` is the one that the user wants of us.
  int ReceivedRTPPacket(uint32_t uid, const PacketInfo& packet, int64_t arrival_time_ms,
                        int requested_stream);
  // Returns 1 when a manager took the message, else 0; -1 without an RTP module.
  int ReceivedRTCPPacket(uint32_t uid, std::span<const uint8_t> packet, int requested_stream);

  // --- The evp mode. Users come with their first packet or message.

  void FecDecoderBufferingEnable(bool enable) { buffers_frames_ = enable; }
  // Both return 0, or a UserError.
  int HandleStreamTypeChange(uint32_t uid, int stream);
  int RequestRemoteKeyFrame(uint32_t uid);
  // Returns true when the user has no thread afterwards.
  bool StopDecodeThread(uint32_t uid);
  void RemoveRemoteVideo(uint32_t uid);
  void DeleteAllFarendParticipants();
  // Called for a new encoder: resets all managers, that of the process too, and registers the users' with it.
  void RegisterAllBackChannelManager();

  // In the standard mode and for unknown users, the first three answer 0 and the others -1.
  int GetLossRateAfterFec(uint32_t uid);  // percent
  int GetFecDecoderDelayInMs(uint32_t uid);
  int SetFecDecoderDelayInMs(uint32_t uid, int delay_ms);
  int SetRequestedStreamType2Bcm(uint32_t uid, int stream);
  int64_t GetLastGoodBadMsgTime(uint32_t uid);

  // --- The standard mode

  // The first replaces an earlier payload type of the codec.
  bool SetReceiveCodec(const VideoCodec& codec);
  bool RegisterPayload(const VideoCodec& codec);
  void SetNackStatus(bool enable, int reordering_threshold);
  void SetRtxStatus(bool enable, uint32_t ssrc) { payload_registry_.SetRtxStatus(enable, ssrc); }
  void SetRtxPayloadType(int payload_type) { payload_registry_.SetRtxPayloadType(payload_type); }
  bool RegisterRtpHeaderExtension(RTPExtensionType type, uint8_t id);
  bool DeregisterRtpHeaderExtension(RTPExtensionType type);
  bool SetReceiveTimestampOffsetStatus(bool enable, uint8_t id);
  bool SetReceiveAbsoluteSendTimeStatus(bool enable, uint8_t id);

  RtpReceiver& GetRtpReceiver() { return *rtp_receiver_; }
  ReceiveStatistics& GetReceiveStatistics() { return *statistics_; }
  uint32_t GetRemoteSsrc() const { return rtp_receiver_->SSRC(); }
  std::vector<uint32_t> GetCsrcs() const { return rtp_receiver_->CSRCs(); }
  // Returns this stream's share of the estimate, in bit/s, or 0.
  uint32_t EstimatedReceiveBandwidth() const;

  int32_t OnReceivedPayloadData(std::span<const uint8_t> payload, const VrtcRTPHeader& header) override;
  bool OnRecoveredPacket(std::span<const uint8_t> packet) override;
  int32_t OnReceivedPayloadData(uint32_t uid, std::span<const uint8_t> frame, const VrtcRTPHeader& header,
                                int low_stream) override;
  int32_t OnInitializeDecoder(int32_t id, int8_t payload_type, const char* name, int32_t frequency,
                              uint8_t channels, uint32_t rate) override;
  void OnIncomingSSRCChanged(int32_t id, uint32_t ssrc) override;
  void OnIncomingCSRCChanged(int32_t, uint32_t, bool) override {}
  void ResetStatistics(uint32_t ssrc) override;
  void OnReceiveBitrateChanged(const std::vector<uint32_t>&, uint32_t) override {}

 private:
  struct RemoteUser {
    explicit RemoteUser(uint32_t uid);
    ~RemoteUser() { manager.SetDecoderStatusHandler(nullptr); }

    BcManager manager;
    std::unique_ptr<FecDecoder> decoder;  // from the first media packet on
    int stream = -1;
  };
  // Where the packet that is being unpacked comes from.
  struct Origin {
    uint32_t uid = 0;
    uint32_t frame_number = 0;
    uint8_t version = 0;
    uint8_t stream = 0;
  };

  // All of these need the lock.
  int ReceiveEvpPacket(uint32_t uid, const PacketInfo& packet, int requested_stream);
  RemoteUser& InsertRemoteUser(uint32_t uid, int requested_stream);
  void CreateDecoder(uint32_t uid, RemoteUser& user, int stream);
  RemoteUser* FindUser(uint32_t uid);
  FecDecoder* FindDecoder(uint32_t uid);
  int ReceiveStandardPacket(std::span<const uint8_t> packet, int64_t arrival_time_ms);
  bool IsPacketRetransmitted(const RTPHeader& header, bool in_order) const;
  bool ReceivePacket(std::span<const uint8_t> packet, const RTPHeader& header, bool in_order,
                     int64_t arrival_time_ms);
  bool ReceiveRedPacket(std::span<const uint8_t> packet, const RTPHeader& header);
  bool ReceiveRtxPacket(std::span<const uint8_t> packet, const RTPHeader& header);

  const ViETrace trace_;
  std::atomic<ViEUnpackerReceiver*> receiver_ = nullptr;
  std::atomic<ViEUnpackerBcManager*> encoder_ = nullptr;
  std::atomic<RtpRtcp*> rtp_ = nullptr;
  std::atomic<RemoteBitrateEstimator*> estimator_ = nullptr;
  std::atomic<bool> is_receiving_ = false;
  std::atomic<bool> buffers_frames_ = false;

  const std::unique_ptr<RtpHeaderParser> header_parser_ = RtpHeaderParser::Create();
  RTPPayloadRegistry payload_registry_;
  const std::unique_ptr<ReceiveStatistics> statistics_;
  const std::unique_ptr<RtpReceiver> rtp_receiver_;
  const std::unique_ptr<FecReceiver> fec_receiver_;

  CriticalSection lock_;  // held for a whole packet, and while waiting for a FEC decoder's thread
  Origin origin_;
  std::array<uint8_t, 1500> restored_packet_ = {};
  bool is_restoring_ = false;
  // Users and decoders come and go under both locks. A decoding thread, which asks for key frames, takes this
  // one alone.
  std::mutex users_lock_;
  std::map<uint32_t, RemoteUser> users_;
};

}  // namespace VoctaRTC
