#pragma once

#include <gmock/gmock.h>

#include <memory>

#include "common_video/video_mode.h"
#include "modules/video_coding/codecs/testing/stream_ends.h"
#include "modules/video_coding/module/video_sender.h"
#include "modules/video_coding/video_coding.h"
#include "testing/pictures/patterns.h"
#include "testing/pictures/video_frames.h"

// What the tests of the coding module share.
namespace VoctaRTC::module_testing {

using codec_testing::Bytes;
using ModulePointer = std::unique_ptr<VideoCodingModule, decltype(&VideoCodingModule::Destroy)>;

inline ModulePointer CreateModule(int32_t id) {
  return {VideoCodingModule::Create(id), VideoCodingModule::Destroy};
}

inline VideoCodec BuiltIn(VideoCodecType type, int width = 160, int height = 96) {
  VideoCodec codec;
  VideoCodingModule::Codec(type, &codec);
  codec.width = width;
  codec.height = height;
  return codec;
}

class MockEncoder : public VideoEncoder {
 public:
  MOCK_METHOD(int32_t, InitEncode, (const VideoCodec*, int32_t, uint32_t), (override));
  MOCK_METHOD(int32_t, Encode,
              (const I420VideoFrame&, const CodecSpecificInfo*, const std::vector<VideoFrameType>*),
              (override));
  MOCK_METHOD(int32_t, RegisterEncodeCompleteCallback, (EncodedImageCallback*), (override));
  MOCK_METHOD(int32_t, Release, (), (override));
  MOCK_METHOD(int32_t, SetChannelParameters, (uint32_t, int32_t), (override));
  MOCK_METHOD(int32_t, SetRates, (uint32_t, uint32_t), (override));
  MOCK_METHOD(int32_t, SetFrameRateToEncoder, (uint32_t), (override));
  MOCK_METHOD(int32_t, SetMaxVideoBitrate, (uint32_t, uint32_t), (override));
  MOCK_METHOD(int32_t, SetSendFecLevel, (uint32_t), (override));
  MOCK_METHOD(int32_t, SetFecMode, (int32_t, int32_t), (override));
  MOCK_METHOD(int32_t, SetCodecApplicationMode, (int32_t), (override));
};

// Keeps what a sender hands to the transport.
struct Transport : VCMPacketizationCallback {
  struct SentFrame {
    FrameType type;
    uint8_t payload_type;
    uint32_t timestamp;
    Bytes bytes;
    std::optional<RTPVideoHeader> header;
    uint32_t number;
    int32_t stream;
  };

  int32_t SendData(FrameType type, uint8_t payload_type, uint32_t timestamp, int64_t, const uint8_t* payload,
                   uint32_t size, const RTPFragmentationHeader&, const RTPVideoHeader* header,
                   uint32_t number, int32_t stream) override {
    frames.push_back({type, payload_type, timestamp, Bytes(payload, payload + size),
                      header ? std::optional(*header) : std::nullopt, number, stream});
    return 0;
  }

  std::vector<SentFrame> frames;
};

// A sender without the encode thread. It leaves the process in the evp mode.
class ModuleTest : public testing::Test {
 protected:
  ModuleTest() { sender_.RegisterTransportCallback(&transport_); }
  ~ModuleTest() override { g_tv_fec = true; }

  // The next picture of the moving box. Its timestamps wrap at the tenth.
  int32_t SendPicture() {
    TickTime::AdvanceFakeClock(codec_testing::kIntervalMs);
    I420VideoFrame frame;
    pictures::ToFrame(pictures::MovingBox(160, 96, pictures_sent_), &frame);
    frame.set_timestamp((pictures_sent_++ - 10) * 6030 + 1);
    return sender_.AddVideoFrame(frame, nullptr, nullptr);
  }

  ScopedFakeClock clock_;
  testing::NiceMock<MockEncoder> encoder_;
  Transport transport_;
  vcm::VideoSender sender_{0, *Clock::GetRealTimeClock()};
  int pictures_sent_ = 0;
};

}  // namespace VoctaRTC::module_testing
