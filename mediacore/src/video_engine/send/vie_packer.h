#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <span>
#include <vector>

#include "modules/rtp_rtcp/bitrate/bitrate_controller.h"
#include "modules/rtp_rtcp/pacing/paced_sender.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "modules/video_coding/video_coding.h"
#include "system_wrappers/threads/process_thread.h"
#include "video_engine/video_trace.h"

namespace VoctaRTC {

// Takes what the packer's RTP module sends.
class ViEPackerReceiver {
 public:
  virtual int SendVideoPacket(std::span<const uint8_t> packet, const PacketPlace& place) = 0;
  virtual int SendVideoRTCPPacket(uint32_t uid, std::span<const uint8_t> packet) = 0;

 protected:
  ~ViEPackerReceiver() = default;
};

// Rates are in bit/s. Streams are filled in order, each up to its maximum; without streams there is one for
// the total.
std::vector<uint32_t> AllocateStreamBitrates(uint32_t total_bps, std::span<const SimulcastStream> streams);

// Stands between the sending coding module and the network: it has each encoded frame packetised by the RTP
// module, whose transport it is, and turns changes of the estimated bandwidth into rates for the coding
// module, the pacer and the RTP module. Results are 0 or -1.
class ViEPacker final : public RtcpIntraFrameObserver, public VCMProtectionCallback, public Transport {
 public:
  // All three must outlive it.
  ViEPacker(int32_t engine_id, int cores, ProcessThread& process_thread, VideoCodingModule& coding,
            BitrateController& bitrate_controller);
  ~ViEPacker() override;

  // Called before anything is sent. May be called again with another module, while nothing is sent and the
  // process thread stands still.
  bool Init(RtpRtcp& rtp);
  PacedSender& GetPacedSender() { return pacer_; }

  // Without a receiver, packets vanish.
  void RegisterReceiver(ViEPackerReceiver& receiver) { receiver_ = &receiver; }
  void DeregisterReceiver() { receiver_ = nullptr; }

  // With `restart`, the stream begins anew, under another SSRC.
  int32_t RegisterSendPayload(const VideoCodec& codec, bool restart);
  int32_t SendData(FrameType frame_type, uint8_t payload_type, uint32_t timestamp, int64_t capture_time_ms,
                   std::span<const uint8_t> payload, const RTPFragmentationHeader& fragmentation,
                   const RTPVideoHeader* video_header, uint32_t frame_number, int32_t stream);
  // A CSRC of 1 stands for the own SSRC.
  void SetCSRCs(std::span<const uint32_t> csrcs);
  // Takes one SSRC for each simulcast stream of the send codec.
  bool SetSsrcs(std::span<const uint32_t> ssrcs);
  // Called after the RTP module's generic FEC was switched, or to switch NACK.
  int32_t UpdateProtectionMethod(bool nack);
  void EnforceMinBitrate(bool) {}

  void SetNetworkTransmissionState(bool is_transmitting);
  bool NetworkTransmissionState() const { return is_transmitting_; }
  int32_t EstimatedSendBandwidth(uint32_t* bps) const;
  // How long packets wait in the pacer.
  int32_t DelayMs() const { return pacer_.QueueInMs(); }
  uint16_t MaxDataPayloadLength() const { return rtp_->MaxDataPayloadLength(); }
  void DelayChanged(int id, int camera_delay_ms);

  void OnReceivedIntraFrameRequest(uint32_t ssrc) override;
  void OnLocalSsrcChanged(uint32_t old_ssrc, uint32_t new_ssrc) override;
  int32_t ProtectionRequest(const FecProtectionParams* delta_params, const FecProtectionParams* key_params,
                            uint32_t* sent_video_bps, uint32_t* sent_nack_bps,
                            uint32_t* sent_fec_bps) override;
  int32_t SendPacket(int32_t channel, std::span<const uint8_t> packet, const PacketPlace& place) override;
  int32_t SendRTCPPacket(int32_t channel, std::span<const uint8_t> packet) override;
  void OnNetworkChanged(uint32_t bitrate_bps, uint8_t fraction_lost, uint32_t rtt_ms);
  bool TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number, int64_t capture_time_ms);
  int32_t TimeToSendPadding(int32_t bytes);

 private:
  struct ViEBitrateObserver final : BitrateObserver {
    explicit ViEBitrateObserver(ViEPacker& packer) : packer(packer) {}
    void OnNetworkChanged(uint32_t bitrate_bps, uint8_t fraction_lost, uint32_t rtt_ms) override {
      packer.OnNetworkChanged(bitrate_bps, fraction_lost, rtt_ms);
    }
    ViEPacker& packer;
  };
  struct ViEPacedSenderCallback final : PacedSender::Callback {
    explicit ViEPacedSenderCallback(ViEPacker& packer) : packer(packer) {}
    bool TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number, int64_t capture_time_ms) override {
      return packer.TimeToSendPacket(ssrc, sequence_number, capture_time_ms);
    }
    int32_t TimeToSendPadding(int32_t bytes) override { return packer.TimeToSendPadding(bytes); }
    ViEPacker& packer;
  };
  struct Stream {
    int index = 0;
    int64_t last_intra_request_ms = 0;
  };

  int32_t RegisterSendCodecAgain();

  const int32_t engine_id_;
  const ViETrace trace_;
  const int cores_;
  ProcessThread& process_thread_;
  VideoCodingModule& coding_;
  BitrateController& bitrate_controller_;
  RtpRtcp* rtp_ = nullptr;
  ViEBitrateObserver bitrate_observer_{*this};
  ViEPacedSenderCallback pacer_callback_{*this};
  PacedSender pacer_;

  std::atomic<ViEPackerReceiver*> receiver_ = nullptr;
  std::atomic<int64_t> last_frame_ms_ = 0;
  std::atomic<bool> sends_padding_ = false;
  std::atomic<bool> is_transmitting_ = true;
  std::atomic<bool> video_auto_muted_ = false;
  bool fec_enabled_ = false;
  bool nack_enabled_ = false;

  std::mutex data_lock_;
  std::map<uint32_t, Stream> streams_;  // by SSRC
};

}  // namespace VoctaRTC
