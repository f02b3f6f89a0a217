#include "voice_engine/mixer/binaural_mixer.h"

#include <algorithm>
#include <array>
#include <functional>
#include <iterator>
#include <utility>
#include <vector>

#include "common_audio/audio_frame_operations.h"
#include "voice_engine/mixer/frame_mixing.h"

namespace VoctaRTC {
namespace {

constexpr float kOtherSide = 0.1f;
constexpr int kMixesUntilRearranged = 1000;
constexpr size_t kPlaces = 3;

}  // namespace

void BinauralMixer::AddUser(uint32_t uid) {
  const size_t others = seats_.size();
  Position position = kCentre;
  if (others == 1) {
    seats_.begin()->second.position = kLeft;
    position = kRight;
  } else if (others >= kPlaces) {
    position = static_cast<Position>(others % kPlaces);
  }
  seats_.try_emplace(uid, Seat{position});
}

void BinauralMixer::Begin(int sample_rate_hz) {
  for (AudioFrame* const ear : {&left_, &right_}) {
    ear->sample_rate_hz_ = sample_rate_hz;
    ear->samples_per_channel_ = 0;
    ear->num_channels_ = 1;
  }
}

void BinauralMixer::Mix(uint32_t uid, AudioFrame& frame) {
  if (frame.num_channels_ == 2) AudioFrameOperations::StereoToMono(&frame);
  const Position position = seats_[uid].position;
  MixFramesSum(position == kRight ? right_ : left_, frame);
  if (position != kCentre) ScaleFrame(frame, kOtherSide);
  MixFramesSum(position == kRight ? left_ : right_, frame);
}

void BinauralMixer::ReturnMixedFrame(AudioFrame& frame) const {
  frame.sample_rate_hz_ = left_.sample_rate_hz_;
  frame.samples_per_channel_ = left_.samples_per_channel_;
  frame.num_channels_ = 2;
  for (int i = 0; i < left_.samples_per_channel_; ++i) {
    frame.data_[2 * i] = left_.data_[i];
    frame.data_[2 * i + 1] = right_.data_[i];
  }
}

void BinauralMixer::Rearrange() {
  for (auto& [uid, seat] : seats_) ++seat.mixes;
  ++mixes_;
  if (seats_.size() == 1) {
    seats_.begin()->second.position = kCentre;
  } else if (seats_.size() == 2) {
    seats_.begin()->second.position = kLeft;
    seats_.rbegin()->second.position = kRight;
  } else if (mixes_ >= kMixesUntilRearranged) {
    SpreadOldest();
  }
}

void BinauralMixer::SpreadOldest() {
  std::vector<Seat*> oldest;
  for (auto& [uid, seat] : seats_) oldest.push_back(&seat);
  std::ranges::stable_sort(oldest, std::greater(), &Seat::mixes);
  oldest.resize(kPlaces);

  std::array<bool, kPlaces> is_taken = {};
  const auto lacks_place = [&](const Seat* seat) { return std::exchange(is_taken[seat->position], true); };
  std::vector<Seat*> without_place;
  std::ranges::copy_if(oldest, std::back_inserter(without_place), lacks_place);
  for (Seat* const seat : without_place) {
    const auto free = std::ranges::find(is_taken, false);
    *free = true;
    seat->position = static_cast<Position>(free - is_taken.begin());
  }

  for (auto& [uid, seat] : seats_) seat.mixes = 0;
  mixes_ = 0;
}

}  // namespace VoctaRTC
