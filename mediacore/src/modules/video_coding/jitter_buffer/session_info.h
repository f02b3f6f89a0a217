#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "modules/video_coding/jitter_buffer/packet.h"
#include "modules/video_coding/shared/video_coding_defines.h"

namespace VoctaRTC {

// What decides whether a frame with missing packets is worth decoding.
struct DecodePolicy {
  VCMDecodeErrorMode error_mode = kNoErrors;
  uint32_t rtt_ms = 0;
  float average_packets_per_frame = 0;
};

// The packets of one frame, in order. Their payloads lie without gaps at the start of the frame's buffer.
class VCMSessionInfo {
 public:
  static constexpr size_t kMaxPackets = 800;
  enum Refusal : int32_t { kBadSize = -1, kDuplicate = -2, kOutsideFrame = -3 };

  // Keeps its memory.
  void Reset();

  // Returns the bytes added, or a Refusal. `buffer` has room for the packet's UnpackedSize.
  int32_t InsertPacket(const VCMPacket& packet, uint8_t* buffer, const DecodePolicy& policy);
  // Takes a packet of padding, which only uses up a sequence number.
  void InformOfEmptyPacket(uint16_t sequence_number);

  // Cuts out what follows a gap within a NAL unit; returns the bytes removed.
  uint32_t MakeDecodable(uint8_t* buffer);
  // Finds what there is of each partition, from its beginning to the first gap; returns the bytes covered.
  uint32_t BuildVP8FragmentationHeader(RTPFragmentationHeader* fragmentation) const;

  bool complete() const { return facts_.complete; }
  bool decodable() const { return facts_.decodable; }
  FrameType frame_type() const { return facts_.frame_type; }
  bool HaveFirstPacket() const { return facts_.first.has_value(); }
  bool HaveLastPacket() const { return facts_.last.has_value(); }
  uint16_t LowSequenceNumber() const;
  uint16_t HighSequenceNumber() const;
  size_t NumPackets() const { return packets_.size(); }
  uint32_t SessionLength() const { return facts_.length; }

  // These come from the VP8 header of the first packet, and are -1 or false without one.
  int32_t PictureId() const { return Vp8().picture_id; }
  int32_t TemporalId() const { return Vp8().temporal_idx == kNoTemporalIdx ? -1 : Vp8().temporal_idx; }
  int32_t Tl0PicId() const { return Vp8().tl0_pic_idx; }
  bool LayerSync() const { return Vp8().layer_sync; }
  bool NonReference() const { return Vp8().non_reference; }

 private:
  struct StoredPacket {
    uint16_t sequence_number;
    uint32_t size;
    VCMNaluCompleteness completeness;
    RTPVideoHeaderVP8 vp8;
  };
  struct Facts {
    FrameType frame_type = kVideoFrameDelta;
    uint32_t length = 0;
    bool complete = false;
    bool decodable = false;
    // Sequence numbers.
    std::optional<uint16_t> first;
    std::optional<uint16_t> last;
    std::optional<uint16_t> lowest_empty;
    std::optional<uint16_t> highest_empty;
  };

  RTPVideoHeaderVP8 Vp8() const { return packets_.empty() ? RTPVideoHeaderVP8() : packets_.front().vp8; }
  bool FollowsPredecessor(size_t index) const;
  void WidenRange(const VCMPacket& packet);
  bool FitIntoRange(const VCMPacket& packet);
  bool HasAllPackets() const;
  bool IsWorthDecoding(const DecodePolicy& policy) const;
  size_t EndOfNalu(size_t index) const;

  std::vector<StoredPacket> packets_;
  Facts facts_;
};

}  // namespace VoctaRTC
