#include "voice_engine/mixer/audio_player.h"

#include <algorithm>
#include <cmath>

#include "system_wrappers/tick_time.h"
#include "voice_engine/mixer/frame_mixing.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kExpiryMs = 15'000;
constexpr int64_t kMinAbsenceMs = 200;   // of a user who comes back: leaving alone takes longer
constexpr int kMaxTimestampsPerMs = 48;  // the new call's codec may be another
// Playout stands still when both of these are exceeded.
constexpr int64_t kMaxPullPauseMs = 500;
constexpr int kMaxPushesBetweenPulls = 25;
constexpr int64_t kMaxStandstillMs = 1000;  // a shorter one is made up for by playing faster
constexpr float kNoiseBytesPerFactorE = 93.8f;

constexpr int kPayloadTypeMask = 0x7F;
constexpr int kRedundantPayload = 127;

constexpr int kPullsPerReport = 200;
constexpr uint32_t kMinDepths = 20;  // for a maximum that means something

int Milliseconds(uint64_t timestamps, int frequency) {
  return static_cast<int>(timestamps * 1000 / static_cast<uint64_t>(frequency));
}

// A redundant payload begins with the type of what it holds.
int DecoderType(int payload_type, std::span<const uint8_t> payload) {
  const int type = payload_type & kPayloadTypeMask;
  return type == kRedundantPayload && !payload.empty() ? payload[0] & kPayloadTypeMask : type;
}

}  // namespace

AudioPlayer::AudioPlayer(uint32_t uid, Statistics& engine)
    : uid_(uid),
      engine_(engine),
      coding_(AudioCodingModule::Create(static_cast<int32_t>(uid))),
      last_received_ms_(TickTime::Milliseconds()) {
  coding_->InitializeReceiver();  // or the first codec would undo the delays
  if (ICMFileObserver* const files = codingModuleFileObserver) file_.reset(files->CreateFile(uid));
  if (file_ == nullptr) return;
  coding_->RegisterAudioFileCallback(file_.get());
  file_->Start();
}

int AudioPlayer::PushPayload(std::span<const uint8_t> payload, int payload_type, uint32_t timestamp,
                             uint16_t sequence_number) {
  last_received_ms_ = TickTime::Milliseconds();
  last_timestamp_ = timestamp;
  if (pushes_since_pull_ >= kMaxPushesBetweenPulls && last_received_ms_ - last_pull_ms_ > kMaxPullPauseMs)
    return 0;
  ++pushes_since_pull_;
  const int decoder_type = DecoderType(payload_type, payload);
  CodecInst codec;
  const bool is_ready = GetReceiveCodec(codec) == 0 && codec.payload_type == decoder_type;
  if (!is_ready && InitializeDecoder(decoder_type) != 0) return -1;

  const int result =
      coding_->IncomingPayload(payload, static_cast<uint8_t>(payload_type), timestamp, sequence_number);
  if (result >= 0) return result;
  engine_.SetLastError(kCodingModuleError, kTraceWarning,
                       "AudioPlayer::PushPacket unable to push packet to the ACM");
  return -1;
}

int AudioPlayer::InitializeDecoder(int payload_type) {
  CodecInst codec;
  for (int i = 0; i < AudioCodingModule::NumberOfCodecs(); ++i) {
    if (AudioCodingModule::Codec(i, &codec) != 0 || codec.payload_type != payload_type) continue;
    return coding_->RegisterReceiveCodec(codec);
  }
  return -1;
}

int AudioPlayer::PullFrame(AudioFrame& frame) {
  last_pull_ms_ = TickTime::Milliseconds();
  pushes_since_pull_ = 0;
  const int sample_rate_hz = frame.sample_rate_hz_;
  const int result = coding_->PlayoutData10Ms(sample_rate_hz, &frame);
  if (result != 0) SetSilence(frame, sample_rate_hz, 1);
  if (!MeasureDepth()) return -1;

  if (neteq_ != nullptr) {
    const int64_t times[] = {last_pull_ms_, last_pull_ms_};
    const uint16_t sequence_number = 0;
    neteq_->GetJitterStatisticsByPkt(uid_, times, &sequence_number);
  }
  if (++period_.pulls == kPullsPerReport) {
    const int frequency = coding_->PlayoutFrequency();
    Report(frequency > 0 ? frequency : sample_rate_hz);
    period_ = {};
  }
  return result;
}

