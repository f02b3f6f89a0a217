/*
 * Carries encoded frames to the network and spreads the estimated bandwidth over encoder, pacer
 * and RTP module. `SendData` hands a frame to the RTP module, whose packets come back through
 * `SendPacket` and `SendRTCPPacket` and go on to the registered receiver; the pacer decides when,
 * by way of `TimeToSendPacket` and `TimeToSendPadding`. `Init` has to come first, since `rtp_` is
 * null until then and nearly everything uses it unchecked. `RegisterSendPayload` then starts the
 * sending and subscribes to the bandwidth estimates that arrive in `OnNetworkChanged`. Settings
 * shared between threads are atomics, while the SSRC map has a lock of its own.
 */
#include "video_engine/send/vie_packer.h"

#include <algorithm>
#include <utility>

#include "common_video/video_mode.h"
#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

// Holds until `OnNetworkChanged` first passes a rate to the pacer.
constexpr int32_t kInitialPaceKbps = 2000;
constexpr float kPaceMultiplier = 1.5f;
constexpr uint32_t kMaxBitrateBps = 3'000'000;
constexpr int64_t kMinIntraRequestIntervalMs = 300;
constexpr int64_t kStopPaddingAfterMs = 2000;

// The count is capped at the size of the array, so a codec that claims more streams can't make the
// span run past its end.
std::span<const SimulcastStream> StreamsOf(const VideoCodec& codec) {
  return std::span(codec.simulcast_streams)
      .first(std::min<int>(codec.simulcast_stream_count, kMaxSimulcastStreams));
}

// The two padding limits for the pacer, in kbit/s. A `max_kbps` of 0 is how `OnNetworkChanged`
// stops the padding.
struct Padding {
  uint32_t max_kbps = 0;
  uint32_t up_to_kbps = 0;
};

// Chooses enough padding to find out whether the next stream could be sent.
Padding PaddingFor(const VideoCodec& codec, uint32_t bitrate_bps, std::span<const uint32_t> stream_bitrates) {
  const std::span<const SimulcastStream> streams = StreamsOf(codec);
  if (streams.empty()) return {codec.min_bitrate, codec.min_bitrate};
  Padding padding;
  for (size_t i = 0; i < streams.size(); ++i) {
    // Each stream that gets bits overwrites the value, so the last such stream decides. If
    // 1,000,000 bit/s reach a second stream with a minimum of 600, the result is min(1000, 600) =
    // 600.
    if (stream_bitrates[i] > 0)
      padding.max_kbps = std::min((bitrate_bps + 500) / 1000, streams[i].min_bitrate);
    // Sums the targets of all streams but the last, which counts with its minimum: a target of 150
    // and then a minimum of 600 give 750.
    padding.up_to_kbps += i + 1 == streams.size() ? streams[i].min_bitrate : streams[i].target_bitrate;
  }
  return padding;
}

}  // namespace

std::vector<uint32_t> AllocateStreamBitrates(uint32_t total_bps, std::span<const SimulcastStream> streams) {
  if (streams.empty()) return {total_bps};
  std::vector<uint32_t> bitrates;
  for (const SimulcastStream& stream : streams) {
    // Stream limits are in kbit/s, the total in bit/s. With 1,000,000 and maxima of 200, 700 and
    // 2000 the streams get 200,000, 700,000 and 100,000. Once the total is used up, later streams
    // get 0 but keep their entry, so that indices still match those of the streams.
    bitrates.push_back(std::min(total_bps, stream.max_bitrate * 1000));
    total_bps -= bitrates.back();
  }
  return bitrates;
}

ViEPacker::ViEPacker(int32_t engine_id, int cores, ProcessThread& process_thread, VideoCodingModule& coding,
                     BitrateController& bitrate_controller)
    : engine_id_(engine_id),
      trace_{ViEId(engine_id)},
      cores_(cores),
      process_thread_(process_thread),
      coding_(coding),
      bitrate_controller_(bitrate_controller),
      pacer_(&pacer_callback_, kInitialPaceKbps, kPaceMultiplier) {
  trace_(kTraceMemory, "%s(engine_id: %d) 0x%p - Constructor", __func__, engine_id, this);
}

