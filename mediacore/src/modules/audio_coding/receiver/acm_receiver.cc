/*
 * Takes RTP packets in at one end and hands out frames of 10 ms at the other, with NetEq between
 * them. A packet's payload type is looked up among the registered codecs, then the packet is noted
 * for NACK and the initial delay, and goes to NetEq after the sync packets that fill a gap. On the
 * way out the sound may be widened from 8 to 16 kHz, is resampled to the wanted rate and gets its
 * labels. The last audio codec links both ways, because it sets the rate at which timestamps
 * count. lock_ guards this state and is taken again by methods that already hold it, so it must be
 * recursive.
 */
#include "modules/audio_coding/receiver/acm_receiver.h"

#include <algorithm>
#include <mutex>
#include <numeric>

#include "modules/audio_coding/bandwidth_extension/acm_bwe.h"
#include "modules/audio_coding/receiver/recap.h"
#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC::acm2 {
namespace {

constexpr int32_t kNackThresholdPackets = 2;
constexpr uint32_t kLatePacketThreshold = 5;
constexpr int32_t kMaxInitialDelayMs = 10000;
constexpr uint8_t kPayloadTypeMask = 0x7F;  // bit 7 marks the copy at a low bit rate

// Looked up once at start-up and used directly as an index into decoders_, so the codec table must
// contain this row.
const int32_t kRedId = ACMCodecDB::CodecId("red", 8000, 1, -1);

// The ids are rows of the codec table, so this range has to follow when rows before or among them
// are added or moved.
bool IsComfortNoise(int32_t codec_id) { return codec_id >= 8 && codec_id <= 10; }

// What the codec's RTP timestamps count in a second: its samples, but G.722's only half of them.
int32_t TimestampRate(int32_t codec_id) {
  const NetEqDecoder kind = ACMCodecDB::NetEQDecoders()[codec_id];
  const int32_t sample_rate_hz = ACMCodecDB::CodecFreq(codec_id);
  // A G.722 row of 16000 Hz thus counts 8000 in a second, while a PCM row of 16000 Hz counts
  // 16000.
  return kind == kNetEqG722 || kind == kNetEqG722_2ch ? sample_rate_hz / 2 : sample_rate_hz;
}

struct PlayoutModes {
  AudioPlayoutMode audio;
  NetEqPlayoutMode neteq;
};
// Read in both directions: SetPlayoutMode searches by the first column, PlayoutMode by the second.
// PlayoutMode dereferences what it finds, so each mode that NetEq can report needs a row.
constexpr PlayoutModes kPlayoutModes[] = {
    {kAudioPlayoutVoice, kPlayoutOn},
    {kAudioPlayoutFax, kPlayoutFax},
    {kAudioPlayoutStreaming, kPlayoutStreaming},
    {kAudioPlayoutOff, kPlayoutOff},
};

// Sorts the times.
void SetWaitingTimes(std::vector<int>& times, ACMNetworkStatistics* statistics) {
  // Without times the four fields keep their values, which NetworkStatistics has just reset by
  // assigning the whole struct.
  if (times.empty()) return;
  std::ranges::sort(times);
  // With 10, 20, 40 and 70 the middle is 2, so the median is (20 + 40) / 2 = 30 and the mean 35.
  // Fractions are cut off: 10 and 25 give 17 for both.
  const size_t middle = times.size() / 2;
  statistics->mean_waiting_time_ms = static_cast<int32_t>(std::accumulate(times.begin(), times.end(), 0.0) /
                                                          static_cast<double>(times.size()));
  statistics->median_waiting_time_ms =
      times.size() % 2 == 1 ? times[middle] : (times[middle - 1] + times[middle]) / 2;
  statistics->min_waiting_time_ms = times.front();
  statistics->max_waiting_time_ms = times.back();
}

}  // namespace

// Keeps a reference to the clock, which must therefore be set in the config and outlive the
// receiver.
AcmReceiver::AcmReceiver(const AudioCodingModule::Config& config)
    : id_(config.id),
      clock_(*config.clock),
      current_sample_rate_hz_(config.neteq.sample_rate_hz),
      bwe_(std::make_unique<AcmBwe>()),
      neteq_(NetEq::Create(config.neteq, *config.clock, Recap::Create)) {
  // Brings NetEq in line with vad_enabled_, which starts as true.
  neteq_->EnableVad();
}

