#include "modules/audio_coding/neteq/control/post_decode_vad.h"

#include "common_audio/signal_processing/signal_processing_library.h"

namespace VoctaRTC {
namespace {

bool IsFaint(std::span<const int16_t> signal) {
  constexpr int16_t kMaxPeak = 324;
  constexpr float kMaxMeanEnergy = 1.049F;  // of a sample, divided by 1024
  const int length = static_cast<int>(signal.size());
  if (VoctaRtcSpl_MaxAbsValueW16(signal.data(), length) > kMaxPeak) return false;
  const int32_t energy = VrtcSpl_DotProductWithScale(signal.data(), signal.data(), length, 10);
  return static_cast<float>(energy) / static_cast<float>(length) < kMaxMeanEnergy;
}

}  // namespace

void PostDecodeVad::Enable() {
  if (vad_ == nullptr) {
    VrtcVadInst* vad = nullptr;
    VrtcVad_Create(&vad);
    vad_.reset(vad);
  }
  running_ = vad_ != nullptr;
  Restart();
}

void PostDecodeVad::Disable() {
  running_ = false;
  active_speech_ = true;
  silence_mode_ = kSound;
}

void PostDecodeVad::Restart() {
  constexpr int kAggressive = 2;
  if (vad_ == nullptr) return;
  VrtcVad_Init(vad_.get());
  VrtcVad_set_mode(vad_.get(), kAggressive);
}

void PostDecodeVad::Update(std::span<const int16_t> signal, AudioDecoder::SpeechType speech_type,
                           bool sid_frame, int sample_rate_hz) {
  if (!running_) return;
  if (signal.empty()) {
    if (speech_type == AudioDecoder::kSpeechTypeComfortNoise || sid_frame) active_speech_ = true;
    silence_mode_ = kSound;
    return;
  }
  active_speech_ = ContainsSpeech(signal, sample_rate_hz);
  if (!sid_frame) silence_mode_ = !active_speech_ ? kNoSpeech : IsFaint(signal) ? kFaint : kSound;
}

bool PostDecodeVad::ContainsSpeech(std::span<const int16_t> signal, int sample_rate_hz) const {
  bool speech = false;
  for (const int frame_ms : {30, 20, 10}) {
    const size_t frame = sample_rate_hz / 1000 * frame_ms;
    for (; signal.size() >= frame; signal = signal.subspan(frame)) {
      speech |= VrtcVad_Process(vad_.get(), sample_rate_hz, signal.data(), static_cast<int>(frame)) == 1;
    }
  }
  return speech;
}

}  // namespace VoctaRTC