ViEPacker::~ViEPacker() {
  trace_(kTraceMemory, "ViEPacker Destructor 0x%p, engine_id: %d", this, engine_id_);
  // Both hold pointers to members of this object, so they must let go before the members are
  // destroyed.
  bitrate_controller_.RemoveBitrateObserver(&bitrate_observer_);
  process_thread_.DeRegisterModule(&pacer_);
}

bool ViEPacker::Init(RtpRtcp& rtp) {
  // The pacer joins the process thread only the first time; a later call merely exchanges the RTP
  // module and sets that one up.
  const bool is_first = std::exchange(rtp_, &rtp) == nullptr;
  if (is_first && process_thread_.RegisterModule(&pacer_) != 0) {
    trace_(kTraceError, "%s RegisterModule failure", __func__);
    return false;
  }
  for (const VideoCodecType type : {kVideoCodecH264, kVideoCodecVP8}) {
    VideoCodec codec;
    if (VideoCodingModule::Codec(type, &codec) != kVcmOk) {
      trace_(kTraceError, "%s Codec failure", __func__);
      return false;
    }
    sends_padding_ = codec.simulcast_stream_count > 1;
    if (rtp.RegisterSendPayload(codec) != 0) {
      trace_(kTraceError, "%s RegisterSendPayload failure", __func__);
      return false;
    }
  }
  return rtp.SetRTCPStatus(kRtcpCompound) == 0;
}

// --- Frames and packets

int32_t ViEPacker::RegisterSendPayload(const VideoCodec& codec, bool restart) {
  trace_(kTraceInfo, "%s: CodecType: %d, width: %u, height: %u", __func__, codec.type, codec.width,
         codec.height);
  if (rtp_->RegisterSendPayload(codec) != 0) return trace_.Fail("Could register RTP module video payload");
  // Stopping here makes the check of `Sending()` below start the module again. Without `restart`,
  // a module that is already sending carries on undisturbed.
  if (restart) rtp_->SetSendingStatus(false);
  rtp_->SetTargetSendBitrate(AllocateStreamBitrates(codec.start_bitrate * 1000, StreamsOf(codec)));
  sends_padding_ = codec.simulcast_stream_count > 1;
  if (!rtp_->Sending() && rtp_->SetSendingStatus(true) != 0)
    return trace_.Fail("Could start RTP module sending");
  bitrate_controller_.SetBitrateObserver(&bitrate_observer_, codec.start_bitrate * 1000,
                                         codec.min_bitrate * 1000, kMaxBitrateBps);
  return 0;
}

int32_t ViEPacker::SendData(FrameType frame_type, uint8_t payload_type, uint32_t timestamp,
                            int64_t capture_time_ms, std::span<const uint8_t> payload,
                            const RTPFragmentationHeader& fragmentation, const RTPVideoHeader* video_header,
                            uint32_t frame_number, int32_t stream) {
  // Noted even if the frame is then dropped because no media is being sent: `OnNetworkChanged`
  // uses the time to tell whether the encoder still delivers.
  last_frame_ms_ = TickTime::Milliseconds();
  if (!rtp_->SendingMedia()) return 0;
  return rtp_->SendOutgoingData(frame_type, static_cast<int8_t>(payload_type), timestamp, capture_time_ms,
                                payload, &fragmentation, video_header, frame_number, stream);
}

int32_t ViEPacker::SendPacket(int32_t, std::span<const uint8_t> packet, const PacketPlace& place) {
  // The pointer is read once, so a `DeregisterReceiver` between the test and the call can't turn
  // it into null.
  ViEPackerReceiver* const receiver = receiver_;
  return receiver ? receiver->SendVideoPacket(packet, place) : 0;
}

int32_t ViEPacker::SendRTCPPacket(int32_t channel, std::span<const uint8_t> packet) {
  ViEPackerReceiver* const receiver = receiver_;
  return receiver ? receiver->SendVideoRTCPPacket(static_cast<uint32_t>(channel), packet) : 0;
}

void ViEPacker::SetCSRCs(std::span<const uint32_t> csrcs) {
  trace_(kTraceStream, "%s: ", __func__);
  // An empty list leaves the CSRCs set earlier in place.
  if (csrcs.empty()) return;
  // Copied because the placeholder is replaced, and cut to what an RTP header can hold. With an
  // own SSRC of 500, {1, 77} becomes {500, 77}.
  std::vector<uint32_t> sent(csrcs.begin(), csrcs.begin() + std::min(csrcs.size(), kRtpCsrcSize));
  std::ranges::replace(sent, 1u, rtp_->SSRC());
  rtp_->SetCSRCs(sent);
}

