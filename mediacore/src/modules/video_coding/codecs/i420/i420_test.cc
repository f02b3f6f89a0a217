/*
 * Sends pictures through the encoder and the decoder and checks the exact bytes in between. The
 * fixture is the encoder's callback, so encoded_ is already filled when Encode returns.
 */
#include "modules/video_coding/codecs/i420/i420.h"

#include <gmock/gmock.h>

#include "modules/video_coding/codecs/testing/stream_ends.h"
#include "testing/pictures/patterns.h"
#include "testing/pictures/video_frames.h"

namespace VoctaRTC::codec_testing {
namespace {

class I420Test : public testing::Test, EncodedImageCallback {
 protected:
  Frame Encode(const pictures::Picture& picture) {
    I420VideoFrame frame;
    pictures::ToFrame(picture, &frame);
    EXPECT_EQ(encoder_.Encode(frame, nullptr, nullptr), kCodecOk);
    return encoded_;
  }
  void SetUp() override {
    const VideoCodec codec = {.width = 16, .height = 16};
    ASSERT_EQ(encoder_.InitEncode(&codec, 1, 0), kCodecOk);
    encoder_.RegisterEncodeCompleteCallback(this);
  }
  int32_t Encoded(EncodedImage& image, const CodecSpecificInfo*, const RTPFragmentationHeader*,
                  uint32_t number, int32_t stream) override {
    // Copies the bytes, as the encoder reuses its buffer.
    encoded_ = CopyFrame(image, {}, number, stream);
    return 0;
  }

  I420Encoder encoder_;
  Frame encoded_;
  Receiver receiver_{std::make_unique<I420Decoder>()};
};

TEST_F(I420Test, FrameIsTheSizeAndThePlanes) {
  // Odd sides exercise the rounding: the chroma planes are 17x9.
  const pictures::Picture odd = pictures::Noise(33, 17, 1);
  EXPECT_TRUE(receiver_.Decode(Encode(odd)) == odd);

  const pictures::Picture large = pictures::Noise(640, 360, 2);
  // 640 is 0x0280 and 360 is 0x0168.
  Bytes expected = {0x02, 0x80, 0x01, 0x68};
  expected.insert(expected.end(), large.bytes.begin(), large.bytes.end());
  EXPECT_TRUE(Encode(large).bytes == expected);
}

TEST_F(I420Test, FrameShorterThanItsSizeIsRefused) {
  // The first lacks a full header; the second is 2x2 and has 9 of its 10 bytes; the third claims
  // 65535x65535 with a single byte of picture.
  for (const Bytes& bytes : {Bytes{0, 2, 0}, {0, 2, 0, 2, 1, 1, 1, 1, 1}, {0xFF, 0xFF, 0xFF, 0xFF, 1}}) {
    EXPECT_EQ(receiver_.Feed({.bytes = bytes}), kCodecError);
  }
}

}  // namespace
}  // namespace VoctaRTC::codec_testing
