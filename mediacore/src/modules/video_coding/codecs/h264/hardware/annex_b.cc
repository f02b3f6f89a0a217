/*
 * Rewrites H.264 units between start codes and length fields, copying them one by one. Towards the
 * network, the parameter sets come from the format description, and then the sample's block,
 * flattened if it is in pieces, is walked length by length. Towards the platform, a reader steps
 * over the leading units that don't belong in the sample, and the rest is measured, allocated as
 * one block and filled. The helpers log their own failures, so some callers just return.
 */
#include "modules/video_coding/codecs/h264/hardware/annex_b.h"

#include <algorithm>

#include "modules/video_coding/codecs/h264/parser/nal_unit.h"
#include "system_wrappers/containers/bit_buffer.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

using Bytes = std::span<const uint8_t>;

// It returns false so that a caller can log and leave in one expression.
bool Fail(const char* reason) {
  VRTC_LOG(kLogError) << reason;
  return false;
}

size_t StartCodeSizeOf(Bytes bytes) {
  // Four bytes are needed even for the short start code, which keeps bytes[3] readable below. So
  // 0, 0, 1 with nothing behind it gives 0.
  if (bytes.size() < 4 || bytes[0] != 0 || bytes[1] != 0) return 0;
  if (bytes[2] == 1) return 3;
  return bytes[2] == 0 && bytes[3] == 1 ? 4 : 0;
}

bool BeginsWith(NalUnitType type, Bytes annex_b) {
  const size_t header = StartCodeSizeOf(annex_b);
  // A start code at the very end has no type byte behind it, hence the second test.
  return header != 0 && header < annex_b.size() && NalTypeOf(annex_b[header]) == type;
}

bool ReadParameterSets(AnnexBBufferReader& reader, Bytes* sps, Bytes* pps) {
  if (!reader.ReadNalu(sps)) return Fail("Failed to read SPS");
  return reader.ReadNalu(pps) || Fail("Failed to read PPS");
}

// Returns the buffer itself, or a copy in one piece; null on failure.
ScopedCFType<CMBlockBufferRef> Contiguous(CMBlockBufferRef block) {
  CMBlockBufferRef result = block;
  if (CMBlockBufferIsRangeContiguous(block, 0, 0)) {
    // The result holds a reference of its own in both cases: this retain for the buffer itself, or
    // the one that comes with a newly created copy.
    CFRetain(block);
  } else if (const OSStatus status = CMBlockBufferCreateContiguous(
                 kCFAllocatorDefault, block, kCFAllocatorDefault, nullptr, 0, 0, 0, &result)) {
    VRTC_LOG(kLogError) << "Failed to flatten non-contiguous block buffer: " << status;
    return nullptr;
  }
  return ScopedCFType<CMBlockBufferRef>(result);
}

bool GetData(CMBlockBufferRef contiguous, std::span<uint8_t>* data) {
  char* bytes = nullptr;
  size_t size = 0;
  // The size is that of the contiguous stretch at offset 0. For a block in pieces it would cover
  // the first piece alone, so callers pass the block through Contiguous first.
  if (CMBlockBufferGetDataPointer(contiguous, 0, nullptr, &size, &bytes) != noErr) return false;
  *data = {reinterpret_cast<uint8_t*>(bytes), size};
  return true;
}

void AppendUnit(Bytes unit, std::vector<uint8_t>* annex_b, RTPFragmentationHeader* header) {
  annex_b->insert(annex_b->end(), kStartCode.begin(), kStartCode.end());
  // The offset is taken behind the start code, so the first unit of a buffer is at 4, not at 0.
  header->fragments.push_back({static_cast<uint32_t>(annex_b->size()), static_cast<uint32_t>(unit.size())});
  annex_b->insert(annex_b->end(), unit.begin(), unit.end());
}

bool AppendAvccUnits(Bytes avcc, size_t length_bytes, std::vector<uint8_t>* annex_b,
                     RTPFragmentationHeader* header) {
  while (!avcc.empty()) {
    uint32_t length = 0;
    // A length size of zero would never advance the loop. The subtraction can't wrap, because the
    // length field has been read by then. With 6 bytes left and a 4-byte field, a length of 2 fits
    // and 3 fails.
    if (length_bytes == 0 || !BitBuffer(avcc).ReadBits(&length, 8 * length_bytes) ||
        length > avcc.size() - length_bytes) {
      return Fail("NAL unit length exceeds the block buffer.");
    }
    AppendUnit(avcc.subspan(length_bytes, length), annex_b, header);
    avcc = avcc.subspan(length_bytes + length);
  }
  return true;
}