// Defined here because the header only declares AcmBwe, and unique_ptr needs the complete type to
// delete it.
AcmReceiver::~AcmReceiver() = default;

void AcmReceiver::set_id(int32_t id) {
  const std::scoped_lock lock(lock_);
  id_ = id;
}

// ---- Codecs

int32_t AcmReceiver::AddCodec(int32_t codec_id, uint8_t payload_type, int32_t channels,
                              AudioDecoder* decoder) {
  // The id indexes the table and decoders_ unchecked, so it must be a valid row. Opus has one row
  // for mono and stereo, and the channels decide which kind NetEq gets.
  NetEqDecoder kind = ACMCodecDB::NetEQDecoders()[codec_id];
  if (kind == kNetEqOpus && channels == 2) kind = kNetEqOpus2ch;

  const std::scoped_lock lock(lock_);
  std::optional<Decoder>& entry = decoders_[codec_id];
  if (entry) {
    // Repeating a registration changes nothing, whatever decoder is passed. A different payload
    // type or channel count first takes the old registration out of NetEq; if that fails, the
    // entry stays, since NetEq still has it.
    if (entry->payload_type == payload_type && entry->channels == channels) return 0;
    if (neteq_->RemovePayloadType(entry->payload_type) != 0) {
      VRTC_LOG(kLogError) << "AddCodec: Cannot remover payload " << int{entry->payload_type};
      return -1;
    }
  }
  const int result = decoder != nullptr ? neteq_->RegisterExternalDecoder(decoder, kind, payload_type)
                                        : neteq_->RegisterPayloadType(kind, payload_type);
  if (result != 0) {
    VRTC_LOG(kLogError) << "\"AcmReceiver::AddCodec\" failed: acm_codec_id=" << codec_id
                        << ", payload_type=" << int{payload_type} << ", channels=" << channels;
    // The old payload type is already gone from NetEq, so an entry left here would name a decoder
    // that no longer exists. When Opus moves from 111 to 120 and 120 is refused, neither remains.
    Forget(codec_id);
    return -1;
  }
  entry = {payload_type, channels};
  return 0;
}

int32_t AcmReceiver::RemoveCodec(uint8_t payload_type) {
  const std::scoped_lock lock(lock_);
  const int32_t codec_id = PayloadType2CodecIndex(payload_type);
  // An unknown payload type counts as removed.
  if (codec_id < 0) return 0;
  if (neteq_->RemovePayloadType(payload_type) != 0) {
    VRTC_LOG(kLogError) << "\"AcmReceiver::RemoveCodec\" failed: payload_type=" << int{payload_type};
    return -1;
  }
  Forget(codec_id);
  return 0;
}

// Keeps the rule that last_audio_codec_id_ is either -1 or a registered row. CodecOf, InsertPacket
// and GetSilence read the entry of that row without asking whether it's there. The caller holds
// lock_.
void AcmReceiver::Forget(int32_t codec_id) {
  decoders_[codec_id].reset();
  if (last_audio_codec_id_ == codec_id) last_audio_codec_id_ = -1;
}

int32_t AcmReceiver::RemoveAllCodecs() {
  const std::scoped_lock lock(lock_);
  int32_t result = 0;
  // A failure doesn't stop the loop: that codec keeps its entry, the others still go, and the
  // result is -1. The last audio codec is forgotten in either case.
  for (std::optional<Decoder>& entry : decoders_) {
    if (!entry) continue;
    if (neteq_->RemovePayloadType(entry->payload_type) == 0) {
      entry.reset();
    } else {
      VRTC_LOG(kLogError) << "RemoveAllCodecs: Cannot remove payload " << int{entry->payload_type};
      result = -1;
    }
  }
  last_audio_codec_id_ = -1;
  return result;
}