void ViEPacker::DelayChanged(int, int camera_delay_ms) {
  trace_(kTraceStream, "%s: %u", __func__, camera_delay_ms);
  rtp_->SetCameraDelay(camera_delay_ms);
}

// --- Protection

int32_t ViEPacker::ProtectionRequest(const FecProtectionParams* delta, const FecProtectionParams* key,
                                     uint32_t* sent_video_bps, uint32_t* sent_nack_bps,
                                     uint32_t* sent_fec_bps) {
  trace_(kTraceStream,
         "%s, deltaFECRate: %u, key_fecrate: %u, delta_use_uep_protection: %d, key_use_uep_protection: %d, "
         "delta_max_fec_frames: %d, key_max_fec_frames: %d, delta_mask_type: %d, key_mask_type: %d, ",
         __func__, delta->protection_factor, key->protection_factor, delta->use_uep_protection,
         key->use_uep_protection, delta->max_fec_frames, key->max_fec_frames, delta->mask_type,
         key->mask_type);
  // A failure is only logged: the caller still gets the sent rates and a result of 0.
  if (rtp_->SetFecParameters(*delta, *key) != 0) {
    trace_(kTraceError, "%s: Could not update FEC parameters", __func__);
  }
  // `BitrateSent` takes the FEC rate before the NACK rate, the reverse of this method's
  // parameters.
  rtp_->BitrateSent(nullptr, sent_video_bps, sent_fec_bps, sent_nack_bps);
  return 0;
}

int32_t ViEPacker::UpdateProtectionMethod(bool nack) {
  bool fec = false;
  uint8_t red_payload_type = 0, fec_payload_type = 0;
  // Whether FEC is on is read from the RTP module, while NACK comes from the caller. If neither
  // differs from the last call, the codec isn't registered again.
  if (rtp_->GenericFECStatus(fec, red_payload_type, fec_payload_type) != 0) return -1;
  if (fec == fec_enabled_ && nack == nack_enabled_) return 0;
  fec_enabled_ = fec;
  nack_enabled_ = nack;

  if (fec && nack) {
    coding_.SetVideoProtection(kProtectionNackFEC, true);
  } else {
    coding_.SetVideoProtection(kProtectionFEC, fec);
    coding_.SetVideoProtection(kProtectionNackSender, nack);
    coding_.SetVideoProtection(kProtectionNackFEC, false);
  }
  if (!fec && !nack) {
    coding_.RegisterProtectionCallback(nullptr);
    return 0;
  }
  trace_(kTraceInfo, "%s: FEC status ", __func__);
  coding_.RegisterProtectionCallback(this);
  if (RegisterSendCodecAgain() == kVcmOk) return 0;
  return trace_.Fail("%s: Failed to update Sendcodec when enabling FEC", __func__);
}

// Protection leaves less room in a packet.
int32_t ViEPacker::RegisterSendCodecAgain() {
  VideoCodec codec;
  // Without a send codec there is nothing to renew, which counts as success.
  if (coding_.SendCodec(&codec) != kVcmOk) return kVcmOk;
  uint32_t bitrate_bps = 0;
  if (coding_.Bitrate(&bitrate_bps) != kVcmOk) {
    trace_(kTraceWarning, "Failed to get the current encoder target bitrate.");
  }
  // Rounded to the nearest kbit/s, so the encoder goes on at its present rate: 499,600 bit/s gives
  // 500.
  codec.start_bitrate = (bitrate_bps + 500) / 1000;
  return coding_.RegisterSendCodec(&codec, cores_, MaxDataPayloadLength());
}

// --- What receivers ask for

bool ViEPacker::SetSsrcs(std::span<const uint32_t> ssrcs) {
  VideoCodec codec;
  if (coding_.SendCodec(&codec) != kVcmOk) return false;
  if (codec.simulcast_stream_count > 0 && codec.simulcast_stream_count != ssrcs.size()) return false;
  std::scoped_lock hold(data_lock_);
  // Starting afresh also forgets when each stream last had an intra request. An SSRC's position
  // becomes its stream index: {11, 22} gives 0 and 1.
  streams_.clear();
  for (int index = 0; const uint32_t ssrc : ssrcs) streams_[ssrc].index = index++;
  return true;
}

