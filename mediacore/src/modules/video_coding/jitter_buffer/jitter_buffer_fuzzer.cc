// One byte of settings, then packets: six bytes of header, each followed by its payload.

#include <algorithm>

#include "modules/video_coding/jitter_buffer/jitter_buffer.h"
#include "testing/fuzzing/fuzzer.h"

using namespace VoctaRTC;

namespace {

// All six fields are one byte wide, so there is no padding and the struct can be read at any
// offset of the input. The steps are signed: a negative one makes a late packet and 0 repeats the
// number before it.
struct Header {
  uint8_t flags;
  uint8_t actions;
  int8_t sequence_step;
  int8_t timestamp_step;
  uint8_t layer;
  uint8_t length;
};
enum Flags {
  kFirst = 1,
  kLast = 2,
  kKey = 4,
  kEmpty = 8,
  kH264 = 16,
  kStapA = 32,
  kOldSender = 64,
  kFar = 128
};
enum Actions { kDecode = 1, kNack = 2, kCopy = 4 };

// The same rtp is carried from packet to packet, so the steps add up, while the flags are set anew
// from this header.
void Advance(const Header& header, VrtcRTPHeader& rtp) {
  const auto has = [&](Flags flag) { return (header.flags & flag) != 0; };
  rtp.header.sequence_number += header.sequence_step * (has(kFar) ? 16 : 1);
  // A negative step wraps as unsigned: -1 times 3000u takes 3000 off the timestamp modulo 2^32.
  // With kFar, -128 moves it by exactly half the range.
  rtp.header.timestamp += header.timestamp_step * (has(kFar) ? 1u << 24 : 3000u);
  rtp.header.marker_bit = has(kLast);
  rtp.frame_type = has(kEmpty) ? kFrameEmpty : has(kKey) ? kVideoFrameKey : kVideoFrameDelta;
  rtp.source_version = has(kOldSender) ? 0 : 10;
  rtp.video = {.is_first_packet = has(kFirst), .codec = has(kH264) ? kRtpVideoH264 : kRtpVideoVp8};
  rtp.video.codec_header.h264.packetization_type = has(kStapA) ? kH264StapA : kH264SingleNalu;
  // The three numbers share the bits of one byte: a layer of 23 gives tl0_pic_idx 5, temporal_idx
  // 3 and partition_id 1.
  rtp.video.codec_header.vp8 = {.tl0_pic_idx = static_cast<int16_t>(header.layer >> 2),
                                .temporal_idx = static_cast<uint8_t>(header.layer & 3),
                                .partition_id = header.layer >> 4,
                                .beginning_of_partition = has(kFirst)};
}

// A wait of 0 keeps the fuzzer from blocking, and an incomplete frame is taken if no complete one
// is ready.
void Decode(VCMJitterBuffer& buffer) {
  std::optional<uint32_t> timestamp = buffer.NextCompleteTimestamp(0);
  if (!timestamp) timestamp = buffer.NextMaybeIncompleteTimestamp();
  if (!timestamp) return;
  FrameSlot frame = buffer.ExtractAndSetDecode(*timestamp);
  RTPFragmentationHeader partitions;
  // The partitions are cut from the frame's own bytes, so their sum can't exceed its length.
  if (frame->session().BuildVP8FragmentationHeader(&partitions) > frame->Length()) __builtin_trap();
  if (frame->Length() > frame->Image().size) __builtin_trap();
  buffer.ReleaseFrame(std::move(frame));
  buffer.EstimatedJitterMs();
}

}  // namespace

std::vector<FuzzInput> RealInputs() {
  std::vector<FuzzInput> inputs;
  // The six settings pair each of the three error modes with both codecs, and all leave NACK on,
  // being below 128.
  for (uint8_t settings = 0; settings < 6; ++settings) {
    FuzzInput& input = inputs.emplace_back(1, settings);
    for (uint8_t frame = 0; frame < 12; ++frame) {
      const uint8_t first = kFirst | (frame % 6 == 0 ? kKey : 0) | (settings % 2 ? kH264 | kStapA : 0);
      const uint8_t last = kLast | (settings % 2 ? kH264 : 0);
      // One frame is 17 bytes: a header with four bytes of payload, then a header with one.
      input.insert(input.end(),
                   {first, kNack, 1, 1, frame, 4, 24, 0, 1, 7, last, kDecode, 1, 0, frame, 1, 9});
    }
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  EventFactoryImpl events;
  VCMJitterBuffer buffer(*Clock::GetRealTimeClock(), events, 0, true);
  VCMJitterBuffer copy(*Clock::GetRealTimeClock(), events, 1, false);
  buffer.Start();
  buffer.SetDecodeErrorMode(static_cast<VCMDecodeErrorMode>(data[0] % 3));
  buffer.SetNackMode({.enabled = data[0] < 128});
  buffer.SetNackSettings({.max_list_size = 20, .max_packet_age = 40, .max_incomplete_time_ms = 200});

  // Both counters start just below their wrap: six single steps take the sequence number to 0, and
  // three of 3000 carry the timestamp past 2^32.
  VrtcRTPHeader rtp = {.header = {.sequence_number = 65530, .timestamp = 0xFFFFE000}};
  for (std::span rest(data + 1, size - 1); rest.size() >= sizeof(Header);) {
    const Header header = *reinterpret_cast<const Header*>(rest.data());
    rest = rest.subspan(sizeof(Header));
    // A length beyond the end of the input is cut to what is left.
    const FuzzInput payload(rest.begin(), rest.begin() + std::min<size_t>(header.length, rest.size()));
    rest = rest.subspan(payload.size());

    Advance(header, rtp);
    bool flag = false;
    buffer.InsertPacket(VCMPacket(payload, rtp), &flag);
    if (header.actions & kNack) buffer.GetNackList(&flag);
    if (header.actions & kDecode) Decode(buffer);
    if (header.actions & kCopy) {
      copy.CopyFrom(buffer);
      Decode(copy);
    }
  }
  return 0;
}
