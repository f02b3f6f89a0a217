/*
 * Forwards each decoder call, arguments unchanged, to the one decoder it owns and returns that
 * decoder's result. It keeps no state besides the pointer, so order of calls and error handling
 * are those of the decoder behind it.
 */
#pragma once

#include <cstdint>
#include <memory>

#include "modules/video_coding/codecs/video_decoder.h"

namespace VoctaRTC {

// The hardware H.264 decoder as the coding module sees it, without the platform's types.
class H264HardwareDecoder : public VideoDecoder {
 public:
  static std::unique_ptr<H264HardwareDecoder> Create();
  // A constant: the device isn't asked, so a session may still fail to be created.
  static bool isH264HardwareSupported() { return true; }
  static const char* ImplementationName() { return "Hardware H264 Decoder"; }

  // Takes ownership. `decoder` must not be null, since the calls below go through the pointer
  // without a check.
  explicit H264HardwareDecoder(std::unique_ptr<VideoDecoder> decoder) : decoder_(std::move(decoder)) {}

  int32_t InitDecode(const VideoCodec* codec, int32_t cores) override {
    return decoder_->InitDecode(codec, cores);
  }
  int32_t Decode(const EncodedImage& image, bool missing_frames, const RTPFragmentationHeader* fragmentation,
                 const CodecSpecificInfo* info, int64_t render_time_ms) override {
    return decoder_->Decode(image, missing_frames, fragmentation, info, render_time_ms);
  }
  int32_t RegisterDecodeCompleteCallback(DecodedImageCallback* callback) override {
    return decoder_->RegisterDecodeCompleteCallback(callback);
  }
  int32_t Release() override { return decoder_->Release(); }
  int32_t Reset() override { return decoder_->Reset(); }
  void SetUid(uint32_t uid) override { decoder_->SetUid(uid); }
  void RegisterBcManager(BcManager* manager) override { decoder_->RegisterBcManager(manager); }
  void FlushRemainmingFrames() override { decoder_->FlushRemainmingFrames(); }
  int32_t GetDecodeQp() override { return decoder_->GetDecodeQp(); }

 private:
  const std::unique_ptr<VideoDecoder> decoder_;
};

}  // namespace VoctaRTC
