/*
 * Queues 10 ms blocks of interleaved samples and turns them into payloads, one frame at a time.
 * Blocks enter through Add10MsData. Encode looks at the oldest frame, asks the VAD about it, hands
 * it to the derived InternalEncode or, when it is silent and DTX is on, to EncodeNoise, and lets
 * Consume drop what was used. InitEncoder has to succeed first, since block and frame sizes come
 * from params_. The methods that share this state take codec_lock_, and the Safe variants and
 * private helpers rely on it being held. samples_ and timestamps_ must change together, or the
 * timestamps drift away from the sound.
 */
#include "modules/audio_coding/codecs/acm_generic_codec.h"

#include <strings.h>

#include <algorithm>
#include <mutex>
#include <shared_mutex>

#include "codecs/cng/vrtc_cng.h"
#include "common_audio/vad/vrtc_vad.h"
#include "modules/audio_coding/codecs/acm_codec_database.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC::acm2 {
namespace {

constexpr int16_t kSidIntervalMs = 100;
constexpr int16_t kNoiseOrder = 8;

// VAD takes 10, 20 or 30 ms: longer frames come in two parts.
size_t FirstVadPart(size_t frame, size_t samples_per_10ms) {
  // At 16 kHz mono a block has 160 samples. A frame of 640 (40 ms) is split into 320 and 320, one
  // of 960 (60 ms) into 480 and 480, and one of 320 stays whole, which leaves an empty second
  // part.
  if (frame == 4 * samples_per_10ms) return frame / 2;
  return std::min(frame, 3 * samples_per_10ms);
}

VrtcACMEncodingType NoiseType(int frequency) {
  switch (frequency) {
    case 8000:
      return kEncodingDtxNb;
    case 16000:
      return kEncodingDtxWb;
    case 32000:
      return kEncodingDtxSwb;
    // Every rate not named above ends up here, not just 48 kHz.
    default:
      return kEncodingDtxFb;
  }
}

// Opus knows best what to do with silence. AAC holds the end of each utterance back, which a pause in sending
// would cut off. Stereo has no VAD.
bool RefusesVad(const CodecInst& codec) {
  constexpr const char* kNames[] = {"OPUS", "OPUSSWB", "OPUSFB", "AACLC", "HWAAC", "HEAAC"};
  return codec.channels == 2 ||
         std::ranges::any_of(kNames, [&](const char* name) { return strcasecmp(codec.name, name) == 0; });
}

CodecInst Row(int32_t codec_id) {
  CodecInst codec;
  ACMCodecDB::Codec(codec_id, &codec);
  return codec;
}

}  // namespace

// unique_ptr calls these two for non-null pointers only, so they need no test.
void ACMGenericCodec::FreeVad::operator()(VrtcVadInst* vad) const { VrtcVad_Free(vad); }
void ACMGenericCodec::FreeCng::operator()(CngEncoderInst* encoder) const { VrtcCng_FreeEnc(encoder); }

ACMGenericCodec::ACMGenericCodec(int32_t codec_id)
    : codec_id_(codec_id), codec_(Row(codec_id)), codec_lock_(RWLockWrapper::CreateRWLock()) {}

// InternalDestructEncoder isn't called from here: the derived part is already gone by now, so a
// derived class has to free its own encoder.
ACMGenericCodec::~ACMGenericCodec() = default;

int32_t ACMGenericCodec::Fail(const char* message) const {
  // The text goes through "%s", so a percent sign in a message does no harm. trace_id_ is atomic
  // because SetUniqueID writes it without the lock.
  Trace::Add(kTraceError, kTraceAudioCoding, trace_id_, "%s", message);
  return -1;
}

int32_t ACMGenericCodec::InitEncoder(VrtcACMCodecParams* params, bool force) {
  const std::scoped_lock lock(*codec_lock_);
  return InitEncoderSafe(params, force);
}

