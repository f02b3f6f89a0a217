#include "modules/rtp_rtcp/rtp_rtcp_impl.h"

#include <algorithm>
#include <cstring>

#include "system_wrappers/clock.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kProcessIntervalMs = 5;
constexpr int64_t kBitrateProcessIntervalMs = 10;

template <class T>
void SetIfWanted(T* output, T value) {
  if (output) *output = value;
}

// A name may fill its array.
template <size_t kSize>
std::string NameIn(const char (&name)[kSize]) {
  return {name, strnlen(name, kSize)};
}

unsigned TraceNumber(const void* module) {
  return static_cast<unsigned>(reinterpret_cast<uintptr_t>(module));
}

}  // namespace

std::unique_ptr<RtpRtcp> RtpRtcp::CreateRtpRtcp(Configuration configuration) {
  if (!configuration.clock) configuration.clock = Clock::GetRealTimeClock();
  return std::make_unique<ModuleRtpRtcpImpl>(std::move(configuration));
}

ModuleRtpRtcpImpl::ModuleRtpRtcpImpl(Configuration configuration)
    : id_(configuration.id),
      clock_(*configuration.clock),
      default_module_(static_cast<ModuleRtpRtcpImpl*>(configuration.default_module)),
      rtp_sender_(id_, configuration.audio, &clock_, configuration.outgoing_transport,
                  configuration.audio_messages, configuration.paced_sender),
      rtcp_sender_(id_, configuration.audio, clock_),
      rtcp_receiver_(id_),
      last_process_ms_(clock_.TimeInMilliseconds()),
      last_bitrate_process_ms_(last_process_ms_) {
  if (default_module_) default_module_->RegisterChildModule(this);
  rtcp_receiver_.RegisterRtcpObservers(configuration.intra_frame_callback,
                                       std::move(configuration.bandwidth_callback),
                                       configuration.rtcp_feedback);
  rtcp_sender_.RegisterSendTransport(configuration.outgoing_transport);
  AnnounceSsrc(rtp_sender_.SSRC());
  Trace::Add(kTraceMemory, kTraceRtpRtcp, id_, "%s created", __func__);
}

ModuleRtpRtcpImpl::~ModuleRtpRtcpImpl() {
  Trace::Add(kTraceMemory, kTraceRtpRtcp, id_, "%s deleted", __func__);
  if (default_module_) default_module_->DeRegisterChildModule(this);
}

void ModuleRtpRtcpImpl::RegisterChildModule(ModuleRtpRtcpImpl* child) {
  VRTC_MODULE_CALL("RegisterChildModule(module:0x%x)", TraceNumber(child));
  std::scoped_lock hold(children_lock_);
  children_.push_back(child);
}

void ModuleRtpRtcpImpl::DeRegisterChildModule(ModuleRtpRtcpImpl* child) {
  VRTC_MODULE_CALL("DeRegisterChildModule(module:0x%x)", TraceNumber(child));
  std::scoped_lock hold(children_lock_);
  std::erase(children_, child);
}

int32_t ModuleRtpRtcpImpl::TimeUntilNextProcess() {
  return static_cast<int32_t>(last_process_ms_ + kProcessIntervalMs - clock_.TimeInMilliseconds());
}

int32_t ModuleRtpRtcpImpl::Process() {
  const int64_t now = clock_.TimeInMilliseconds();
  last_process_ms_ = now;
  if (now - last_bitrate_process_ms_ < kBitrateProcessIntervalMs) return 0;
  last_bitrate_process_ms_ = now;
  rtp_sender_.ProcessBitrate();
  return 0;
}

// Frames.

