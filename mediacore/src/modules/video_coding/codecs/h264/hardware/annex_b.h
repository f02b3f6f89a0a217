#pragma once

#include <CoreMedia/CoreMedia.h>

#include <cstdint>
#include <span>
#include <vector>

#include "common_rtp/rtp_records.h"
#include "system_wrappers/scoped_cf_type.h"

// Conversions between the network's form of H.264, Annex B, with a start code before each unit, and the
// platform's, AVCC, with a length before each unit and the parameter sets in a format description. A
// conversion that fails logs why.
namespace VoctaRTC {

// A key frame gets the parameter sets in front. `header` gets a fragment for each unit.
bool H264CMSampleBufferToAnnexBBuffer(CMSampleBufferRef sample, bool is_key_frame,
                                      std::vector<uint8_t>* annex_b, RTPFragmentationHeader* header);

// Leaves out a leading SPS and PPS, and then an SEI.
bool H264AnnexBBufferToCMSampleBuffer(std::span<const uint8_t> annex_b, CMVideoFormatDescriptionRef format,
                                      ScopedCFType<CMSampleBufferRef>* sample);

// Makes the description from the SPS and the PPS with which the buffer begins, or returns null.
ScopedCFType<CMVideoFormatDescriptionRef> CreateVideoFormatDescription(std::span<const uint8_t> annex_b);

// Whether the buffer begins with an SPS, or with an SEI.
bool H264AnnexBBufferHasVideoFormatDescription(std::span<const uint8_t> annex_b);
bool H264AnnexBBufferHasSEIDescription(std::span<const uint8_t> annex_b);

class AnnexBBufferReader {
 public:
  explicit AnnexBBufferReader(std::span<const uint8_t> buffer);

  // Gives the next unit, without its start code. Returns false at the end.
  bool ReadNalu(std::span<const uint8_t>* unit);
  // What is left, from the current start code on.
  std::span<const uint8_t> Remaining() const { return buffer_.subspan(offset_); }
  size_t BytesRemaining() const { return Remaining().size(); }
  // Returns 3, 4, or 0 where there is none.
  size_t StartCodeSize() const;

  // Returns the offset of the next start code, or the size. One within the last four bytes isn't found.
  static size_t FindNextNaluHeader(std::span<const uint8_t> buffer, size_t from);

 private:
  const std::span<const uint8_t> buffer_;
  size_t offset_;
};

class AvccBufferWriter {
 public:
  static constexpr size_t kLengthBytes = 4;

  explicit AvccBufferWriter(std::span<uint8_t> buffer) : free_(buffer) {}

  // Returns false when the unit doesn't fit.
  bool WriteNalu(std::span<const uint8_t> unit);
  size_t BytesRemaining() const { return free_.size(); }

 private:
  std::span<uint8_t> free_;
};

}  // namespace VoctaRTC
