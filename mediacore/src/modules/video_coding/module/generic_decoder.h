#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "modules/video_coding/codecs/video_decoder.h"
#include "modules/video_coding/jitter_buffer/encoded_frame.h"
#include "modules/video_coding/shared/video_coding_defines.h"
#include "modules/video_coding/timing/timestamp_map.h"
#include "modules/video_coding/timing/timing.h"

namespace VoctaRTC {

// Gives a decoder's pictures their render times, measures how long they took, and hands them to the owner.
class VCMDecodedFrameCallback final : public DecodedImageCallback {
 public:
  VCMDecodedFrameCallback(VCMTiming& timing, Clock& clock) : timing_(timing), clock_(clock) {}

  // Returns -1 for a picture of a frame that isn't known, or no longer.
  int32_t Decoded(uint32_t uid, I420VideoFrame& frame) override;
  int32_t ReceivedDecodedReferenceFrame(uint64_t picture_id) override;
  int32_t ReceivedDecodedFrame(uint64_t picture_id) override;

  void SetUserReceiveCallback(VCMReceiveCallback* callback) { user_callback_ = callback; }
  VCMReceiveCallback* UserReceiveCallback() const { return user_callback_; }
  uint64_t LastReceivedPictureID() const { return last_picture_id_; }

  // Notes a frame that goes to the decoder, and takes the note out again.
  void Map(uint32_t timestamp, const VCMFrameInformation& information);
  std::optional<VCMFrameInformation> Pop(uint32_t timestamp);

 private:
  VCMTiming& timing_;
  Clock& clock_;
  std::atomic<VCMReceiveCallback*> user_callback_ = nullptr;
  std::atomic<uint64_t> last_picture_id_ = 0;
  CriticalSection lock_;
  VCMTimestampMap frames_{32};
};

// A decoder in use, with what the module adds to its operations; the others go straight to `codec()`. The
// decoder is released when this ends.
class VCMGenericDecoder {
 public:
  // `external` marks the copy of an external decoder.
  VCMGenericDecoder(int32_t id, std::unique_ptr<VideoDecoder> decoder, bool external = false)
      : id_(id), owned_(std::move(decoder)), decoder_(*owned_), external_(external) {}
  VCMGenericDecoder(int32_t id, VideoDecoder& external) : id_(id), decoder_(external), external_(true) {}
  ~VCMGenericDecoder() { decoder_.Release(); }

  // Makes a copy without the callback; returns null when the decoder can't be copied.
  std::unique_ptr<VCMGenericDecoder> Copy() const;

  // Must be called before Decode.
  int32_t RegisterDecodeCompleteCallback(VCMDecodedFrameCallback& callback);
  // Tells the decoder only of a change.
  void RegisterBcManager(BcManager* manager);
  int32_t Decode(const VCMEncodedFrame& frame, int64_t now_ms);

  VideoDecoder& codec() const { return decoder_; }
  bool External() const { return external_; }

 private:
  const int32_t id_;
  const std::unique_ptr<VideoDecoder> owned_;
  VideoDecoder& decoder_;
  const bool external_;
  VCMDecodedFrameCallback* callback_ = nullptr;
  BcManager* bc_manager_ = nullptr;
};

}  // namespace VoctaRTC