int32_t ModuleRtpRtcpImpl::SendOutgoingData(FrameType frame_type, int8_t payload_type, uint32_t timestamp,
                                            int64_t capture_time_ms, std::span<const uint8_t> payload,
                                            const RTPFragmentationHeader* fragmentation,
                                            const RTPVideoHeader* video_header, uint32_t frame_number,
                                            int32_t stream_index) {
  const OutgoingFrame frame{.type = frame_type,
                            .payload_type = payload_type,
                            .timestamp = timestamp,
                            .capture_time_ms = capture_time_ms,
                            .payload = payload,
                            .fragmentation = fragmentation,
                            .type_header = video_header ? &video_header->codec_header : nullptr,
                            .frame_number = frame_number,
                            .stream_index = stream_index};
  rtcp_sender_.SetLastRtpTime(timestamp, capture_time_ms);
  if (std::scoped_lock hold(children_lock_); !children_.empty()) {
    return SendThroughChildren(frame, video_header);
  }
  if (rtcp_sender_.TimeToSendRTCPReport(frame_type == kVideoFrameKey)) {
    rtcp_sender_.SendRTCP(GetFeedbackState(), kRtcpReport);
  }
  return rtp_sender_.SendOutgoingData(frame);
}

// With simulcast, each child that sends media has a stream of its own; otherwise all send the same.
int32_t ModuleRtpRtcpImpl::SendThroughChildren(const OutgoingFrame& frame,
                                               const RTPVideoHeader* video_header) {
  const bool simulcast = simulcast_;
  if (simulcast && !video_header) return -1;
  int32_t result = -1;
  int stream = 0;
  ForEachChild([&](RtpRtcp& child) {
    if (!child.SendingMedia() || (simulcast && stream++ != video_header->simulcast_idx)) return;
    if (simulcast) {
      VRTC_MODULE_CALL("SendOutgoingData(SimulcastIdx:%u size:%u, ssrc:0x%x)", video_header->simulcast_idx,
                       static_cast<unsigned>(frame.payload.size()), child.SSRC());
    }
    result = child.SendOutgoingData(frame.type, frame.payload_type, frame.timestamp, frame.capture_time_ms,
                                    frame.payload, frame.fragmentation, video_header);
  });
  return result;
}

int32_t ModuleRtpRtcpImpl::SetSendingStatus(bool sending) {
  VRTC_MODULE_CALL(sending ? "SetSendingStatus(sending)" : "SetSendingStatus(stopped)");
  if (rtcp_sender_.Sending() == sending) return 0;
  if (rtcp_sender_.SetSendingStatus(GetFeedbackState(), sending) != 0) {
    Trace::Add(kTraceWarning, kTraceRtpRtcp, id_, "Failed to send RTCP BYE");
  }
  collision_detected_ = false;
  rtp_sender_.SetSendingStatus(sending);
  if (sending) rtcp_sender_.SetStartTimestamp(rtp_sender_.StartTimestamp());
  AnnounceSsrc(rtp_sender_.SSRC());
  return 0;
}

bool ModuleRtpRtcpImpl::Sending() const {
  VRTC_MODULE_CALL("Sending()");
  return rtcp_sender_.Sending();
}

int32_t ModuleRtpRtcpImpl::SetSendingMediaStatus(bool sending) {
  VRTC_MODULE_CALL(sending ? "SetSendingMediaStatus(sending)" : "SetSendingMediaStatus(stopped)");
  rtp_sender_.SetSendingMediaStatus(sending);
  return 0;
}

bool ModuleRtpRtcpImpl::SendingMedia() const {
  VRTC_MODULE_CALL("Sending()");
  bool any = false;
  const bool has_children = ForEachChild([&](auto& child) { any |= child.rtp_sender_.SendingMedia(); });
  return has_children ? any : rtp_sender_.SendingMedia();
}

int32_t ModuleRtpRtcpImpl::RegisterSendPayload(const CodecInst& codec) {
  const std::string name = NameIn(codec.name);
  VRTC_MODULE_CALL("RegisterSendPayload(pl_name:%s pl_type:%d frequency:%u)", name.c_str(),
                   codec.payload_type, codec.frequency);
  return rtp_sender_.RegisterPayload(name, static_cast<int8_t>(codec.payload_type), codec.frequency,
                                     static_cast<uint8_t>(codec.channels), std::max(codec.rate, 0));
}