bool AudioPlayer::MeasureDepth() {
  uint32_t packets = 0;
  if (coding_->PacketInJitter(&packets) != 0) return false;
  if (packets == 0) return true;
  uint32_t depth = 0;
  if (coding_->MaxDelayInJitter(&depth) != 0) return false;
  period_.max_depth = std::max(period_.max_depth, depth);
  period_.depth_count += depth > 0 ? 1 : 0;
  period_.depth_sum += depth;
  return true;
}

void AudioPlayer::Report(int frequency) {
  mean_delay_ms_ =
      period_.depth_count == 0 ? 0 : Milliseconds(period_.depth_sum / period_.depth_count, frequency);
  if (neteq_ == nullptr) return;

  uint32_t first = 0;
  uint32_t last = 0;
  if (coding_->MaxMinSeqNumber(&last, &first) != 0) first = last = UINT32_MAX;
  ACMNetworkStatistics network;
  coding_->NetworkStatistics(&network);
  const uint32_t max_depth = period_.depth_count < kMinDepths ? 0 : period_.max_depth;
  ChENetEQ::JitterStatistics statistics{
      {.lostFrames = network.lost_frames,
       .maxBufferMs = static_cast<uint32_t>(Milliseconds(max_depth, frequency)),
       .longestLossBurst = network.longest_loss_burst,
       .firstSequence = first,
       .lastSequence = last,
       .missingRedundantFrames = network.redundant_frames_missing,
       .distinctPackets = network.distinct_packets,
       .insertedPackets = network.inserted_packets,
       .latePackets = network.late_packets,
       .decodeCalls = network.decode_calls,
       .decodeCallsWithOutput = static_cast<uint16_t>(network.decode_calls_with_output),
       .longLossBursts = network.long_loss_bursts,
       .longLossBurstsMs = network.long_loss_bursts_ms}};
  const auto percent = [](uint16_t rate_Q14) { return static_cast<uint16_t>(rate_Q14 / 163.84); };
  statistics.mean_buffer_ms = mean_delay_ms_;
  statistics.packet_loss_percent = percent(network.packet_loss_rate);
  statistics.expand_rate = network.redundant_frames_missing;
  statistics.preemptive_percent = percent(network.preemptive_rate);
  statistics.accelerate_percent = percent(network.accelerate_rate);
  statistics.mean_waiting_ms = network.mean_waiting_time_ms;
  statistics.median_waiting_ms = network.median_waiting_time_ms;
  statistics.min_waiting_ms = network.min_waiting_time_ms;
  statistics.max_waiting_ms = network.max_waiting_time_ms;
  neteq_->GetJitterStatistics(uid_, statistics);
}

bool AudioPlayer::Expire() const {
  const int64_t now_ms = TickTime::Milliseconds();
  return now_ms - last_received_ms_ > kExpiryMs || now_ms - last_pull_ms_ > kMaxStandstillMs;
}

// A packet that was sent again may be old too. But a new call counts from 0, and began in the pause or just
// before it.
bool AudioPlayer::IsFromNewCall(uint32_t timestamp) const {
  const int32_t second = coding_->PlayoutFrequency();  // a packet may repeat frames of before the pause
  const int64_t pause_ms = TickTime::Milliseconds() - last_received_ms_;
  const bool is_beginning = timestamp < (pause_ms + 1000) * kMaxTimestampsPerMs;
  return pause_ms > kMinAbsenceMs && is_beginning &&
         static_cast<int32_t>(last_timestamp_ - timestamp) > second;
}

float AudioPlayer::GetBackgroundNoise() const {
  return std::exp((static_cast<float>(background_noise_) - 1) / kNoiseBytesPerFactorE);
}

int AudioPlayer::SetOriginalPackSize(int samples, int frames, int interleave) {
  const std::tuple pack_size(samples, frames, interleave);
  if (samples <= 0 || pack_size == pack_size_) return 0;
  pack_size_ = pack_size;
  return coding_->SetOriginalPackSize(samples, frames, interleave);
}

}  // namespace VoctaRTC
