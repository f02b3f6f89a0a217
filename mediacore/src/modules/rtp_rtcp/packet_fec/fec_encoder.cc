#include "modules/rtp_rtcp/packet_fec/fec_encoder.h"

#include <algorithm>

#include "common_rtp/random.h"
#include "modules/rtp_rtcp/packet_fec/packet_code.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// Data packets for each parity packet, by level.
constexpr int Data_number[] = {0, 1, 2, 3, 4, 5, 6, 8, 10, 20};

// Receivers refuse packets of less than 24 bytes.
constexpr size_t kMinPieceLength = 4;

EvpShape ShapeFor(int pieces, int level) {
  for (; level > 0 && level < std::ssize(Data_number); ++level) {
    const int groups = (pieces + Data_number[level] - 1) / Data_number[level];
    const EvpShape shape{.k = groups * Data_number[level], .m = groups};
    if (shape.packets() <= kMaxEvpPackets) return shape;
  }
  return {.k = pieces};
}

void FEC_get_data_packets(std::span<const uint8_t> frame, const PacketBlock& block) {
  for (int index = 0; index < block.k; ++index) {
    const size_t length = std::min(frame.size(), block.body_size);
    uint8_t* const padding = std::copy_n(frame.data(), length, block.body(index));
    std::fill_n(padding, block.body_size - length, 0);
    frame = frame.subspan(length);
  }
}

}  // namespace

EvpShape FEC_RTP_encode_a_frame(std::span<const uint8_t> frame, const EvpFrame& identity, size_t mtu,
                                int level, uint8_t* buffers) {
  const size_t capacity = mtu - kEvpHeaderSize;
  const size_t pieces = (frame.size() + capacity - 1) / capacity;
  if (pieces == 0) return {};
  if (pieces > kMaxEvpPackets) {
    Trace::Add(kTraceError, kTraceRtpRtcp, -1, "Could not send out video frame whose packet num is > 255");
    return {};
  }
  EvpShape shape = ShapeFor(static_cast<int>(pieces), level);
  const PacketBlock block{.first_body = buffers + kEvpHeaderSize,
                          .stride = mtu + 1,
                          .body_size = std::max(frame.size() / shape.k + 1, kMinPieceLength),
                          .k = shape.k,
                          .m = shape.m};
  shape.packet_length = kEvpHeaderSize + block.body_size;
  FEC_get_data_packets(frame, block);
  if (shape.m > 0) FEC_encode(block);
  for (int index = 0; index < shape.packets(); ++index) {
    WriteEvpHeader({.ssrc = identity.ssrc,
                    .frame_number = identity.frame_number,
                    .k = shape.k,
                    .m = shape.m,
                    .index = index,
                    .seq = static_cast<uint16_t>(identity.first_sequence_number + index),
                    .timestamp = identity.timestamp,
                    .payload_type = kEvpVp8PayloadType,
                    .marker_bit = index == 0},
                   buffers + index * block.stride);
  }
  return shape;
}

FecEncoder::FecEncoder()
    : buffers_(kMaxEvpPackets * kMaxPacketLength),
      ssrc_(std::min(random_32(), 0xFFFFFFFE)),
      next_seq_(static_cast<uint16_t>(random_32())) {}

int FecEncoder::Encode(std::span<const uint8_t> frame, uint32_t timestamp, uint32_t frame_number, int level) {
  const EvpFrame identity{.frame_number = frame_number,
                          .timestamp = timestamp,
                          .ssrc = ssrc_,
                          .first_sequence_number = next_seq_};
  shape_ = FEC_RTP_encode_a_frame(frame, identity, kMtu, level, buffers_.data());
  next_seq_ += shape_.packets();
  return shape_.packets();
}

}  // namespace VoctaRTC
