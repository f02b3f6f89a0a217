/*
 * Gives codec tests a receiving end: frames go in through Feed or Decode, the decoder calls back
 * with the picture, and reports can be written into a BcManager as messages. Decode relies on the
 * callback coming before the decoder returns.
 */
#include "modules/video_coding/codecs/testing/stream_ends.h"

#include "testing/pictures/video_frames.h"

namespace VoctaRTC::codec_testing {

Frame CopyFrame(const EncodedImage& image, const RTPFragmentationHeader& fragmentation, uint32_t number,
                int32_t stream) {
  // Owns its bytes, so it remains valid when the encoder reuses its buffer.
  return {Bytes(image.buffer, image.buffer + image.length),
          number,
          image.frame_type == kKeyFrame,
          stream,
          image.timestamp,
          fragmentation};
}

Receiver::Receiver(std::unique_ptr<VideoDecoder> given) : decoder(std::move(given)) {
  const VideoCodec codec = {.width = 640, .height = 360};
  decoder->InitDecode(&codec, 1);
  decoder->RegisterDecodeCompleteCallback(this);
  // The manager is declared before the decoder and is therefore destroyed after it.
  decoder->RegisterBcManager(&manager);
}

int32_t Receiver::Feed(const Frame& frame) {
  const EncodedImage image = {.timestamp = frame.timestamp,
                              .buffer = const_cast<uint8_t*>(frame.bytes.data()),
                              .length = static_cast<uint32_t>(frame.bytes.size()),
                              .complete_frame = true};
  const CodecSpecificInfo info = {.codec_type = kVideoCodecH264, .h264 = {.frame_number = frame.number}};
  // Otherwise a picture from an earlier call would pass for the result of this one.
  delivered_ = false;
  return decoder->Decode(image, false, nullptr, &info, 0);
}

std::optional<pictures::Picture> Receiver::Decode(const Frame& frame) {
  Feed(frame);
  // The result code is dropped here; use Feed to check for an error.
  if (!delivered_) return std::nullopt;
  return pictures::FromFrame(last_frame_);
}

int32_t Receiver::Decoded(uint32_t uid, I420VideoFrame& frame) {
  // Swapping leaves the decoder with the previous picture in exchange.
  last_frame_.SwapFrame(&frame);
  delivered_ = true;
  return 0;
}

void ReportPicture(BcManager& manager, uint32_t number, bool good) {
  // The number goes high byte first, so 258 becomes 0, 0, 1, 2. The outcome is the top bit of the
  // last byte.
  const uint8_t payload[] = {1,
                             uint8_t(number >> 24),
                             uint8_t(number >> 16),
                             uint8_t(number >> 8),
                             uint8_t(number),
                             uint8_t(good ? 0x80 : 0)};
  manager.OnMessage(BackChannelMessage::Of(kGoodBadPictureMessage, payload), 0);
}

void ReportNetwork(BcManager& manager, int kbps, double loss) {
  // The rate has 16 bits, so kbps must not exceed 65535.
  const auto payload = NetworkReport{.bandwidth_kbps = static_cast<uint16_t>(kbps), .loss = loss}.Write();
  manager.OnMessage(BackChannelMessage::Of(kNetworkReportMessage | BackChannelMessage::kFlag, payload), 0);
}

}  // namespace VoctaRTC::codec_testing