int32_t ModuleRtpRtcpImpl::RegisterSendPayload(const VideoCodec& codec) {
  const std::string name = NameIn(codec.name);
  VRTC_MODULE_CALL("RegisterSendPayload(pl_name:%s pl_type:%d)", name.c_str(), codec.payload_type);
  simulcast_ = codec.simulcast_stream_count > 1;
  return rtp_sender_.RegisterPayload(name, static_cast<int8_t>(codec.payload_type),
                                     kVideoPayloadTypeFrequency, 0, codec.max_bitrate);
}

int32_t ModuleRtpRtcpImpl::DeRegisterSendPayload(int8_t payload_type) {
  VRTC_MODULE_CALL("DeRegisterSendPayload(%d)", payload_type);
  return rtp_sender_.DeRegisterSendPayload(payload_type);
}

// Sizes.

int32_t ModuleRtpRtcpImpl::SetMaxTransferUnit(uint16_t mtu) {
  VRTC_MODULE_CALL("SetMaxTransferUnit(%u)", mtu);
  if (mtu > kIpPacketSize) {
    Trace::Add(kTraceWarning, kTraceRtpRtcp, id_, "Invalid in argument to SetMaxTransferUnit(%u)", mtu);
    return -1;
  }
  const uint16_t overhead = packet_overhead_;
  return rtp_sender_.SetMaxPayloadLength(mtu - overhead, overhead);
}

int32_t ModuleRtpRtcpImpl::SetTransportOverhead(bool tcp, bool ipv6, uint8_t authentication_overhead) {
  VRTC_MODULE_CALL("SetTransportOverhead(TCP:%d, IPV6:%d authentication_overhead:%u)", tcp, ipv6,
                   authentication_overhead);
  const uint16_t overhead = (tcp ? 20 : 8) + (ipv6 ? 40 : 20) + authentication_overhead;
  const uint16_t previous = packet_overhead_.exchange(overhead);
  if (previous == overhead) return 0;
  return rtp_sender_.SetMaxPayloadLength(previous + rtp_sender_.MaxPayloadLength() - overhead, overhead);
}

uint16_t ModuleRtpRtcpImpl::MaxPayloadLength() const {
  VRTC_MODULE_CALL("MaxPayloadLength()");
  return rtp_sender_.MaxPayloadLength();
}

uint16_t ModuleRtpRtcpImpl::MaxDataPayloadLength() const {
  VRTC_MODULE_CALL("MaxDataPayloadLength()");
  uint16_t length = std::min(kMaxRtpPacketSize, rtp_sender_.MaxDataPayloadLength());
  ForEachChild([&](RtpRtcp& child) { length = std::min(length, child.MaxDataPayloadLength()); });
  return length;
}

// The RTP header.

int32_t ModuleRtpRtcpImpl::RegisterSendRtpHeaderExtension(RTPExtensionType type, uint8_t id) {
  return rtp_sender_.RegisterRtpHeaderExtension(type, id);
}

int32_t ModuleRtpRtcpImpl::DeregisterSendRtpHeaderExtension(RTPExtensionType type) {
  return rtp_sender_.DeregisterRtpHeaderExtension(type);
}

int32_t ModuleRtpRtcpImpl::SetCVO(int32_t rotation) { return rtp_sender_.SetCVO(rotation); }

uint32_t ModuleRtpRtcpImpl::StartTimestamp() const {
  VRTC_MODULE_CALL("StartTimestamp()");
  return rtp_sender_.StartTimestamp();
}

int32_t ModuleRtpRtcpImpl::SetStartTimestamp(uint32_t timestamp) {
  VRTC_MODULE_CALL("SetStartTimestamp(%d)", timestamp);
  rtcp_sender_.SetStartTimestamp(timestamp);
  rtp_sender_.SetStartTimestamp(timestamp, true);
  return 0;
}

uint16_t ModuleRtpRtcpImpl::SequenceNumber() const {
  VRTC_MODULE_CALL("SequenceNumber()");
  return rtp_sender_.SequenceNumber();
}

int32_t ModuleRtpRtcpImpl::SetSequenceNumber(uint16_t sequence_number) {
  VRTC_MODULE_CALL("SetSequenceNumber(%d)", sequence_number);
  rtp_sender_.SetSequenceNumber(sequence_number);
  return 0;
}