int32_t ACMGenericCodec::InitEncoderSafe(VrtcACMCodecParams* params, bool force) {
  int32_t mirror_id;
  if (ACMCodecDB::CodecNumber(params->codec, &mirror_id) != codec_id_) {
    return Fail("InitEncoderSafe: current codec is not the same as the one given by codec_params");
  }
  if (encoder_ready_ && !force) return 0;
  // From here until the end of a successful initialisation the encoder counts as not ready, so
  // after a failure Encode refuses to run.
  encoder_ready_ = false;
  if (!encoder_exists_) {
    if (InternalCreateEncoder() < 0) {
      Fail("CreateEncoder: error in internal create encoder");
      return Fail("InitEncoderSafe: cannot create encoder");
    }
    encoder_exists_ = true;
  }
  if (InternalInitEncoder(*params) < 0) return Fail("InitEncoderSafe: error in init encoder");
  // This must come before the lines below: SamplesPer10Ms reads the channels from params_, and
  // SetVADSafe reads the codec from it.
  params_ = *params;
  encoder_ready_ = true;
  samples_.reserve(kBufferSamples);
  // One more than the whole blocks that fit, because the oldest block may be partly used. At 16
  // kHz mono 7680 samples are 48 blocks, but can touch 49.
  timestamps_.reserve(kBufferSamples / SamplesPer10Ms() + 1);
  ClearBuffers();
  return SetVADSafe(&params->dtx_on, &params->vad_on, params->vad_mode);
}

int32_t ACMGenericCodec::ResetEncoder() {
  const std::scoped_lock lock(*codec_lock_);
  if (!encoder_ready_) return 0;
  ClearBuffers();
  missed_samples_ = 0;
  if (InternalInitEncoder(params_) < 0) return Fail("ResetEncoderSafe: error in reset encoder");
  // The settings are noted before both are switched off. Switching off is what brings fresh
  // instances, since EnableDTX and EnableVAD keep those that exist.
  bool dtx_on = dtx_on_;
  bool vad_on = vad_ != nullptr;
  DisableDTX();
  DisableVAD();
  return SetVADSafe(&dtx_on, &vad_on, vad_mode_);
}

void ACMGenericCodec::DestructEncoder() {
  const std::scoped_lock lock(*codec_lock_);
  DisableVAD();
  vad_mode_ = kVadQuality;
  cng_encoder_.reset();
  dtx_on_ = false;
  InternalDestructEncoder();
  encoder_exists_ = false;
  encoder_ready_ = false;
}

void ACMGenericCodec::DestructEncoderInst(void* instance) {
  const std::scoped_lock lock(*codec_lock_);
  if (instance != nullptr) InternalDestructEncoderInst(instance);
}

bool ACMGenericCodec::EncoderInitialized() const {
  const std::shared_lock lock(*codec_lock_);
  return encoder_ready_;
}

int32_t ACMGenericCodec::EncoderParams(VrtcACMCodecParams* params) const {
  const std::shared_lock lock(*codec_lock_);
  if (!encoder_ready_) {
    params->codec = CodecInst{};
    return Fail("EncoderParamsSafe: error, encoder not initialized");
  }
  *params = params_;
  return 0;
}

// Needs no lock, as codec_ is const.
int32_t ACMGenericCodec::EncoderSampFreq(uint16_t* hz) const {
  *hz = static_cast<uint16_t>(codec_.frequency);
  return 0;
}

size_t ACMGenericCodec::SamplesPer10Ms() const {
  return static_cast<size_t>(codec_.frequency / 100 * params_.codec.channels);
}

size_t ACMGenericCodec::SamplesPerFrame() const {
  // packet_size counts one channel: 960 in stereo makes a frame of 1920 samples.
  return static_cast<size_t>(params_.codec.packet_size * params_.codec.channels);
}

void ACMGenericCodec::ClearBuffers() {
  samples_.clear();
  timestamps_.clear();
}

int32_t ACMGenericCodec::Add10MsData(uint32_t timestamp, std::span<const int16_t> samples) {
  const std::scoped_lock lock(*codec_lock_);
  return Add10MsDataSafe(timestamp, samples);
}

