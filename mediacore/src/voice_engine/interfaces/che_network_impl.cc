#include "voice_engine/interfaces/che_network_impl.h"

#include <strings.h>

#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

constexpr int kMinRtpBytes = 12;
constexpr int kMaxRtpBytes = 1292;
constexpr int kMinRtcpBytes = 4;

// How fast the timestamps of what is played run: one for each sample, but in G.722 for every second one.
uint32_t TimestampRate(const AudioCodingModule& coding) {
  CodecInst codec;
  const bool is_g722 = coding.ReceiveCodec(&codec) == 0 && strncasecmp(codec.name, "G722", 4) == 0;
  return is_g722 ? 8000 : static_cast<uint32_t>(coding.PlayoutFrequency());
}

}  // namespace

int ChENetworkImpl::RegisterExternalTransport(Transport& transport) {
  shared_.AddTrace(kTraceApiCall, "SetExternalTransport(transport=0x%zx)",
                   reinterpret_cast<uintptr_t>(&transport));
  if (base_.external_transport().Set(transport)) return 0;
  return shared_.Fail(kInvalidOperation, "RegisterExternalTransport() external transport already enabled");
}

int ChENetworkImpl::DeRegisterExternalTransport() {
  shared_.AddTrace(kTraceApiCall, "DeRegisterExternalTransport()");
  if (!base_.external_transport().Clear()) {
    shared_.Fail(kInvalidOperation, "DeRegisterExternalTransport() external transport already disabled",
                 kTraceWarning);
  }
  return 0;
}

int ChENetworkImpl::RegisterChETransport(ChETransport& transport) {
  if (base_.packet_writer().RegisterTransport(transport)) return 0;
  return shared_.Fail(kInvalidOperation, "RegisterChETransport() external transport already enabled");
}

int ChENetworkImpl::DeRegisterChETransport() {
  if (!base_.packet_writer().DeRegisterTransport()) {
    shared_.Fail(kInvalidOperation, "DeRegisterChETransport() external transport already disabled",
                 kTraceWarning);
  }
  return 0;
}

int ChENetworkImpl::ReceivedRTPPacket(const void* packet, int length) {
  if (!shared_.RequireInit("ReceivedRTPPacket")) return -1;
  if (length < kMinRtpBytes || length > kMaxRtpBytes) {
    shared_.statistics.SetLastError(kInvalidPacket);
    VRTC_LOG(kLogError) << "Invalid packet length: " << length;
    return -1;
  }
  if (packet == nullptr) {
    return shared_.Fail(kInvalidArgument, "ReceivedRTPPacket() invalid data vector");
  }
  return 0;
}

int ChENetworkImpl::ReceivedRTCPPacket(const void* packet, int length) {
  if (!shared_.RequireInit("ReceivedRTCPPacket")) return -1;
  if (length < kMinRtcpBytes) {
    return shared_.Fail(kInvalidPacket, "ReceivedRTCPPacket() invalid packet length");
  }
  if (packet == nullptr) {
    return shared_.Fail(kInvalidArgument, "ReceivedRTCPPacket() invalid data vector");
  }
  UpdatePlayoutPosition();
  return 0;
}

void ChENetworkImpl::UpdatePlayoutPosition() {
  PlayoutPosition position;
  if (shared_.coding->PlayoutTimestamp(&position.timestamp) != 0) {
    shared_.AddTrace(kTraceWarning, "UpdatePlayoutTimestamp() failed to read playout timestamp from the ACM");
    shared_.Fail(kCannotReadTimestamp, "UpdatePlayoutTimestamp() failed to retrieve timestamp");
    return;
  }
  if (shared_.device->PlayoutDelay(&position.delay_ms) != 0) {
    shared_.AddTrace(kTraceWarning, "UpdatePlayoutTimestamp() failed to read playout delay from the ADM");
    shared_.Fail(kCannotReadTimestamp, "UpdatePlayoutTimestamp() failed to retrieve playout delay");
    return;
  }
  position.timestamp -= TimestampRate(*shared_.coding) / 1000 * position.delay_ms;
  playout_position_ = position;
}

int ChENetworkImpl::ReceivedRawPacket(uint32_t uid, const void* packet, uint16_t length, int payload_type,
                                      uint32_t timestamp, uint16_t sequence_number) {
  if (!shared_.RequireInit("ReceivedRawPacket")) return -1;
  if (length < voice_packet::kHeaderBytes) {
    return shared_.Fail(kInvalidPacket, "ReceivedRawPacket() invalid packet length");
  }
  if (packet == nullptr) {
    return shared_.Fail(kInvalidArgument, "ReceivedRawPacket() invalid data vector");
  }
  return base_.packet_reader().Read(uid, {static_cast<const uint8_t*>(packet), length}, payload_type,
                                    timestamp, sequence_number);
}

}  // namespace VoctaRTC