uint32_t ModuleRtpRtcpImpl::SSRC() const {
  VRTC_MODULE_CALL("SSRC()");
  return rtp_sender_.SSRC();
}

int32_t ModuleRtpRtcpImpl::SetSSRC(uint32_t ssrc) {
  VRTC_MODULE_CALL("SetSSRC(%d)", ssrc);
  rtp_sender_.SetSSRC(ssrc);
  AnnounceSsrc(ssrc);
  return 0;
}

void ModuleRtpRtcpImpl::SetRemoteSSRC(uint32_t ssrc) {
  rtcp_sender_.SetRemoteSSRC(ssrc);
  rtcp_receiver_.SetRemoteSSRC(ssrc);
  if (ssrc != rtp_sender_.SSRC() || collision_detected_.exchange(true)) return;
  const uint32_t new_ssrc = rtp_sender_.GenerateNewSSRC();
  if (new_ssrc == 0) return;
  if (rtcp_sender_.Status() != kRtcpOff) SendRTCP(kRtcpBye);
  AnnounceSsrc(new_ssrc);
}

std::vector<uint32_t> ModuleRtpRtcpImpl::CSRCs() const {
  VRTC_MODULE_CALL("CSRCs()");
  return rtp_sender_.CSRCs();
}

int32_t ModuleRtpRtcpImpl::SetCSRCs(std::span<const uint32_t> csrcs) {
  VRTC_MODULE_CALL("SetCSRCs(arr_length:%d)", static_cast<int>(csrcs.size()));
  int32_t result = 0;
  if (ForEachChild([&](RtpRtcp& child) { result |= child.SetCSRCs(csrcs); })) return result;
  for (int i = 0; i < std::ssize(csrcs); ++i) VRTC_MODULE_CALL("\tidx:%d CSRC:%u", i, csrcs[i]);
  return rtcp_sender_.SetCSRCs(csrcs) == 0 ? rtp_sender_.SetCSRCs(csrcs) : -1;
}

int32_t ModuleRtpRtcpImpl::SetCSRCStatus(bool include) {
  rtp_sender_.SetCSRCStatus(include);
  return rtcp_sender_.SetCSRCStatus(include);
}

// Rates and counters.

void ModuleRtpRtcpImpl::SetTargetSendBitrate(std::span<const uint32_t> stream_bitrates_bps) {
  VRTC_MODULE_CALL("SetTargetSendBitrate: %ld streams", static_cast<long>(stream_bitrates_bps.size()));
  if (stream_bitrates_bps.empty()) return;
  size_t stream = 0;
  const bool has_children = ForEachChild([&](auto& child) {
    if (!simulcast_) {
      child.rtp_sender_.SetTargetSendBitrate(stream_bitrates_bps.front());
    } else if (child.SendingMedia() && stream < stream_bitrates_bps.size()) {
      child.rtp_sender_.SetTargetSendBitrate(stream_bitrates_bps[stream++]);
    }
  });
  if (!has_children) rtp_sender_.SetTargetSendBitrate(stream_bitrates_bps.front());
}

void ModuleRtpRtcpImpl::BitrateSent(uint32_t* total_bps, uint32_t* video_bps, uint32_t* fec_bps,
                                    uint32_t* nack_bps) const {
  const auto highest = [this](uint32_t (RTPSender::*rate)() const) {
    uint32_t bps = 0;
    const bool has_children =
        ForEachChild([&](auto& child) { bps = std::max(bps, (child.rtp_sender_.*rate)()); });
    return has_children ? bps : (rtp_sender_.*rate)();
  };
  if (total_bps) *total_bps = highest(&RTPSender::BitrateSent);
  if (video_bps) *video_bps = highest(&RTPSender::VideoBitrateSent);
  if (fec_bps) *fec_bps = highest(&RTPSender::FecOverheadRate);
  if (nack_bps) *nack_bps = highest(&RTPSender::NackOverheadRate);
}