// Returns -1 if no codec has the payload type, or else the lowest row that has it. It locks for
// callers from outside; inside the class it's mostly called with lock_ already held.
int32_t AcmReceiver::PayloadType2CodecIndex(uint8_t payload_type) const {
  const std::scoped_lock lock(lock_);
  const auto entry = std::ranges::find_if(
      decoders_, [&](const auto& it) { return it.has_value() && it->payload_type == payload_type; });
  return entry == decoders_.end() ? -1 : static_cast<int32_t>(entry - decoders_.begin());
}

// The table's row, as it was registered.
CodecInst AcmReceiver::CodecOf(int32_t codec_id) const {
  // The entry is dereferenced unchecked, so the row must be registered and the caller must hold
  // lock_. The payload type and the channels come from the registration, the rest from the table.
  CodecInst codec;
  ACMCodecDB::Codec(codec_id, &codec);
  codec.payload_type = decoders_[codec_id]->payload_type;
  codec.channels = decoders_[codec_id]->channels;
  return codec;
}

int32_t AcmReceiver::DecoderByPayloadType(uint8_t payload_type, CodecInst* codec) const {
  const std::scoped_lock lock(lock_);
  const int32_t codec_id = PayloadType2CodecIndex(payload_type);
  if (codec_id < 0) {
    VRTC_LOG(kLogError) << "\"AcmReceiver::DecoderByPayloadType\" failed: payload_type=" << int{payload_type};
    return -1;
  }
  *codec = CodecOf(codec_id);
  return 0;
}

int32_t AcmReceiver::RedPayloadType() const {
  const std::scoped_lock lock(lock_);
  if (decoders_[kRedId]) return decoders_[kRedId]->payload_type;
  VRTC_LOG(kLogWarning) << "RedPayloadType: RED is not registered.";
  return -1;
}

int32_t AcmReceiver::last_audio_codec_id() const {
  const std::scoped_lock lock(lock_);
  return last_audio_codec_id_;
}

int32_t AcmReceiver::last_audio_payload_type() const {
  const std::scoped_lock lock(lock_);
  return last_audio_codec_id_ < 0 ? -1 : decoders_[last_audio_codec_id_]->payload_type;
}

int32_t AcmReceiver::LastAudioCodec(CodecInst* codec) const {
  const std::scoped_lock lock(lock_);
  if (last_audio_codec_id_ < 0) return -1;
  *codec = CodecOf(last_audio_codec_id_);
  return 0;
}

// ---- Sound in

// Runs on past 32 bits without a jump.
uint32_t AcmReceiver::NowInTimestamp(int32_t timestamp_rate) const {
  // Cutting the milliseconds to 32 bits before multiplying leaves the same low 32 bits as cutting
  // afterwards. At 16000 Hz a millisecond counts 16: 268435455 ms give 4294967280 and the next one
  // gives 0, which is again a step of 16 modulo 2^32.
  return static_cast<uint32_t>(clock_.TimeInMilliseconds()) * static_cast<uint32_t>(timestamp_rate / 1000);
}

// A redundant payload belongs to the codec that its first block names.
int32_t AcmReceiver::RtpHeaderToCodecIndex(uint8_t payload_type, std::span<const uint8_t> payload) const {
  // The low seven bits of the first byte hold the block's payload type: 0xEF gives 0x6F, which is
  // 111. An empty redundant payload names no codec and is refused like an unregistered one. The
  // caller holds lock_.
  if (decoders_[kRedId] && decoders_[kRedId]->payload_type == payload_type) {
    if (payload.empty()) return -1;
    payload_type = payload[0] & kPayloadTypeMask;
  }
  return PayloadType2CodecIndex(payload_type);
}