// Makes a block of the reader's remaining units; returns null on failure.
ScopedCFType<CMBlockBufferRef> CreateAvccBlock(AnnexBBufferReader reader) {
  Bytes unit;
  size_t size = 0;
  // A second copy runs ahead to add up the exact size, so each later WriteNalu fits. Units of 2
  // and 3 bytes need 6 + 7 = 13.
  for (AnnexBBufferReader ahead = reader; ahead.ReadNalu(&unit);)
    size += AvccBufferWriter::kLengthBytes + unit.size();

  CMBlockBufferRef created = nullptr;
  // With no memory passed in, the flag makes the block allocate it right here. Otherwise there
  // might be nothing yet for GetData to point to.
  if (CMBlockBufferCreateWithMemoryBlock(kCFAllocatorDefault, nullptr, size, kCFAllocatorDefault, nullptr, 0,
                                         size, kCMBlockBufferAssureMemoryNowFlag,
                                         &created) != kCMBlockBufferNoErr) {
    Fail("Failed to create block buffer.");
    return nullptr;
  }
  // The temporary gives up its reference at the end of this statement, and the block lives on
  // through the one that Contiguous returns.
  auto block = Contiguous(ScopedCFType<CMBlockBufferRef>(created).get());
  if (!block) return nullptr;
  std::span<uint8_t> data;
  if (!GetData(block.get(), &data)) {
    Fail("Failed to get block buffer data pointer.");
    return nullptr;
  }
  for (AvccBufferWriter writer(data); reader.ReadNalu(&unit);) writer.WriteNalu(unit);
  return block;
}

}  // namespace

bool H264CMSampleBufferToAnnexBBuffer(CMSampleBufferRef sample, bool is_key_frame,
                                      std::vector<uint8_t>* annex_b, RTPFragmentationHeader* header) {
  const CMVideoFormatDescriptionRef format = CMSampleBufferGetFormatDescription(sample);
  if (!format) return Fail("Failed to get sample buffer's description.");
  size_t set_count = 0;
  int length_bytes = 0;
  // This first call asks just for the number of sets and the size of the length fields, which
  // needn't be the four bytes that AvccBufferWriter uses.
  if (CMVideoFormatDescriptionGetH264ParameterSetAtIndex(format, 0, nullptr, nullptr, &set_count,
                                                         &length_bytes)) {
    return Fail("Failed to get parameter set.");
  }

  // Failures above this point leave the caller's old contents in place. Later ones can leave part
  // of a frame.
  annex_b->clear();
  header->fragments.clear();
  for (size_t i = 0; is_key_frame && i < set_count; ++i) {
    const uint8_t* set = nullptr;
    size_t size = 0;
    if (CMVideoFormatDescriptionGetH264ParameterSetAtIndex(format, i, &set, &size, nullptr, nullptr)) {
      return Fail("Failed to get parameter set.");
    }
    // The set is copied at once, as its pointer leads into memory that the format description
    // owns.
    AppendUnit({set, size}, annex_b, header);
  }

  const CMBlockBufferRef pieces = CMSampleBufferGetDataBuffer(sample);
  if (!pieces) return Fail("Failed to get sample buffer's block buffer.");
  const auto block = Contiguous(pieces);
  if (!block) return false;
  std::span<uint8_t> avcc;
  if (!GetData(block.get(), &avcc)) return Fail("Failed to get block buffer data.");
  return AppendAvccUnits(avcc, length_bytes, annex_b, header);
}

