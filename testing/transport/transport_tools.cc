#include "testing/transport/transport_tools.h"

#include <algorithm>

#include "common_rtp/byte_order.h"
#include "rtcsdk/src/common/formats/test_hex.h"

namespace VoctaRTC::test {

Bytes FromHex(std::string_view text) {
  std::string digits(text);
  std::erase(digits, ' ');
  const std::string bytes = vocta::rtc::fromHex(digits);
  return {bytes.begin(), bytes.end()};
}

std::string Hex(std::span<const uint8_t> bytes) { return vocta::rtc::toHex(bytes); }

Bytes CountingFrame(size_t size) {
  Bytes frame(size);
  for (size_t i = 0; i < size; ++i) frame[i] = i % 251;
  return frame;
}

Packets EvpPackets(std::span<const uint8_t> frame, const EvpFrame& identity, int level) {
  thread_local Bytes buffers(kMaxEvpPackets * FecEncoder::kMaxPacketLength);
  const EvpShape shape = FEC_RTP_encode_a_frame(frame, identity, FecEncoder::kMtu, level, buffers.data());
  Packets packets;
  for (int i = 0; i < shape.packets(); ++i) {
    packets.push_back(Copy({&buffers[i * FecEncoder::kMaxPacketLength], shape.packet_length}));
  }
  return packets;
}

Bytes NetworkDatagram(const NetworkReport& report) {
  Bytes datagram = FromHex("aaaa 84 1200");
  std::ranges::copy(report.Write(), std::back_inserter(datagram));
  return datagram;
}

Bytes JoinSteps(const std::vector<Step>& steps) {
  Bytes input;
  for (const auto& [control, packet] : steps) {
    input.insert(input.end(), {control, 0, 0});
    RtpUtility::AssignUWord16ToBuffer(&input[input.size() - 2], packet.size());
    input.insert(input.end(), packet.begin(), packet.end());
  }
  return input;
}

std::vector<Step> SplitSteps(std::span<const uint8_t> input) {
  std::vector<Step> steps;
  while (input.size() >= 3) {
    const size_t length = std::min<size_t>(RtpUtility::BufferToUWord16(&input[1]) % 2048, input.size() - 3);
    steps.push_back({input[0], Copy(input.subspan(3, length))});
    input = input.subspan(3 + length);
  }
  return steps;
}

std::vector<std::string> DatagramLog::Of(MessageTypes type) {
  std::scoped_lock hold(lock_);
  std::vector<std::string> found;
  for (const Bytes& datagram : datagrams_) {
    if (BackChannelMessage::Of(datagram[2]).kind() == type) found.push_back(Hex(datagram));
  }
  return found;
}

int DatagramLog::Send(uint32_t uid, std::span<const uint8_t> datagram) {
  std::scoped_lock hold(lock_);
  datagrams_.push_back(Copy(datagram));
  return static_cast<int>(datagram.size());
}

int32_t RecordingTransport::SendPacket(int32_t, std::span<const uint8_t> packet, const PacketPlace& place) {
  packets.push_back(Copy(packet));
  places.push_back(place);
  return 0;
}

int32_t RecordingTransport::SendRTCPPacket(int32_t, std::span<const uint8_t> packet) {
  datagrams.push_back(Copy(packet));
  return 1;
}

int32_t RecordingReceiver::OnReceivedPayloadData(std::span<const uint8_t> payload,
                                                 const VrtcRTPHeader& header) {
  payloads.push_back(Copy(payload));
  headers.push_back(header);
  return accepts ? 0 : -1;
}

bool RecordingReceiver::OnRecoveredPacket(std::span<const uint8_t> packet) {
  recovered.push_back(Copy(packet));
  return accepts;
}

}  // namespace VoctaRTC::test