int32_t AcmReceiver::InsertPacket(const RTPHeader& header, std::span<const uint8_t> payload) {
  uint32_t receive_timestamp;
  // Filled only while there is an initial delay, so a fresh stream must ask for zero packets.
  InitialDelayManager::SyncStream missing;
  {
    const std::scoped_lock lock(lock_);
    // The mask serves the lookup only; NetEq gets the header unchanged.
    const uint8_t payload_type = header.payload_type & kPayloadTypeMask;
    const int32_t codec_id = RtpHeaderToCodecIndex(payload_type, payload);
    if (codec_id < 0) {
      VRTC_LOG(kLogError) << "InsertPacket: Payload-type " << int{payload_type} << " is not registered.";
      return -1;
    }
    const bool comfort_noise = IsComfortNoise(codec_id);
    // Noise comes between the packets of a codec and counts as it does.
    const int32_t timestamp_rate =
        TimestampRate(comfort_noise && last_audio_codec_id_ >= 0 ? last_audio_codec_id_ : codec_id);
    receive_timestamp = NowInTimestamp(timestamp_rate);

    // There is no comfort noise in stereo.
    if (comfort_noise && last_audio_codec_id_ >= 0 && decoders_[last_audio_codec_id_]->channels > 1) return 0;
    // Noise doesn't replace the last codec, so going from speech to noise and back to the same
    // codec is no switch and keeps the NACK list. The first sound of all is a switch from -1, and
    // this is how a NACK list that was enabled before it learns its rate.
    const bool new_codec = !comfort_noise && codec_id != last_audio_codec_id_;
    if (new_codec) {
      last_audio_codec_id_ = codec_id;
      if (nack_) {
        nack_->Reset();
        nack_->UpdateSampleRate(timestamp_rate);
      }
    }
    if (nack_) nack_->UpdateLastReceivedPacket(header.sequence_number, header.timestamp);
    if (initial_delay_) {
      initial_delay_->UpdateLastReceivedPacket(
          header, receive_timestamp,
          comfort_noise ? InitialDelayManager::kCngPacket : InitialDelayManager::kAudioPacket, new_codec,
          timestamp_rate, &missing);
    }
  }
  // The sync packets go in before the packet itself. From here on lock_ is free, so that other
  // threads needn't wait while NetEq takes the packets.
  InsertStreamOfSyncPackets(missing);

  const int result = neteq_->InsertPacket(header, payload, receive_timestamp);
  if (result < 0) {
    VRTC_LOG(kLogError) << "\"AcmReceiver::InsertPacket\" failed: header->payloadType="
                        << int{header.payload_type} << " Failed to insert packet";
    return -1;
  }
  return result;
}

// The stream is a copy, so it can be advanced in place. With three packets, a step of 320 and
// sequence number 10, NetEq gets 10, 11 and 12 at timestamps t, t + 320 and t + 640, and the
// receive times move by the same steps.
void AcmReceiver::InsertStreamOfSyncPackets(InitialDelayManager::SyncStream stream) {
  for (uint32_t i = 0; i < stream.num_sync_packets; ++i) {
    neteq_->InsertSyncPacket(stream.rtp_info, stream.receive_timestamp);
    ++stream.rtp_info.sequence_number;
    stream.rtp_info.timestamp += stream.timestamp_step;
    stream.receive_timestamp += stream.timestamp_step;
  }
}

// Empties NetEq alone: the NACK list, the initial delay and the last audio codec stay as they are.
void AcmReceiver::FlushBuffers() { neteq_->FlushBuffers(); }

// ---- Sound out

