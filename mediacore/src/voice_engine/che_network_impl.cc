#include "voice_engine/che_network_impl.h"

#include "system_wrappers/log_message.h"

namespace VoctaRTC {
namespace {

constexpr int kMinRtpBytes = 12;
constexpr int kMaxRtpBytes = 1292;
constexpr int kMinRtcpBytes = 4;

}  // namespace

int ChENetworkImpl::RegisterExternalTransport(Transport& transport) {
  shared_.AddTrace(kTraceApiCall, "SetExternalTransport(transport=0x%p)", static_cast<void*>(&transport));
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
  return 0;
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