int32_t ACMGenericCodec::Add10MsDataSafe(uint32_t timestamp, std::span<const int16_t> samples) {
  if (samples.empty() || samples.size() != SamplesPer10Ms()) return -1;
  if (timestamp == previous_timestamp_) {
    // The last block can only be taken back while it is still whole in the queue. If Encode has
    // already used some of it, the new block is appended after it.
    const bool replace = samples_.size() >= samples.size();
    Trace::Add(kTraceDebug, kTraceAudioCoding, trace_id_, "Adding 10ms with previous timestamp, %s",
               replace ? "overwriting the previous 10ms" : "this will sound bad");
    if (replace) {
      samples_.resize(samples_.size() - samples.size());
      timestamps_.pop_back();
    }
  }
  previous_timestamp_ = timestamp;

  const size_t full = samples_.size() + samples.size();
  const size_t missed = full > kBufferSamples ? full - kBufferSamples : 0;
  // Making room before the insertion keeps the vector within its reserved size. With 7680 samples
  // queued, a block of 160 pushes out the 160 oldest and the result is -160.
  if (missed > 0) Consume(missed);
  missed_samples_ += static_cast<uint32_t>(missed);
  samples_.insert(samples_.end(), samples.begin(), samples.end());
  timestamps_.push_back(timestamp);
  return -static_cast<int32_t>(missed);
}

void ACMGenericCodec::Consume(size_t samples) {
  samples_.erase(samples_.begin(), samples_.begin() + static_cast<ptrdiff_t>(samples));
  // Rounded up, so that a partly used block keeps its timestamp. With blocks of 80, taking 100 of
  // 240 samples leaves 140, which touch two blocks, and so one of three timestamps goes. `samples`
  // must not exceed what is queued.
  const size_t blocks_left = (samples_.size() + SamplesPer10Ms() - 1) / SamplesPer10Ms();
  timestamps_.erase(timestamps_.begin(), timestamps_.end() - static_cast<ptrdiff_t>(blocks_left));
}

// A frame shorter than 10 ms may begin inside a block.
uint32_t ACMGenericCodec::FirstTimestamp() const {
  if (timestamps_.empty()) return 0;
  // What is missing from whole blocks was taken from the front. In the example of Consume, 2 * 80
  // - 140 = 20 samples are gone, so in mono the timestamp moves on by 20.
  const size_t used = timestamps_.size() * SamplesPer10Ms() - samples_.size();
  return timestamps_.front() + static_cast<uint32_t>(used / params_.codec.channels);
}

bool ACMGenericCodec::HasFrameToEncode() const {
  const std::shared_lock lock(*codec_lock_);
  return samples_.size() >= SamplesPerFrame();
}

uint32_t ACMGenericCodec::EarliestTimestamp() const {
  const std::shared_lock lock(*codec_lock_);
  return FirstTimestamp();
}

int32_t ACMGenericCodec::SamplesLeftToEncode() const {
  const std::shared_lock lock(*codec_lock_);
  // Without this test the unsigned subtraction below would wrap around once more than a frame is
  // queued.
  if (samples_.size() >= SamplesPerFrame()) return 0;
  return static_cast<int32_t>(SamplesPerFrame() - samples_.size()) / params_.codec.channels;
}

uint32_t ACMGenericCodec::NoMissedSamples() const {
  const std::shared_lock lock(*codec_lock_);
  return missed_samples_;
}

void ACMGenericCodec::ResetNoMissedSamples() {
  const std::scoped_lock lock(*codec_lock_);
  missed_samples_ = 0;
}

void ACMGenericCodec::IncreaseNoMissedSamples(int16_t samples) {
  const std::scoped_lock lock(*codec_lock_);
  missed_samples_ += static_cast<uint32_t>(samples);
}