int32_t AcmReceiver::GetAudio(int32_t desired_hz, AudioFrame* frame) {
  bool silence = false;
  InitialDelayManager::SyncStream late;
  {
    const std::scoped_lock lock(lock_);
    if (initial_delay_) {
      silence = GetSilence(desired_hz, frame);
      // Before the first sound there is no codec whose rate could express the present time.
      if (last_audio_codec_id_ >= 0) {
        initial_delay_->LatePackets(NowInTimestamp(TimestampRate(last_audio_codec_id_)), &late);
      }
    }
  }
  InsertStreamOfSyncPackets(late);
  // While the delay is being built up NetEq isn't asked for sound, so what arrives stays in its
  // buffer. The late packets are filled in even then.
  if (silence) return 0;

  int samples_per_channel = 0;
  int channels = 0;
  NetEqOutputType type = kOutputNormal;
  // audio_buffer_ is filled without lock_, so only one thread at a time may call this method.
  if (neteq_->GetAudio(audio_buffer_, &samples_per_channel, &channels, &type) != 0) {
    VRTC_LOG(kLogError) << "\"AcmReceiver::GetAudio\" failed NetEq Failed.";
    return -1;
  }

  const std::scoped_lock lock(lock_);
  int sequence_number;
  uint32_t timestamp;
  if (nack_ && neteq_->DecodedRtpInfo(&sequence_number, &timestamp) == 0) {
    nack_->UpdateLastDecodedPacket(static_cast<uint16_t>(sequence_number), timestamp);
  }

  // NetEq delivers 10 ms at a time, so 80 samples mean 8000 Hz and 480 mean 48000 Hz.
  current_sample_rate_hz_ = samples_per_channel * 100;
  std::span<const int16_t> samples(audio_buffer_.data(), static_cast<size_t>(samples_per_channel * channels));
  // Both arrays live outside the branch because samples may point into widened until Deliver has
  // read it.
  std::array<int16_t, AcmBwe::kFrame> resampled;
  std::array<int16_t, AcmBwe::kFrame> widened;
  if (bwe_enabled_ && current_sample_rate_hz_ == 8000 && channels == 1) {
    bwe_->BWE_Resample8k_16k(samples, resampled);
    bwe_->BWE_Extention8k_16k(resampled, widened);
    samples = widened;
    // Deliver resamples from this rate; with 8000 left in place it would take the widened block
    // for twice its duration.
    current_sample_rate_hz_ = 16000;
  }

  if (Deliver(samples, channels, desired_hz, frame) != 0) return -1;
  SetAudioFrameActivityAndType(type, frame);
  // Stored only after the labels are set, because a concealed frame takes over the activity of the
  // frame before it.
  previous_audio_activity_ = frame->vad_activity_;
  call_statistics_.DecodedByNetEq(frame->speech_type_);
  frame->timestamp_ =
      GetPlayoutTimestamp(&timestamp) ? timestamp - static_cast<uint32_t>(frame->samples_per_channel_) : 0;
  return 0;
}

int32_t AcmReceiver::Deliver(std::span<const int16_t> samples, int32_t channels, int32_t desired_hz,
                             AudioFrame* frame) {
  // -1 asks for the sound at the rate it has now.
  if (desired_hz == -1) desired_hz = current_sample_rate_hz_;
  const int32_t samples_per_channel =
      resampler_.Resample10Msec(samples, current_sample_rate_hz_, desired_hz, channels, frame->data_);
  // On failure the frame's format fields keep their old values.
  if (samples_per_channel < 0) {
    VRTC_LOG(kLogError) << "\"AcmReceiver::GetAudio\" failed Resampler Failed.";
    return -1;
  }
  frame->num_channels_ = channels;
  frame->samples_per_channel_ = samples_per_channel;
  frame->sample_rate_hz_ = samples_per_channel * 100;
  return 0;
}

void AcmReceiver::SetAudioFrameActivityAndType(NetEqOutputType type, AudioFrame* frame) const {
  struct Label {
    AudioFrame::SpeechType speech_type;
    AudioFrame::VADActivity activity;
  };
  // Indexed by NetEqOutputType, so the rows must stand in the order of its values. Concealment
  // says nothing about speech by itself: a loss after an active frame stays active, one during
  // silence stays passive.
  const Label labels[] = {
      {AudioFrame::kNormalSpeech, AudioFrame::kVadActive},
      {AudioFrame::kConcealment, previous_audio_activity_},
      {AudioFrame::kComfortNoise, AudioFrame::kVadPassive},
      {AudioFrame::kConcealmentIntoComfortNoise, AudioFrame::kVadPassive},
      {AudioFrame::kNormalSpeech, AudioFrame::kVadPassive},
  };
  frame->speech_type_ = labels[type].speech_type;
  frame->vad_activity_ = vad_enabled_ ? labels[type].activity : AudioFrame::kVadUnknown;
  if (type == kOutputPassive && !vad_enabled_) {
    VRTC_LOG(kLogWarning) << "SetAudioFrameActivityAndType: Post-decoding VAD is disabled but output is "
                             "labeled VAD-passive";
  }
}