bool H264AnnexBBufferToCMSampleBuffer(Bytes annex_b, CMVideoFormatDescriptionRef format,
                                      ScopedCFType<CMSampleBufferRef>* sample) {
  // After a failure the caller finds an empty sample, not the one from an earlier call.
  sample->reset();
  AnnexBBufferReader reader(annex_b);
  Bytes skipped;
  // The parameter sets reach the platform through `format`, so both are read into the same
  // variable and dropped.
  if (BeginsWith(kNalSps, reader.Remaining()) && !ReadParameterSets(reader, &skipped, &skipped)) return false;
  // One SEI is dropped, and just in this place. A second one, or one behind a slice, goes into the
  // sample.
  if (BeginsWith(kNalSei, reader.Remaining()) && !reader.ReadNalu(&skipped))
    return Fail("Failed to read SEI");

  const auto block = CreateAvccBlock(reader);
  if (!block) return false;
  CMSampleBufferRef created = nullptr;
  // The data is passed as ready because the block is already filled. The sample gets no timing and
  // no size entries.
  if (CMSampleBufferCreate(kCFAllocatorDefault, block.get(), true, nullptr, nullptr, format, 1, 0, nullptr, 0,
                           nullptr, &created) != noErr) {
    return Fail("Failed to create sample buffer.");
  }
  sample->reset(created);
  return true;
}

ScopedCFType<CMVideoFormatDescriptionRef> CreateVideoFormatDescription(Bytes annex_b) {
  AnnexBBufferReader reader(annex_b);
  Bytes sps;
  Bytes pps;
  // A buffer that doesn't begin with an SPS gives null without a log line, as this is the usual
  // case for a delta frame.
  if (!BeginsWith(kNalSps, annex_b) || !ReadParameterSets(reader, &sps, &pps)) return nullptr;

  const uint8_t* const sets[] = {sps.data(), pps.data()};
  const size_t sizes[] = {sps.size(), pps.size()};
  CMVideoFormatDescriptionRef format = nullptr;
  // The length size given here must be the one that AvccBufferWriter writes, or the platform would
  // split the samples in the wrong places.
  if (CMVideoFormatDescriptionCreateFromH264ParameterSets(kCFAllocatorDefault, std::size(sets), sets, sizes,
                                                          AvccBufferWriter::kLengthBytes, &format) != noErr) {
    Fail("Failed to create video format description.");
    return nullptr;
  }
  return ScopedCFType<CMVideoFormatDescriptionRef>(format);
}

bool H264AnnexBBufferHasVideoFormatDescription(Bytes annex_b) { return BeginsWith(kNalSps, annex_b); }

bool H264AnnexBBufferHasSEIDescription(Bytes annex_b) { return BeginsWith(kNalSei, annex_b); }

AnnexBBufferReader::AnnexBBufferReader(Bytes buffer)
    : buffer_(buffer), offset_(FindNextNaluHeader(buffer, 0)) {}

size_t AnnexBBufferReader::StartCodeSize() const { return StartCodeSizeOf(Remaining()); }

bool AnnexBBufferReader::ReadNalu(Bytes* unit) {
  *unit = {};
  if (StartCodeSize() == 0) return false;
  const size_t begin = offset_ + StartCodeSize();
  // The search starts behind the current start code, and the unit runs up to the next one or to
  // the end of the buffer. Two start codes in a row give an empty unit.
  offset_ = FindNextNaluHeader(buffer_, begin);
  *unit = buffer_.subspan(begin, offset_ - begin);
  return true;
}

size_t AnnexBBufferReader::FindNextNaluHeader(Bytes buffer, size_t from) {
  // A byte above 1 rules out the three start codes that would hold it.
  for (size_t i = from; i + 4 < buffer.size(); i += buffer[i + 2] > 1 ? 3 : 1) {
    if (StartCodeSizeOf(buffer.subspan(i)) != 0) return i;
  }
  return buffer.size();
}

bool AvccBufferWriter::WriteNalu(Bytes unit) {
  // A unit that doesn't fit is refused before a byte is written, so free_ stays as it was.
  if (free_.size() < kLengthBytes + unit.size()) return false;
  // The length goes in with its highest byte first: 258 becomes 0, 0, 1, 2.
  for (size_t i = 0; i < kLengthBytes; ++i) free_[i] = unit.size() >> 8 * (kLengthBytes - 1 - i);
  std::copy(unit.begin(), unit.end(), free_.begin() + kLengthBytes);
  free_ = free_.subspan(kLengthBytes + unit.size());
  return true;
}

}  // namespace VoctaRTC
