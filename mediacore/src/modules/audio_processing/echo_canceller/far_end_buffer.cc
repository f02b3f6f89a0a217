#include "modules/audio_processing/echo_canceller/far_end_buffer.h"

namespace VoctaRTC::aec {

bool FarEndBuffer::Clear() {
  system_delay = 0;
  known_delay_ = 0;
  return ring_.Clear();
}

void FarEndBuffer::Add(const float* partition, float gain) {
  if (ring_.full()) Move(1);
  BlockPair samples;
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = partition[i] * gain;
  const Spectra spectra = {TimeToFrequency(samples), WindowedTimeToFrequency(samples)};
  ring_.Write({&spectra, 1});
}

void FarEndBuffer::Align(int known_delay, int rate_factor) {
  if (system_delay < kFrameLength) Move(-(rate_factor + 1));
  known_delay_ -= kBlockLength * ring_.Move((known_delay_ - known_delay - kBlockLength / 2) / kBlockLength);
}

int FarEndBuffer::Move(int partitions) {
  const int moved = ring_.Move(partitions);
  system_delay -= kBlockLength * moved;
  return moved;
}

bool FarEndBuffer::Read(Spectra& spectra) {
  if (ring_.size() == 0) return false;
  ring_.Read({&spectra, 1});
  return true;
}

void FarEndBuffer::ReadAgain(Spectra& spectra) {
  ring_.Move(-2);
  Read(spectra);
}

void KnownDelay::Update(int current_delay) {
  const double filtered = (1 - rules_.smoothing) * filtered_ + rules_.smoothing * current_delay;
  filtered_ = static_cast<int>(std::clamp(filtered, 0.0, 32767.0));

  const int lead = filtered_ - known_;
  const bool stays_ahead = lead > rules_.max_lead && last_lead_ >= rules_.min_lead;
  const bool stays_behind = lead < rules_.min_lead && known_ > 0 && last_lead_ <= rules_.max_lead;
  frames_astray_ = stays_ahead || stays_behind ? frames_astray_ + 1 : 0;
  last_lead_ = lead;
  if (frames_astray_ > rules_.patience) known_ = std::max(filtered_ - rules_.new_lead, 0);
}

void KnownDelay::Add(int samples) {
  filtered_ += samples;
  known_ = std::max(known_ + samples, 0);  // what is still to come can't be read; see IsBlockToSpare
}

void KnownDelay::Forget() { filtered_ = known_ = frames_astray_ = 0; }

}  // namespace VoctaRTC::aec