void ViEPacker::OnReceivedIntraFrameRequest(uint32_t ssrc) {
  std::unique_lock hold(data_lock_);
  const auto found = streams_.find(ssrc);
  if (found == streams_.end()) {
    VRTC_LOG(kLogWarning) << __func__ << ": ssrc not found: " << ssrc << ", map size " << streams_.size();
    return;
  }
  Stream& stream = found->second;
  const int64_t now_ms = TickTime::Milliseconds();
  // The limit applies to each stream separately, and a refused request doesn't extend the wait.
  // After one accepted at 1000 ms, 1200 is refused and 1310 passes.
  if (now_ms - stream.last_intra_request_ms < kMinIntraRequestIntervalMs) {
    return trace_(kTraceStream, "%s: Not encoding new intra due to timing", __func__);
  }
  stream.last_intra_request_ms = now_ms;
  // Copied while the lock is held, as the entry may be gone after the unlock. The coding module is
  // called without the lock, so its work doesn't block the other users of the map.
  const int index = stream.index;
  hold.unlock();
  coding_.IntraFrameRequest(index);
}

void ViEPacker::OnLocalSsrcChanged(uint32_t old_ssrc, uint32_t new_ssrc) {
  std::scoped_lock hold(data_lock_);
  // The entry moves with its index and last request time, so a new SSRC doesn't get round the
  // interval. An unknown old SSRC changes nothing.
  if (const auto stream = streams_.extract(old_ssrc)) streams_[new_ssrc] = stream.mapped();
}

// --- Rates and pacing

void ViEPacker::OnNetworkChanged(uint32_t bitrate_bps, uint8_t fraction_lost, uint32_t rtt_ms) {
  trace_(kTraceInfo, "%s(bitrate_bps: %u, fraction_lost: %u, rtt_ms: %u", __func__, bitrate_bps,
         fraction_lost, rtt_ms);
  if (g_tv_fec) return;  // the back channel steers the rate

  // Comes before `VideoMuted` is asked, so that the answer can take the new rate into account.
  coding_.SetChannelParameters(bitrate_bps, fraction_lost, rtt_ms);
  const bool is_muted = coding_.VideoMuted();
  VideoCodec codec;
  if (coding_.SendCodec(&codec) != kVcmOk) return;
  const std::vector<uint32_t> stream_bitrates = AllocateStreamBitrates(bitrate_bps, StreamsOf(codec));

  const uint32_t kbps = bitrate_bps / 1000;
  Padding padding = PaddingFor(codec, bitrate_bps, stream_bitrates);
  if (TickTime::Milliseconds() - last_frame_ms_ > kStopPaddingAfterMs) padding.max_kbps = 0;
  // Padding is meant for simulcast or muted video and never exceeds the estimate: 750 stays 750 at
  // 1000 kbit/s but becomes 150 at 150.
  padding.up_to_kbps = codec.simulcast_stream_count > 1 || is_muted ? std::min(padding.up_to_kbps, kbps) : 0;
  pacer_.UpdateBitrate(kbps, padding.max_kbps, padding.up_to_kbps);
  rtp_->SetTargetSendBitrate(stream_bitrates);

  if (video_auto_muted_.exchange(is_muted) != is_muted) {
    trace_(kTraceInfo, "%s: video_auto_muted_ changed to %i", __func__, is_muted);
  }
}

void ViEPacker::SetNetworkTransmissionState(bool is_transmitting) {
  trace_(kTraceInfo, "%s(%s)", __func__, is_transmitting ? "transmitting" : "not transmitting");
  is_transmitting_ = is_transmitting;
  is_transmitting ? pacer_.Resume() : pacer_.Pause();
}

int32_t ViEPacker::EstimatedSendBandwidth(uint32_t* bps) const {
  return bitrate_controller_.AvailableBandwidth(bps) ? 0 : -1;
}

bool ViEPacker::TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number, int64_t capture_time_ms) {
  return rtp_->TimeToSendPacket(ssrc, sequence_number, capture_time_ms);
}

int32_t ViEPacker::TimeToSendPadding(int32_t bytes) {
  // With a single stream nothing is padded, even if `OnNetworkChanged` gave the pacer a padding
  // rate because the video is muted.
  return sends_padding_ ? rtp_->TimeToSendPadding(bytes) : 0;
}

}  // namespace VoctaRTC