// Fills the frame as long as the initial delay is being built up.
bool AcmReceiver::GetSilence(int32_t desired_hz, AudioFrame* frame) {
  // The caller holds lock_ and has checked that there is an initial delay. False sends GetAudio on
  // to NetEq.
  if (!initial_delay_->buffering()) return false;
  int packets;
  int max_packets;
  neteq_->PacketBufferStatistics(&packets, &max_packets);
  // Ends the build-up early when the packet buffer is nearly full, since waiting longer would make
  // it overflow. With room for 50 packets, 46 are enough.
  if (static_cast<float>(packets) > 0.9f * static_cast<float>(max_packets)) {
    initial_delay_->DisableBuffering();
    return false;
  }

  call_statistics_.DecodedBySilenceGenerator();
  // Before the first sound the silence is mono, at the rate of the last output or of the config.
  // Later it takes the codec's channels and rate, so that the format doesn't change when speech
  // begins.
  frame->num_channels_ = 1;
  if (last_audio_codec_id_ >= 0) {
    current_sample_rate_hz_ = ACMCodecDB::CodecFreq(last_audio_codec_id_);
    frame->num_channels_ = decoders_[last_audio_codec_id_]->channels;
  }
  frame->sample_rate_hz_ = desired_hz > 0 ? desired_hz : current_sample_rate_hz_;
  frame->samples_per_channel_ = frame->sample_rate_hz_ / 100;
  frame->speech_type_ = AudioFrame::kComfortNoise;
  frame->vad_activity_ = AudioFrame::kVadPassive;
  // The count covers all channels: at 48000 Hz in stereo that's 480 * 2 = 960 zeros.
  std::fill_n(frame->data_, frame->samples_per_channel_ * frame->num_channels_, int16_t{0});
  return true;
}

int32_t AcmReceiver::current_sample_rate_hz() const {
  const std::scoped_lock lock(lock_);
  return current_sample_rate_hz_;
}

bool AcmReceiver::GetPlayoutTimestamp(uint32_t* timestamp) const {
  const std::scoped_lock lock(lock_);
  // The initial delay answers first, and NetEq is asked only if there is none or it has no
  // timestamp to give.
  return (initial_delay_ && initial_delay_->GetPlayoutTimestamp(timestamp)) ||
         neteq_->GetPlayoutTimestamp(timestamp);
}

// ---- Settings

int32_t AcmReceiver::SetMinimumDelay(int32_t ms) {
  if (neteq_->SetMinimumDelay(ms)) return 0;
  VRTC_LOG(kLogError) << "\"AcmReceiver::SetExtraDelay\" failed: delay_ms=" << ms;
  return -1;
}

int32_t AcmReceiver::SetMaximumDelay(int32_t ms) {
  if (neteq_->SetMaximumDelay(ms)) return 0;
  VRTC_LOG(kLogError) << "\"AcmReceiver::SetExtraDelay\" failed: delay_ms=" << ms;
  return -1;
}

int32_t AcmReceiver::SetInitialDelay(int32_t ms) {
  if (ms < 0 || ms > kMaxInitialDelayMs) return -1;
  const std::scoped_lock lock(lock_);
  if (ms == 0) {
    ResetInitialDelay();
    return 0;
  }
  // Once packets have been buffered the delay can't be changed, only switched off with 0.
  if (initial_delay_ && initial_delay_->PacketBuffered()) return -1;
  // NetEq gets the same minimum, so that it doesn't shrink the delay again after the build-up. If
  // it refuses, an earlier initial delay stays in force.
  if (!neteq_->SetMinimumDelay(ms)) return -1;
  initial_delay_.emplace(ms, kLatePacketThreshold);
  return 0;
}

void AcmReceiver::ResetInitialDelay() {
  const std::scoped_lock lock(lock_);
  initial_delay_.reset();
  // This is the same setting that SetMinimumDelay writes, so a minimum set there is lost too.
  neteq_->SetMinimumDelay(0);
}

int32_t AcmReceiver::SetAudioRouting(int32_t routing) { return neteq_->SetAudioRouting(routing) ? 0 : -1; }

int32_t AcmReceiver::SetExternalJitterInfo(int32_t jitter_ms, bool flagged) {
  if (neteq_->SetExternalJitterInfo(jitter_ms, flagged)) return 0;
  VRTC_LOG(kLogWarning) << "\"AcmReceiver::SetExternalJitterInfo\" failed: delay_ms=" << jitter_ms;
  return -1;
}

int32_t AcmReceiver::LeastRequiredDelayMs() const { return neteq_->LeastRequiredDelayMs(); }

