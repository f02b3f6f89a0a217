#pragma once

#include <vpx/vp8_extension.h>

#include <cstdint>
#include <span>
#include <vector>

// Which of libvpx's frame buffers hold pictures that later frames of the feedback mode may predict from.
// Every 64th frame after a key frame is long-term: both ends keep it until a newer one is known to have
// arrived.
namespace VoctaRTC::vp8 {

inline constexpr int kNoBuffer = -1;

class ReferencePool {
 public:
  // Some buffer is always free.
  int FreeBuffer() const;
  // Returns kNoBuffer when the frame isn't held.
  int Find(int frame_number) const;

 protected:
  struct Buffer {
    bool held = false;
    bool confirmed = false;  // the receivers have it
    int frame_number = 0;
  };

  explicit ReferencePool(int size) : buffers_(size) {}

  bool IsLongTerm(int frame_number) const { return (frame_number - key_frame_number_) % 64 == 0; }
  void StartOver(int key_frame_number);
  // Lets the oldest frame go when no buffer is left free, a long-term one only if all are.
  void Hold(int buffer, int frame_number, bool confirmed);
  void ReleaseIf(auto condition) {
    for (Buffer& buffer : buffers_) {
      if (condition(buffer)) buffer = {};
    }
  }
  // Releases those before the keep frame, and those that the sender has passed over for more than `patience`
  // frames.
  void ReleaseLongTermFrames(const vp8_frame_numbers_t& numbers, int patience);

  std::vector<Buffer> buffers_;

 private:
  int key_frame_number_ = 0;
};

// What a frame is to the receivers.
enum FrameClass : int32_t {
  kKeyFrameClass = 0,
  kFromConfirmedFrame = 2,
  kFromUnconfirmedFrame = 3,
  kNoReferenceFrame = 4,
};

struct FramePlan {
  FrameClass frame_class = kKeyFrameClass;
  vp8_frame_numbers_t numbers = {};
  int new_buffer = 0;
  int ref_buffer = kNoBuffer;

  bool key() const { return frame_class == kKeyFrameClass; }
};

// The encoder's pool. Each plan is followed by Keep or Drop.
class EncoderPool : public ReferencePool {
 public:
  struct Request {
    bool key_frame = false;
    bool no_last_update = false;  // no later frame will predict from it
    // How many frames in a row may predict from one that isn't confirmed.
    int loss_class = 0;
    std::span<const uint32_t> good_frames = {};  // confirmed since the previous frame
  };

  EncoderPool() : ReferencePool(VP8_POOL_BUFFERS - 1) {}

  // Either makes a key frame where nothing is left to predict from.
  FramePlan Plan(const Request& request);
  // Plans for the low stream, which has the numbers of the main one.
  FramePlan Follow(const vp8_frame_numbers_t& main, bool key_frame);

  void Keep(const FramePlan& plan);
  // The next frame gets its number.
  void Drop(const FramePlan& plan, int loss_class);

  // The number of the last frame that was kept; -1 before the first.
  int frame_number() const { return frame_number_; }
  int keep_frame_number() const { return keep_frame_number_; }

 private:
  void Confirm(std::span<const uint32_t> good_frames);
  int NewestBuffer(bool confirmed_only) const;
  int LastOrKeepFrame() const;
  FramePlan PlanKeyFrame(int number);
  FramePlan PlanInterFrame(int number, int ref_buffer, bool no_last_update);

  int frame_number_ = -1;
  int keep_frame_number_ = 0;
  int last_reference_ = -1;  // the number of the newest frame that others may predict from
  int unconfirmed_in_a_row_ = 0;
};

class DecoderPool : public ReferencePool {
 public:
  DecoderPool() : ReferencePool(VP8_POOL_BUFFERS) {}

  // Called when the header is read. Returns the buffer to predict from, or kNoBuffer.
  int BeginFrame(const vp8_frame_numbers_t& numbers, bool key_frame);
  // Called when the frame has come out whole, in the FreeBuffer of before.
  void FinishFrame(const vp8_frame_numbers_t& numbers, int buffer, bool is_reference);
};

}  // namespace VoctaRTC::vp8
