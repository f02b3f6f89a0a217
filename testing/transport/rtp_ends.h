// The two ends of an RTP stream, put together as the video engine does it.
#pragma once

#include "common_video/video_mode.h"
#include "modules/rtp_rtcp/formats/rtp_header_parser.h"
#include "modules/rtp_rtcp/receiver/rtp_receiver.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "testing/transport/transport_tools.h"

namespace VoctaRTC::test {

inline constexpr int8_t kGeneric = 96;
inline constexpr int8_t kVp8 = 100;
inline constexpr int8_t kH264 = 107;
inline constexpr uint32_t kSsrc = 0x11223344;
inline constexpr std::pair<const char*, int8_t> kVideoPayloads[] = {
    {"I420", kGeneric}, {"VP8", kVp8}, {"H264", kH264}};

// While it lives, frames travel as standard RTP.
struct StandardMode {
  StandardMode() { g_tv_fec = false; }
  ~StandardMode() { g_tv_fec = true; }
};

// Makes a module with the payload types above, kSsrc, and sequence numbers from 256.
inline std::unique_ptr<RtpRtcp> MakeVideoModule(RtpRtcp::Configuration configuration) {
  std::unique_ptr<RtpRtcp> module = RtpRtcp::CreateRtpRtcp(std::move(configuration));
  for (const auto& [name, type] : kVideoPayloads) {
    VideoCodec codec;
    codec.set_name(name);
    codec.payload_type = type;
    module->RegisterSendPayload(codec);
  }
  module->SetSSRC(kSsrc);
  module->SetSequenceNumber(256);
  module->SetStartTimestamp(0);
  module->SetSendingStatus(true);
  return module;
}

struct ReceivingEnd {
  explicit ReceivingEnd(RtpFeedback* feedback = nullptr)
      : receiver(
            RtpReceiver::CreateVideoReceiver(0, Clock::GetRealTimeClock(), &output, feedback, &registry)) {
    for (const auto& [name, type] : kVideoPayloads) receiver->RegisterReceivePayload(name, type, 90000, 0, 0);
  }

  bool Receive(std::span<const uint8_t> packet, uint8_t source_version = 10) {
    RTPHeader header;
    if (RtpHeaderParser::IsRtcp(packet) || !parser->Parse(packet, &header)) return false;
    header.payload_type_frequency = kVideoPayloadTypeFrequency;
    PayloadUnion specifics;
    registry.GetPayloadSpecifics(header.payload_type, &specifics);
    return receiver->IncomingRtpPacket(header, packet.subspan(header.header_length), specifics, true, 0,
                                       source_version);
  }

  RecordingReceiver output;
  const std::unique_ptr<RtpHeaderParser> parser = RtpHeaderParser::Create();
  RTPPayloadRegistry registry{0, RTPPayloadStrategy::CreateStrategy(false)};
  const std::unique_ptr<RtpReceiver> receiver;
};

inline RTPHeader HeaderOf(std::span<const uint8_t> packet) {
  RTPHeader header;
  RtpHeaderParser::Create()->Parse(packet, &header);
  return header;
}

}  // namespace VoctaRTC::test
