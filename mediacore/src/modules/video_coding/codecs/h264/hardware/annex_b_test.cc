/*
 * Converts a tiny hand-written key frame to a sample and back, and tries cuts of it that begin or
 * end at awkward places.
 */
#include "modules/video_coding/codecs/h264/hardware/annex_b.h"

#include <gmock/gmock.h>

namespace VoctaRTC {
namespace {

using ::testing::ElementsAre;
using Bytes = std::vector<uint8_t>;

// The units begin at 0, 7, 13, 18, 23 and 29, which the cuts below rely on. Start codes of three
// and four bytes are mixed, and come back as four.
const Bytes kKeyFrame = {0, 0, 0, 1,    0x67, 1, 2,  // SPS
                         0, 0, 0, 1,    0x68, 3,     // PPS
                         0, 0, 1, 6,    5,           // SEI
                         0, 0, 1, 0x65, 0x87,        // three slices
                         0, 0, 1, 0x65, 8,    9, 0, 0, 1, 0x65, 10};

Bytes DataOf(CMSampleBufferRef sample) {
  Bytes bytes(CMBlockBufferGetDataLength(CMSampleBufferGetDataBuffer(sample)));
  CMBlockBufferCopyDataBytes(CMSampleBufferGetDataBuffer(sample), 0, bytes.size(), bytes.data());
  return bytes;
}

TEST(AnnexB, EverySliceGoesIntoTheSampleAndComesBack) {
  const auto format = CreateVideoFormatDescription(kKeyFrame);
  ScopedCFType<CMSampleBufferRef> sample;
  ASSERT_TRUE(H264AnnexBBufferToCMSampleBuffer(kKeyFrame, format.get(), &sample));
  EXPECT_THAT(DataOf(sample.get()),
              ElementsAre(0, 0, 0, 2, 0x65, 0x87, 0, 0, 0, 3, 0x65, 8, 9, 0, 0, 0, 2, 0x65, 10));

  Bytes annex_b;
  RTPFragmentationHeader header;
  ASSERT_TRUE(H264CMSampleBufferToAnnexBBuffer(sample.get(), true, &annex_b, &header));
  EXPECT_EQ(annex_b, (Bytes{0, 0,    0,    1, 0x67, 1, 2, 0,    0, 0, 1, 0x68, 3, 0, 0,    0,
                            1, 0x65, 0x87, 0, 0,    0, 1, 0x65, 8, 9, 0, 0,    0, 1, 0x65, 10}));
  std::vector<uint32_t> places;
  for (const auto& fragment : header.fragments)
    places.insert(places.end(), {fragment.offset, fragment.length});
  // Pairs of offset and length. Each offset is the last one plus its length plus a start code: 4 +
  // 3 + 4 = 11, then 11 + 2 + 4 = 17. The SEI is gone.
  EXPECT_THAT(places, ElementsAre(4, 3, 11, 2, 17, 2, 23, 3, 30, 2));

  const uint8_t too_long = 3;
  // Byte 16 is the low byte of the third length, behind slices of 6 and 7 bytes with their
  // lengths. It now claims 3 where 2 are left.
  CMBlockBufferReplaceDataBytes(&too_long, CMSampleBufferGetDataBuffer(sample.get()), 16, 1);
  EXPECT_FALSE(H264CMSampleBufferToAnnexBBuffer(sample.get(), false, &annex_b, &header));
}

TEST(AnnexB, TheTypeIsReadBehindTheStartCode) {
  // The SEI begins at 13 and the first slice at 18.
  EXPECT_TRUE(H264AnnexBBufferHasSEIDescription(std::span(kKeyFrame).subspan(13)));
  EXPECT_FALSE(H264AnnexBBufferHasVideoFormatDescription(std::span(kKeyFrame).subspan(18)));
  EXPECT_FALSE(H264AnnexBBufferHasVideoFormatDescription(Bytes{0, 0, 0, 1}));
  // The first seven bytes hold the SPS alone, so reading the PPS fails.
  EXPECT_FALSE(CreateVideoFormatDescription(std::span(kKeyFrame).first(7)));
}

}  // namespace
}  // namespace VoctaRTC