int32_t ACMGenericCodec::Encode(std::span<uint8_t> payload, uint32_t* timestamp, VrtcACMEncodingType* type) {
  const std::scoped_lock lock(*codec_lock_);
  *timestamp = 0;
  *type = kEncodingNothing;
  if (!encoder_ready_) return Fail("EncodeSafe: error, basic coding sample block is negative");
  if (timestamps_.empty() || samples_.size() < SamplesPerFrame()) return 0;

  *timestamp = FirstTimestamp();
  // A view into samples_, not a copy, so Consume has to wait until the encoding is done.
  const auto frame = std::span<const int16_t>(samples_).first(SamplesPerFrame());
  const auto start = frame.first(FirstVadPart(frame.size(), SamplesPer10Ms()));
  // The VAD is asked first even if everything is to be sent, so that it hears this part in either
  // case. With VAD off, HasSpeech says true and no frame turns into noise.
  const bool speech = HasSpeech(start) || sends_all_;
  const bool as_noise = !speech && cng_encoder_ != nullptr;
  int32_t length;
  if (as_noise) {
    length = EncodeNoise(start, payload);
  } else {
    HasSpeech(frame.subspan(start.size()));  // only for the VAD to know all that was said
    length = InternalEncode(frame, payload);
  }
  // Noise uses up only the part that the VAD has judged. Of a silent 60 ms frame the last 30 ms
  // stay queued and are judged again at the head of the next frame, so speech that starts there
  // isn't lost.
  const size_t used = as_noise ? start.size() : frame.size();
  // in_noise_ still speaks of the frame before at this point, so it must be read before the next
  // line changes it.
  const bool must_tell = samples_.size() == used || (as_noise && in_noise_);
  in_noise_ = as_noise;
  // Done even if the encoder failed; otherwise the same frame would come up again at the next
  // call.
  Consume(used);

  if (length < 0) return Fail("EncodeSafe: error in internal_encode");
  if (length == 0 && must_tell) return 1;  // 0 would read as "no full frame yet"
  *type = as_noise ? NoiseType(codec_.frequency) : speech ? kEncodingActive : kEncodingPassive;
  return length;
}

bool ACMGenericCodec::HasSpeech(std::span<const int16_t> samples) const {
  return vad_ == nullptr || samples.empty() ||
         VrtcVad_Process(vad_.get(), codec_.frequency, samples.data(), static_cast<int>(samples.size())) != 0;
}

int32_t ACMGenericCodec::EncodeNoise(std::span<const int16_t> samples, std::span<uint8_t> payload) {
  const size_t block = SamplesPer10Ms();
  int32_t length = 0;
  for (size_t i = 0; i + block <= samples.size(); i += block) {
    // True just for the first block after a frame that wasn't noise, or after DTX was switched on.
    const bool first = i == 0 && !in_noise_;
    int16_t sid_length;
    if (VrtcCng_Encode(cng_encoder_.get(), &samples[i], static_cast<int16_t>(block), payload.data(),
                       &sid_length, first) < 0) {
      return -1;
    }
    // Each block writes to the start of `payload`, so the sum is right as long as one block at
    // most yields data. A part lasts 30 ms at most, well below kSidIntervalMs.
    length += sid_length;
  }
  return length;
}

int32_t ACMGenericCodec::SetBitRate(int32_t bit_rate) {
  const std::scoped_lock lock(*codec_lock_);
  return SetBitRateSafe(bit_rate);
}

int32_t ACMGenericCodec::SetBitRateSafe(int32_t bit_rate) {
  // Accepts just the rate from the table; a codec with several rates overrides this.
  return bit_rate == codec_.rate ? 0 : Fail("SetBitRateSafe: rate value is not acceptable");
}

int32_t ACMGenericCodec::SetVAD(bool* dtx_on, bool* vad_on, ACMVADMode mode) {
  const std::scoped_lock lock(*codec_lock_);
  return SetVADSafe(dtx_on, vad_on, mode);
}

void ACMGenericCodec::SendAll(bool all) {
  const std::scoped_lock lock(*codec_lock_);
  sends_all_ = all;
}