int32_t ModuleRtpRtcpImpl::DataCountersRTP(uint32_t* payload_bytes, uint32_t* packets) const {
  SetIfWanted(payload_bytes, rtp_sender_.Bytes());
  SetIfWanted(packets, rtp_sender_.Packets());
  return 0;
}

int32_t ModuleRtpRtcpImpl::ResetSendDataCountersRTP() {
  VRTC_MODULE_CALL("ResetSendDataCountersRTP()");
  rtp_sender_.ResetDataCounters();
  return 0;
}

// Pacing.

int32_t ModuleRtpRtcpImpl::SetPacedSenderStatus(bool enable) {
  return rtp_sender_.SetPacedSenderStatus(enable);
}

bool ModuleRtpRtcpImpl::TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number, int64_t capture_time_ms) {
  std::optional<bool> sent;
  const auto offer = [&](ModuleRtpRtcpImpl& module) {
    RTPSender& sender = module.rtp_sender_;
    if (sent || !sender.SendingMedia() || sender.SSRC() != ssrc) return;
    sent = sender.TimeToSendPacket(sequence_number, capture_time_ms);
  };
  if (!ForEachChild(offer)) offer(*this);
  return sent.value_or(true);
}

int32_t ModuleRtpRtcpImpl::TimeToSendPadding(int32_t bytes) {
  std::optional<int32_t> sent;
  const auto offer = [&](ModuleRtpRtcpImpl& module) {
    if (!sent && module.rtp_sender_.SendingMedia()) sent = module.rtp_sender_.TimeToSendPadding(bytes);
  };
  if (!ForEachChild(offer)) offer(*this);
  return sent.value_or(0);
}

// Retransmission.

int32_t ModuleRtpRtcpImpl::SetStorePacketsStatus(bool enable, uint16_t number_to_store) {
  if (enable) {
    VRTC_MODULE_CALL("SetStorePacketsStatus(enable, number_to_store:%d)", number_to_store);
  } else {
    VRTC_MODULE_CALL("SetStorePacketsStatus(disable)");
  }
  rtp_sender_.SetStorePacketsStatus(enable, number_to_store);
  return 0;
}

bool ModuleRtpRtcpImpl::StorePackets() const { return rtp_sender_.StorePackets(); }

int32_t ModuleRtpRtcpImpl::SetRTXSendStatus(RtxMode mode, bool set_ssrc, uint32_t ssrc) {
  rtp_sender_.SetRTXStatus(mode, set_ssrc, ssrc);
  return 0;
}

void ModuleRtpRtcpImpl::SetRtxSendPayloadType(int32_t payload_type) {
  rtp_sender_.SetRtxPayloadType(payload_type);
}

int32_t ModuleRtpRtcpImpl::RTXSendStatus(RtxMode* mode, uint32_t* ssrc, int32_t* payload_type) const {
  const RTPSender::RtxStatus rtx = rtp_sender_.RTXStatus();
  SetIfWanted(mode, rtx.mode);
  SetIfWanted(ssrc, rtx.ssrc);
  SetIfWanted(payload_type, rtx.payload_type);
  return 0;
}

// Video only.

int32_t ModuleRtpRtcpImpl::SelectiveRetransmissions() const {
  VRTC_MODULE_CALL("SelectiveRetransmissions()");
  return rtp_sender_.SelectiveRetransmissions();
}

int32_t ModuleRtpRtcpImpl::SetSelectiveRetransmissions(uint8_t settings) {
  VRTC_MODULE_CALL("SetSelectiveRetransmissions(%u)", settings);
  return rtp_sender_.SetSelectiveRetransmissions(settings);
}

int32_t ModuleRtpRtcpImpl::SetGenericFECStatus(bool enable, uint8_t red_payload_type,
                                               uint8_t fec_payload_type) {
  if (enable) {
    VRTC_MODULE_CALL("SetGenericFECStatus(enable, %u)", red_payload_type);
  } else {
    VRTC_MODULE_CALL("SetGenericFECStatus(disable)");
  }
  return rtp_sender_.SetGenericFECStatus(enable, red_payload_type, fec_payload_type);
}