void AcmReceiver::SetPlayoutMode(AudioPlayoutMode mode) {
  const auto* const row = std::ranges::find(kPlayoutModes, mode, &PlayoutModes::audio);
  // A mode without a row falls back to kPlayoutOn.
  neteq_->SetPlayoutMode(row == std::end(kPlayoutModes) ? kPlayoutOn : row->neteq);
}

AudioPlayoutMode AcmReceiver::PlayoutMode() const {
  return std::ranges::find(kPlayoutModes, neteq_->PlayoutMode(), &PlayoutModes::neteq)->audio;
}

void AcmReceiver::EnableVad() {
  neteq_->EnableVad();
  const std::scoped_lock lock(lock_);
  vad_enabled_ = true;
}

void AcmReceiver::DisableVad() {
  neteq_->DisableVad();
  const std::scoped_lock lock(lock_);
  vad_enabled_ = false;
}

int32_t AcmReceiver::EnableNack(size_t max_list_size) {
  if (max_list_size == 0 || max_list_size > Nack::kNackListSizeLimit) return -1;
  const std::scoped_lock lock(lock_);
  // Enabling it again keeps the existing list and changes only its maximum size.
  if (!nack_) {
    nack_ = Nack::Create(kNackThresholdPackets);
    // Without a codec the rate is still unknown; InsertPacket sets it with the first sound.
    if (last_audio_codec_id_ >= 0) nack_->UpdateSampleRate(TimestampRate(last_audio_codec_id_));
  }
  return nack_->SetMaxNackListSize(max_list_size);
}

void AcmReceiver::DisableNack() {
  const std::scoped_lock lock(lock_);
  nack_.reset();
}

std::vector<uint16_t> AcmReceiver::GetNackList(int32_t round_trip_ms) const {
  const std::scoped_lock lock(lock_);
  // A negative time gives an empty list, as does NACK being off, so the caller can't tell these
  // from having nothing to resend.
  if (round_trip_ms < 0) {
    Trace::Add(kTraceWarning, kTraceAudioCoding, id_,
               "GetNackList: round trip time cannot be negative. round_trip_time_ms=%d", round_trip_ms);
    return {};
  }
  return nack_ ? nack_->GetNackList(round_trip_ms) : std::vector<uint16_t>();
}

// ---- Reports

void AcmReceiver::NetworkStatistics(ACMNetworkStatistics* statistics) {
  NetEqNetworkStatistics neteq;
  neteq_->NetworkStatistics(&neteq);
  *statistics = {
      .current_buffer_size_ms = neteq.current_buffer_size_ms,
      .preferred_buffer_size_ms = neteq.preferred_buffer_size_ms,
      .jitter_peaks_found = neteq.jitter_peaks_found != 0,
      .packet_loss_rate = neteq.packet_loss_rate,
      .in_time_share = neteq.in_time_packet_share,
      .redundant_frames_missing = neteq.redundant_frames_missing,
      .preemptive_rate = neteq.preemptive_rate,
      .accelerate_rate = neteq.accelerate_rate,
      .clock_drift = neteq.clock_drift_ppm,
      .added_zero_samples = neteq.added_zero_samples,
      .lost_frames = neteq.lost_frames,
      .longest_loss_burst = neteq.longest_loss_burst,
      .long_loss_bursts = neteq.long_bursts,
      .long_loss_bursts_ms = neteq.long_burst_time_ms,
      .distinct_packets = neteq.distinct_packets_received,
      .inserted_packets = neteq.packets_inserted,
      .late_packets = neteq.late_packets_inserted,
      .decode_calls = neteq.decode_calls,
      .decode_calls_with_output = neteq.decode_calls_with_output,
  };
  // Has to come after the assignment above, which would wipe out the waiting times.
  std::vector<int> waiting_times;
  neteq_->WaitingTimes(&waiting_times);
  SetWaitingTimes(waiting_times, statistics);
}

void AcmReceiver::GetDecodingCallStatistics(AudioDecodingCallStats* statistics) const {
  const std::scoped_lock lock(lock_);
  *statistics = call_statistics_.GetDecodingStatistics();
}

}  // namespace VoctaRTC::acm2