int32_t ACMGenericCodec::SetVADSafe(bool* dtx_on, bool* vad_on, ACMVADMode mode) {
  // A refusal isn't an error: the caller sees it from the flags, not from the result.
  if (RefusesVad(params_.codec)) {
    DisableDTX();
    DisableVAD();
    *dtx_on = *vad_on = false;
    return 0;
  }
  // DTX goes first because it may turn VAD on: Encode sends noise only for frames that the VAD
  // calls silent. A codec with its own DTX finds silence itself, so there *vad_on stays as asked.
  if (!*dtx_on) {
    DisableDTX();
  } else if (EnableDTX() < 0) {
    *dtx_on = false;
    *vad_on = vad_ != nullptr;
    return Fail("SetVADSafe: error in enable DTX");
  } else if (!HasInternalDTX()) {
    *vad_on = true;
  }
  if (!*vad_on) {
    DisableVAD();
  } else if (EnableVAD(mode) < 0) {
    DisableDTX();
    *dtx_on = *vad_on = false;
    return Fail("SetVADSafe: error in enable VAD");
  }
  return 0;
}

int32_t ACMGenericCodec::EnableVAD(ACMVADMode mode) {
  if (mode < kVadQuality || mode > kVadVeryAggressive) return Fail("EnableVAD: error in VAD mode range");
  // An existing instance is kept and just gets the new mode.
  if (vad_ == nullptr) {
    VrtcVadInst* vad = nullptr;
    if (VrtcVad_Create(&vad) < 0) return Fail("EnableVAD: error in create VAD");
    vad_.reset(vad);
    VrtcVad_Init(vad);
  }
  VrtcVad_set_mode(vad_.get(), mode);
  vad_mode_ = mode;
  return 0;
}

void ACMGenericCodec::DisableVAD() { vad_.reset(); }

int32_t ACMGenericCodec::EnableDTX() {
  if (dtx_on_) return 0;
  CngEncoderInst* encoder = nullptr;
  if (VrtcCng_CreateEnc(&encoder) < 0) return -1;
  cng_encoder_.reset(encoder);
  VrtcCng_InitEnc(encoder, static_cast<uint16_t>(codec_.frequency), kSidIntervalMs, kNoiseOrder);
  // Makes the next silent frame begin with a block marked as the first.
  in_noise_ = false;
  dtx_on_ = true;
  return 0;
}

int32_t ACMGenericCodec::DisableDTX() {
  cng_encoder_.reset();
  dtx_on_ = false;
  return 0;
}

int32_t ACMGenericCodec::IsInternalDTXReplaced(bool* replaced) {
  *replaced = false;
  return 0;
}

int32_t ACMGenericCodec::UpdateEncoderSampFreq(uint16_t hz) {
  return Fail(
      "It is asked for a change in smapling frequency while the current  send-codec supports only one "
      "sampling rate.");
}

int32_t ACMGenericCodec::SetOpusMaxBandwidth(int32_t hz) {
  // Warn and Fail both return -1 and differ only in the trace level.
  return Warn("The send-codec is not Opus, failed to set maximum bandwidth.");
}

int32_t ACMGenericCodec::ConfigISACBandwidthEstimator(uint8_t frame_ms, uint16_t rate, bool enforce) {
  return Warn("The send-codec is not iSAC, failed to config iSAC bandwidth estimator.");
}

int32_t ACMGenericCodec::SetISACMaxPayloadSize(uint16_t bytes) {
  return Warn("The send-codec is not iSAC, failed to set iSAC max payload-size.");
}

int32_t ACMGenericCodec::SetISACMaxRate(uint32_t rate) {
  return Warn("The send-codec is not iSAC, failed to set iSAC max rate.");
}

int32_t ACMGenericCodec::REDPayloadISAC(int32_t rate, int16_t bandwidth, std::span<uint8_t> payload) {
  return Fail("Error: REDPayloadISAC is an iSAC specific function");
}

int32_t ACMGenericCodec::Warn(const char* message) const {
  Trace::Add(kTraceWarning, kTraceAudioCoding, trace_id_, "%s", message);
  return -1;
}

}  // namespace VoctaRTC::acm2