int32_t ModuleRtpRtcpImpl::GenericFECStatus(bool& enabled, uint8_t& red_payload_type,
                                            uint8_t& fec_payload_type) {
  VRTC_MODULE_CALL("GenericFECStatus()");
  if (rtp_sender_.GenericFECStatus(enabled, red_payload_type, fec_payload_type) != 0) return -1;
  ForEachChild([&](RtpRtcp& child) {
    bool child_enabled = false;
    uint8_t ignored_type;
    child.GenericFECStatus(child_enabled, ignored_type, ignored_type);
    enabled |= child_enabled;
  });
  return 0;
}

int32_t ModuleRtpRtcpImpl::SetFecParameters(const FecProtectionParams& delta,
                                            const FecProtectionParams& key) {
  if (ForEachChild([&](RtpRtcp& child) { child.SetFecParameters(delta, key); })) return 0;
  return rtp_sender_.SetFecParameters(delta, key);
}

int32_t ModuleRtpRtcpImpl::SetKeyFrameRequestMethod(KeyFrameRequestMethod method) {
  VRTC_MODULE_CALL("SetKeyFrameRequestMethod(method:%u)", method);
  key_frame_request_method_ = method;
  return 0;
}

int32_t ModuleRtpRtcpImpl::RequestKeyFrame() {
  VRTC_MODULE_CALL("RequestKeyFrame");
  switch (key_frame_request_method_) {
    case kKeyFrameReqFirRtp:
      return rtp_sender_.SendRTPIntraRequest();
    case kKeyFrameReqPliRtcp:
      return SendRTCP(kRtcpPli);
    case kKeyFrameReqFirRtcp:
      return SendRTCP(kRtcpFir);
    default:
      return -1;
  }
}

// Audio only.

int32_t ModuleRtpRtcpImpl::SetAudioPacketSize(uint16_t samples) {
  VRTC_MODULE_CALL("SetAudioPacketSize(%u)", samples);
  return rtp_sender_.SetAudioPacketSize(samples);
}

int32_t ModuleRtpRtcpImpl::SendTelephoneEventOutband(uint8_t key, uint16_t time_ms, uint8_t level) {
  VRTC_MODULE_CALL("SendTelephoneEventOutband(key:%u, time_ms:%u, level:%u)", key, time_ms, level);
  return rtp_sender_.SendTelephoneEvent(key, time_ms, level);
}

bool ModuleRtpRtcpImpl::SendTelephoneEventActive(int8_t& key) const {
  VRTC_MODULE_CALL("SendTelephoneEventActive()");
  return rtp_sender_.SendTelephoneEventActive(key);
}

int32_t ModuleRtpRtcpImpl::SetSendREDPayloadType(int8_t payload_type) {
  VRTC_MODULE_CALL("SetSendREDPayloadType(%d)", payload_type);
  return rtp_sender_.SetRED(payload_type);
}

int32_t ModuleRtpRtcpImpl::SendREDPayloadType(int8_t& payload_type) const {
  VRTC_MODULE_CALL("SendREDPayloadType()");
  return rtp_sender_.RED(payload_type);
}

int32_t ModuleRtpRtcpImpl::SetRTPAudioLevelIndicationStatus(bool enable, uint8_t id) {
  VRTC_MODULE_CALL("SetRTPAudioLevelIndicationStatus(enable=%d, ID=%u)", enable, id);
  return rtp_sender_.SetAudioLevelIndicationStatus(enable, id);
}

int32_t ModuleRtpRtcpImpl::GetRTPAudioLevelIndicationStatus(bool& enabled, uint8_t& id) const {
  VRTC_MODULE_CALL("GetRTPAudioLevelIndicationStatus()");
  return rtp_sender_.AudioLevelIndicationStatus(enabled, id);
}

int32_t ModuleRtpRtcpImpl::SetAudioLevel(uint8_t level_dbov) {
  VRTC_MODULE_CALL("SetAudioLevel(level_d_bov:%u)", level_dbov);
  return rtp_sender_.SetAudioLevel(level_dbov);
}

}  // namespace VoctaRTC
