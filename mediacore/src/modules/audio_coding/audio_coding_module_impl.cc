/*
 * Manages both directions of an audio coding module: the send codec with its redundancy, error
 * correction and silence settings, and a receiver that takes packets in and gives 10 ms frames
 * out. Encoders live in encoders_, indexed by codec id from ACMCodecDB; a slot is filled when its
 * codec is first chosen for sending, and the receiving methods look up the same slots by the id of
 * the last received codec. Public methods that use the encoders take acm_lock_ and then call
 * helpers such as ChangeSendCodec, SetVADSafe and InitializeReceiverSafe, which expect it to be
 * held. Much of the receiving side goes straight to receiver_ without that lock. A send codec must
 * be registered before a secondary one, and both must have the same frequency.
 */
#include "modules/audio_coding/audio_coding_module_impl.h"

#include <strings.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <mutex>

#include "modules/audio_coding/codecs/audio_profile.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/modular_order.h"

namespace VoctaRTC {

std::unique_ptr<AudioCodingModule> AudioCodingModule::Create(int32_t id) {
  return Create(id, Clock::GetRealTimeClock());
}

std::unique_ptr<AudioCodingModule> AudioCodingModule::Create(int32_t id, Clock* clock) {
  return Create(Config{.id = id, .neteq = {}, .clock = clock});
}

std::unique_ptr<AudioCodingModule> AudioCodingModule::Create(const Config& config) {
  return std::make_unique<acm2::AudioCodingModuleImpl>(config);
}

namespace acm2 {
namespace {

constexpr int32_t kMaxDelayMs = 10000;
// Inclusive upper limit: SetAudioRouting accepts 0 to 4.
constexpr int32_t kMaxAudioRouting = 4;
constexpr int32_t kMinOqtaBitRate = 8000;
constexpr int32_t kMaxOqtaBitRate = 40000;
constexpr int32_t kMaxStalePayloads = 10;

// The order matters: a frequency's position here is also the index of its payload type in
// cn_payload_types_.
constexpr int32_t kNoiseFrequencies[] = {8000, 16000, 32000, 48000};

// The comparison ignores case, so "RED" and "red" name the same codec.
bool HasName(const CodecInst& codec, const char* name) { return strcasecmp(codec.name, name) == 0; }
bool IsRed(const CodecInst& codec) { return HasName(codec, "red"); }
bool IsComfortNoise(const CodecInst& codec) { return HasName(codec, "CN"); }
bool HasBitRatePreset(const CodecInst& codec) { return HasName(codec, "OQTA") || HasName(codec, "RYXA"); }

CodecInst TableRow(int32_t codec_id) {
  CodecInst codec;
  ACMCodecDB::Codec(codec_id, &codec);
  return codec;
}

// Gives 255 when the table has no such codec, because a negative id can't be used to read a row.
uint8_t TablePayloadType(const char* name, int32_t frequency) {
  const int32_t codec_id = ACMCodecDB::CodecId(name, frequency, 1, -1);
  return codec_id < 0 ? 255 : static_cast<uint8_t>(TableRow(codec_id).payload_type);
}

}  // namespace

AudioCodingModuleImpl::AudioCodingModuleImpl(const Config& config)
    : id_(config.id), red_payload_type_(TablePayloadType("red", -1)), receiver_(config) {
  // Fills cn_payload_types_ in step with kNoiseFrequencies, so 8000 Hz lands at index 0 and 48000
  // Hz at index 3. RegisterComfortNoise relies on this pairing.
  std::ranges::transform(kNoiseFrequencies, cn_payload_types_.begin(),
                         [](int32_t hz) { return TablePayloadType("CN", hz); });
  // Reserved once, so that filling it up to this size needs no reallocation; the clear() calls
  // elsewhere empty the buffer but keep its capacity.
  kept_payload_.bytes.reserve(kMaxPayloadBytes);
  // Calls the variant that takes no lock, as no other thread can know the object yet. A failure is
  // only logged and the object still comes into being; RegisterReceiveCodec tries again as long as
  // receiver_initialized_ is not set.
  if (InitializeReceiverSafe() < 0) Fail("Cannot initialize receiver");
  Trace::Add(kTraceMemory, kTraceAudioCoding, id_, "Created");
}

AudioCodingModuleImpl::~AudioCodingModuleImpl() {
  Trace::Add(kTraceMemory, kTraceAudioCoding, id_, "Destroyed");
}

// Logs the message and returns -1, so that a caller can report and leave in a single return
// statement. Text beyond 255 characters is cut off by vsnprintf.
int32_t AudioCodingModuleImpl::Fail(const char* format, ...) const {
  char message[256];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(message, sizeof(message), format, arguments);
  va_end(arguments);
  // The finished message goes through "%s", so a percent sign in it, for example from a codec
  // name, is not taken as a format.
  Trace::Add(kTraceError, kTraceAudioCoding, id_, "%s", message);
  return -1;
}

int32_t AudioCodingModuleImpl::ChangeUniqueId(int32_t id) {
  {
    const std::scoped_lock lock(acm_lock_);
    id_ = id;
    for (const auto& encoder : encoders_) {
      // Slots of codecs that were never chosen for sending are empty, hence the check.
      if (encoder) encoder->SetUniqueID(id);
    }
  }
  receiver_.set_id(id);
  return 0;
}

// ---- Send codecs

ACMGenericCodec* AudioCodingModuleImpl::SendEncoder(const char* caller) const {
  // The pointer is borrowed: encoders_ keeps ownership, so callers use it only while they hold
  // acm_lock_. The caller's name serves just the error message.
  if (HasSendCodec()) return encoders_[current_send_codec_].get();
  Fail("%s failed: No send codec is registered.", caller);
  return nullptr;
}

// Returns the codec's id.
int32_t AudioCodingModuleImpl::IsValidSendCodec(const CodecInst& codec, Role role) const {
  if (codec.channels != 1 && codec.channels != 2) {
    return Fail("Wrong number of channels (%d, only mono and stereo are supported) for %s encoder",
                codec.channels, role == Role::kPrimary ? "primary" : "secondary");
  }
  // CodecNumber wants this output, but nothing here reads it.
  int32_t mirror_id;
  const int32_t codec_id = ACMCodecDB::CodecNumber(codec, &mirror_id);
  if (codec_id < 0) return Fail("Invalid codec setting for the send codec.");
  // The first check allows mono and stereo in general; this one applies the limit of the codec
  // found, so stereo is refused for a codec whose max_channels is 1.
  if (codec.channels > ACMCodecDB::Settings(codec_id).max_channels) {
    return Fail("%d number of channels not supportedn for %s.", codec.channels, codec.name);
  }
  if (role == Role::kSecondary) {
    if (IsRed(codec)) return Fail("RED cannot be secondary codec");
    if (IsComfortNoise(codec)) return Fail("DTX cannot be secondary codec");
  }
  return codec_id;
}

// RED and comfort noise are not encoders of their own here: registering them only records a
// payload type and leaves the current send codec running. Any other codec either updates the
// current encoder or replaces it.
int32_t AudioCodingModuleImpl::RegisterSendCodec(const CodecInst& codec) {
  const std::scoped_lock lock(acm_lock_);
  const int32_t codec_id = IsValidSendCodec(codec, Role::kPrimary);
  if (codec_id < 0) return -1;
  if (IsRed(codec)) {
    red_payload_type_ = static_cast<uint8_t>(codec.payload_type);
    return 0;
  }
  if (IsComfortNoise(codec)) return RegisterComfortNoise(codec);

  // Has to come before the encoder is set up, because ParamsFor passes these two flags on to
  // InitEncoder.
  if (codec.channels == 2 && (vad_enabled_ || dtx_enabled_)) {
    Trace::Add(kTraceWarning, kTraceAudioCoding, id_,
               "VAD/DTX is turned off, not supported when sending stereo.");
    vad_enabled_ = dtx_enabled_ = false;
  }
  // Both encoders must run at the same frequency, a rule that RegisterSecondarySendCodec checks
  // too. Changing the primary from 16000 to 32000 Hz therefore drops a 16000 Hz secondary.
  if (secondary_encoder_ && secondary_send_codec_.frequency != codec.frequency) DropSecondaryEncoder();
  // The same id means that the encoder in use can stay and just take new settings.
  return codec_id == current_send_codec_ ? UpdateSendCodec(codec) : ChangeSendCodec(codec_id, codec);
}

int32_t AudioCodingModuleImpl::RegisterComfortNoise(const CodecInst& codec) {
  const auto* const frequency = std::ranges::find(kNoiseFrequencies, codec.frequency);
  if (frequency == std::end(kNoiseFrequencies)) {
    return Fail("RegisterSendCodec() failed, invalid frequency for CNG registration");
  }
  // The distance from the start of the array is the index: for 32000 Hz it is 2. The check above
  // rules out the end position, which would index past the last entry.
  cn_payload_types_[frequency - kNoiseFrequencies] = static_cast<uint8_t>(codec.payload_type);
  return 0;
}

VrtcACMCodecParams AudioCodingModuleImpl::ParamsFor(const CodecInst& codec) const {
  return {.codec = codec, .dtx_on = dtx_enabled_, .vad_on = vad_enabled_, .vad_mode = vad_mode_};
}

// Switches sending to another codec. The members describing the current codec are written at the
// very end, so if creating or initializing the encoder fails, the previously registered codec
// stays in use.
int32_t AudioCodingModuleImpl::ChangeSendCodec(int32_t codec_id, const CodecInst& codec) {
  std::unique_ptr<ACMGenericCodec>& encoder = encoders_[codec_id];
  // An encoder made earlier for this id is reused and only initialized again below.
  if (!encoder) {
    encoder = ACMCodecDB::CreateCodecInstance(codec);
    if (!encoder) {
      Fail("ACMCodecDB::CreateCodecInstance() failed in CreateCodec()");
      return Fail("Cannot Create the codec");
    }
    encoder->SetUniqueID(id_);
  }

  VrtcACMCodecParams params = ParamsFor(codec);
  // A preset of 0 means that none was chosen, and the encoder then keeps its own rate.
  if (HasBitRatePreset(codec) && oqta_bit_rate_ > 0) encoder->SetBitRate(oqta_bit_rate_);
  if (encoder->InitEncoder(&params, true) < 0) {
    return Fail("%s", HasSendCodec() ? "Cannot Initialize the encoder, continue encoding with the previously "
                                       "registered codec"
                                     : "Cannot Initialize the encoder No Encoder is registered");
  }
  // InitEncoder gets the parameters by pointer and may alter them, so what it left there is taken
  // over as the current VAD/DTX state.
  dtx_enabled_ = params.dtx_on;
  vad_enabled_ = params.vad_on;
  vad_mode_ = params.vad_mode;

  // Only needed when one codec follows another. first_red_ is set wherever the run of encoded
  // payloads is broken, as also in DropSecondaryEncoder, InitializeSender and SetREDStatus.
  if (HasSendCodec()) {
    first_red_ = true;
    if (ApplyCodecFec(*encoder) < 0) return -1;
  }
  send_codec_ = codec;
  current_send_codec_ = codec_id;
  previous_payload_type_ = static_cast<uint8_t>(codec.payload_type);
  return 0;
}

// Gives the registered codec other settings.
int32_t AudioCodingModuleImpl::UpdateSendCodec(const CodecInst& codec) {
  ACMGenericCodec& encoder = *encoders_[current_send_codec_];
  // A new packet size or channel count needs a full initialization, while a new rate alone is
  // handed over by SetBitRate below. Going from 480 to 960 samples at an unchanged rate thus runs
  // InitEncoder and skips SetBitRate.
  if (codec.packet_size != send_codec_.packet_size || codec.channels != send_codec_.channels) {
    VrtcACMCodecParams params = ParamsFor(codec);
    if (encoder.InitEncoder(&params, true) < 0) return Fail("Could not change the codec packet-size.");
    // Stored only after the encoder has accepted them, so that send_codec_ matches what it runs
    // with.
    send_codec_.packet_size = codec.packet_size;
    send_codec_.channels = codec.channels;
  }
  // The payload type is kept only here and not passed to the encoder, which is why SendCodec reads
  // it from send_codec_.
  send_codec_.payload_type = codec.payload_type;
  if (codec.rate != send_codec_.rate) {
    if (encoder.SetBitRate(codec.rate) < 0) return Fail("Could not change the codec rate.");
    send_codec_.rate = codec.rate;
  }
  previous_payload_type_ = static_cast<uint8_t>(codec.payload_type);
  return ApplyCodecFec(encoder);
}

// For a codec without internal FEC the flag is cleared and the call succeeds. CodecFEC() then
// reports false and RED may be enabled again, but a later codec that does have FEC won't get it
// back until SetCodecFEC is called.
int32_t AudioCodingModuleImpl::ApplyCodecFec(ACMGenericCodec& encoder) {
  if (!encoder.HasInternalFEC()) {
    codec_fec_enabled_ = false;
    return 0;
  }
  return encoder.SetFEC(codec_fec_enabled_) < 0 ? Fail("Cannot set codec FEC") : 0;
}

int32_t AudioCodingModuleImpl::RegisterSecondarySendCodec(const CodecInst& codec) {
  const std::scoped_lock lock(acm_lock_);
  // The primary codec must exist first, since its frequency decides which secondary codecs are
  // acceptable.
  if (!HasSendCodec() || send_codec_.frequency != codec.frequency ||
      IsValidSendCodec(codec, Role::kSecondary) < 0) {
    return -1;
  }
  // Built in a local variable and moved into the member only once it is initialized, so a failure
  // leaves an existing secondary encoder untouched.
  auto encoder = ACMCodecDB::CreateCodecInstance(codec);
  VrtcACMCodecParams params{.codec = codec};
  if (!encoder || encoder->InitEncoder(&params, true) < 0) return -1;
  encoder->SetUniqueID(id_);
  // VAD and DTX can't be combined with a second stream. Switching both off passes the check in
  // SetVADSafe, but it also sets the mode back to kVadQuality.
  SetVADSafe(false, false, kVadQuality);
  // Bytes kept from before belong to the earlier arrangement and must not be mixed with the new
  // encoder's output.
  kept_payload_.bytes.clear();
  secondary_encoder_ = std::move(encoder);
  secondary_send_codec_ = codec;
  return 0;
}

void AudioCodingModuleImpl::UnregisterSecondarySendCodec() {
  const std::scoped_lock lock(acm_lock_);
  if (secondary_encoder_) DropSecondaryEncoder();
}

// Callers hold acm_lock_. The kept payload goes together with the encoder, so nothing of the old
// stream is left over.
void AudioCodingModuleImpl::DropSecondaryEncoder() {
  secondary_encoder_.reset();
  kept_payload_.bytes.clear();
  first_red_ = true;
}

int32_t AudioCodingModuleImpl::InitializeSender() {
  const std::scoped_lock lock(acm_lock_);
  // With no current id, registering even the same codec again goes through ChangeSendCodec, and so
  // through a full initialization.
  current_send_codec_ = -1;
  send_codec_.name[0] = '\0';
  for (const auto& encoder : encoders_) {
    // The objects stay in their slots, so ChangeSendCodec can initialize them again without
    // creating new ones.
    if (encoder) encoder->DestructEncoder();
  }
  first_red_ = true;
  kept_payload_.bytes.clear();
  return 0;
}

int32_t AudioCodingModuleImpl::ResetEncoder() {
  const std::scoped_lock lock(acm_lock_);
  ACMGenericCodec* const encoder = SendEncoder("ResetEncoder");
  return encoder == nullptr ? -1 : encoder->ResetEncoder();
}

int32_t AudioCodingModuleImpl::SendCodec(CodecInst* codec) const {
  const std::scoped_lock lock(acm_lock_);
  if (!HasSendCodec()) return -1;
  VrtcACMCodecParams params;
  // Asks the encoder itself rather than copying send_codec_, so the caller sees the settings it
  // really uses. Without a send codec the output is left untouched.
  encoders_[current_send_codec_]->EncoderParams(&params);
  *codec = params.codec;
  codec->payload_type = send_codec_.payload_type;
  return 0;
}

int32_t AudioCodingModuleImpl::SecondarySendCodec(CodecInst* codec) const {
  const std::scoped_lock lock(acm_lock_);
  if (!secondary_encoder_) return -1;
  *codec = secondary_send_codec_;
  return 0;
}

int32_t AudioCodingModuleImpl::SendFrequency() const {
  const std::scoped_lock lock(acm_lock_);
  return HasSendCodec() ? send_codec_.frequency : -1;
}

int32_t AudioCodingModuleImpl::SendBitrate() const {
  CodecInst codec;
  // Takes no lock itself because SendCodec does. The rate is therefore the encoder's own value, or
  // -1 without a send codec.
  return SendCodec(&codec) == 0 ? codec.rate : -1;
}

// ---- Redundancy, error correction and silence

int32_t AudioCodingModuleImpl::SetREDStatus(bool enable) {
  const std::scoped_lock lock(acm_lock_);
  // RED and the codec's internal FEC exclude each other. SetCodecFEC has the matching check, so
  // whichever is on must be switched off first; switching off is never refused here.
  if (enable && codec_fec_enabled_) {
    Trace::Add(kTraceWarning, kTraceAudioCoding, id_, "Codec internal FEC and RED cannot be co-enabled.");
    return -1;
  }
  // Setting the same status again keeps the stored payload, though first_red_ is set in either
  // case.
  if (enable != red_enabled_) kept_payload_.bytes.clear();
  red_enabled_ = enable;
  first_red_ = true;
  return 0;
}

bool AudioCodingModuleImpl::REDStatus() const {
  const std::scoped_lock lock(acm_lock_);
  return red_enabled_;
}

int32_t AudioCodingModuleImpl::SetCodecFEC(bool enable) {
  const std::scoped_lock lock(acm_lock_);
  if (enable && red_enabled_) {
    Trace::Add(kTraceWarning, kTraceAudioCoding, id_, "Codec internal FEC and RED cannot be co-enabled.");
    return -1;
  }
  ACMGenericCodec* const encoder = SendEncoder("SetCodecFEC");
  if (encoder != nullptr && encoder->SetFEC(enable) < 0) return Fail("Set codec internal FEC failed.");
  // Reached only if the encoder did not refuse, so a failed call keeps the old value.
  codec_fec_enabled_ = enable;
  return 0;
}

bool AudioCodingModuleImpl::CodecFEC() const {
  const std::scoped_lock lock(acm_lock_);
  return codec_fec_enabled_;
}

int32_t AudioCodingModuleImpl::SetPacketLossRate(int32_t percent) {
  const std::scoped_lock lock(acm_lock_);
  ACMGenericCodec* const encoder = SendEncoder("SetPacketLossRate");
  // Having no send codec counts as success, but the percentage is not stored for a codec
  // registered later.
  if (encoder == nullptr || encoder->SetPacketLossRate(percent) >= 0) return 0;
  return Fail("Set packet loss rate failed.");
}

int32_t AudioCodingModuleImpl::SetVAD(bool enable_dtx, bool enable_vad, ACMVADMode mode) {
  const std::scoped_lock lock(acm_lock_);
  return SetVADSafe(enable_dtx, enable_vad, mode);
}

// Expects acm_lock_ to be held. Without a send codec the settings are just stored, and ParamsFor
// passes them to the next encoder.
int32_t AudioCodingModuleImpl::SetVADSafe(bool enable_dtx, bool enable_vad, ACMVADMode mode) {
  if (mode < kVadQuality || mode > kVadVeryAggressive) {
    return Fail("Invalid VAD Mode %d, no change is made to VAD/DTX status", mode);
  }
  const bool stereo = HasSendCodec() && send_codec_.channels == 2;
  // Stored before the checks below, so a valid mode is kept even when turning on VAD or DTX is
  // refused.
  vad_mode_ = mode;
  // Only turning something on can be refused. Asking for VAD while sending stereo returns -1 and
  // leaves both flags off instead of restoring their earlier values.
  if ((enable_dtx || enable_vad) && (stereo || secondary_encoder_)) {
    dtx_enabled_ = vad_enabled_ = false;
    return Fail("%s", stereo ? "VAD/DTX not supported for stereo sending"
                             : "VAD/DTX not supported when dual-streaming is enabled.");
  }
  dtx_enabled_ = enable_dtx;
  vad_enabled_ = enable_vad;
  ACMGenericCodec* const encoder = SendEncoder("SetVAD");
  // The flags are passed by pointer, so the encoder may change them, and the members then hold
  // what it settled on.
  if (encoder != nullptr && encoder->SetVAD(&dtx_enabled_, &vad_enabled_, mode) < 0) {
    dtx_enabled_ = vad_enabled_ = false;
    return Fail("SetVAD failed");
  }
  return 0;
}

int32_t AudioCodingModuleImpl::VAD(bool* dtx_enabled, bool* vad_enabled, ACMVADMode* mode) const {
  const std::scoped_lock lock(acm_lock_);
  *dtx_enabled = dtx_enabled_;
  *vad_enabled = vad_enabled_;
  *mode = vad_mode_;
  return 0;
}

int32_t AudioCodingModuleImpl::ReplaceInternalDTXWithVrtc(bool replace) {
  const std::scoped_lock lock(acm_lock_);
  ACMGenericCodec* const encoder = SendEncoder("ReplaceInternalDTXWithVrtc");
  if (encoder == nullptr) {
    return Fail("Cannot replace codec internal DTX when no send codec is registered.");
  }
  const int32_t result = encoder->ReplaceInternalDTX(replace);
  if (result < 0) {
    Fail("Failed to set ReplaceInternalDTXWithVrtc(%d)", replace);
    // Hands on the codec's own negative code, not the -1 from Fail.
    return result;
  }
  // A result of 1 also switches VAD on; any other result that isn't negative leaves it as it was.
  vad_enabled_ = vad_enabled_ || result == 1;
  return 0;
}

int32_t AudioCodingModuleImpl::IsInternalDTXReplacedWithVrtc(bool* replaced) {
  const std::scoped_lock lock(acm_lock_);
  ACMGenericCodec* const encoder = SendEncoder("IsInternalDTXReplacedWithVrtc");
  return encoder == nullptr || encoder->IsInternalDTXReplaced(replaced) < 0 ? -1 : 0;
}

int32_t AudioCodingModuleImpl::SetDtxMode(DtxModes mode) {
  // Concerns the receiving side: the mode goes to neteq and no encoder is touched.
  dtx_mode_ = mode;
  return receiver_.neteq().SetDtxMode(mode);
}

// ---- Settings of single codecs

int32_t AudioCodingModuleImpl::SetOqtaBitRate(int32_t bit_rate) {
  // Accepts 0, which clears the preset, or 8000 to 40000; 7999 is refused. The value takes effect
  // in ChangeSendCodec, so an encoder already in use keeps its rate.
  if (bit_rate != 0 && (bit_rate < kMinOqtaBitRate || bit_rate > kMaxOqtaBitRate)) return -1;
  oqta_bit_rate_ = bit_rate;
  return 0;
}

int32_t AudioCodingModuleImpl::SetOpusMaxBandwidth(int32_t hz) {
  const std::scoped_lock lock(acm_lock_);
  ACMGenericCodec* const encoder = SendEncoder("SetOpusMaxBandwidth");
  return encoder == nullptr ? -1 : encoder->SetOpusMaxBandwidth(hz);
}

int32_t AudioCodingModuleImpl::SetISACMaxRate(int32_t rate) {
  const std::scoped_lock lock(acm_lock_);
  ACMGenericCodec* const encoder = SendEncoder("SetISACMaxRate");
  return encoder == nullptr ? -1 : encoder->SetISACMaxRate(static_cast<uint32_t>(rate));
}

int32_t AudioCodingModuleImpl::SetISACMaxPayloadSize(int32_t bytes) {
  const std::scoped_lock lock(acm_lock_);
  ACMGenericCodec* const encoder = SendEncoder("SetISACMaxPayloadSize");
  return encoder == nullptr ? -1 : encoder->SetISACMaxPayloadSize(static_cast<uint16_t>(bytes));
}

int32_t AudioCodingModuleImpl::ConfigISACBandwidthEstimator(int32_t frame_ms, int32_t rate,
                                                            bool enforce_frame_size) {
  const std::scoped_lock lock(acm_lock_);
  ACMGenericCodec* const encoder = SendEncoder("ConfigISACBandwidthEstimator");
  // frame_ms must fit in 8 bits and rate in 16, as the casts keep only the low bits.
  return encoder == nullptr
             ? -1
             : encoder->ConfigISACBandwidthEstimator(static_cast<uint8_t>(frame_ms),
                                                     static_cast<uint16_t>(rate), enforce_frame_size);
}

int32_t AudioCodingModuleImpl::SetReceivedEstimatedBandwidth(int32_t bandwidth) {
  const std::scoped_lock lock(acm_lock_);
  // Unlike the setters that go through SendEncoder, this returns -1 without logging an error when
  // there is no send codec.
  return HasSendCodec() ? encoders_[current_send_codec_]->SetEstimatedBandwidth(bandwidth) : -1;
}

void AudioCodingModuleImpl::DestructEncoderInst(void* instance) {
  const std::scoped_lock lock(acm_lock_);
  Trace::Add(kTraceDebug, kTraceAudioCoding, id_, "DestructEncoderInst()");
  if (ACMGenericCodec* const encoder = SendEncoder("DestructEncoderInst"))
    encoder->DestructEncoderInst(instance);
}

int32_t AudioCodingModuleImpl::REDPayloadISAC(int32_t rate, int16_t bandwidth, std::span<uint8_t> payload) {
  const std::scoped_lock lock(acm_lock_);
  ACMGenericCodec* const encoder = SendEncoder("EncodeData");
  return encoder == nullptr ? -1 : encoder->REDPayloadISAC(rate, bandwidth, payload);
}

// ---- Receiving

int32_t AudioCodingModuleImpl::InitializeReceiver() {
  const std::scoped_lock lock(acm_lock_);
  return InitializeReceiverSafe();
}

// Brings the receiver back to its starting state: codecs removed, delays reset, buffers emptied.
// Callers hold acm_lock_, except for the constructor.
int32_t AudioCodingModuleImpl::InitializeReceiverSafe() {
  if (receiver_initialized_ && receiver_.RemoveAllCodecs() < 0) return -1;
  receiver_.set_id(id_);
  receiver_.ResetInitialDelay();
  receiver_.SetMinimumDelay(0);
  receiver_.SetMaximumDelay(0);
  receiver_.FlushBuffers();
  for (int32_t codec_id = 0; codec_id < ACMCodecDB::kNumCodecs; ++codec_id) {
    const CodecInst codec = TableRow(codec_id);
    // Only RED and comfort noise are registered in advance, with the payload types from the table.
    // Other codecs must come through RegisterReceiveCodec, and a second initialization removes
    // them again.
    if (!IsRed(codec) && !IsComfortNoise(codec)) continue;
    if (receiver_.AddCodec(codec_id, static_cast<uint8_t>(codec.payload_type), 1) < 0) {
      return Fail("Cannot register master codec.");
    }
  }
  receiver_initialized_ = true;
  return 0;
}

int32_t AudioCodingModuleImpl::RegisterReceiveCodec(const CodecInst& codec) {
  const std::scoped_lock lock(acm_lock_);
  if (codec.channels < 0 || codec.channels > 2) {
    return Fail("Unsupported number of channels, %d.", codec.channels);
  }
  // Must come before AddCodec, since initialization removes or resets what the receiver already
  // has.
  if (!receiver_initialized_ && InitializeReceiverSafe() < 0) {
    return Fail("Cannot initialize receiver, failed registering codec.");
  }
  int32_t mirror_id;
  const int32_t codec_id = ACMCodecDB::ReceiverCodecNumber(codec, &mirror_id);
  if (codec_id < 0) return Fail("Wrong codec params to be registered as receive codec");
  if (!ACMCodecDB::ValidPayloadType(codec.payload_type)) {
    return Fail("Invalid payload-type %d for %s.", codec.payload_type, codec.name);
  }
  return receiver_.AddCodec(codec_id, static_cast<uint8_t>(codec.payload_type), codec.channels);
}

int32_t AudioCodingModuleImpl::UnregisterReceiveCodec(uint8_t payload_type) {
  return receiver_.RemoveCodec(payload_type);
}

int32_t AudioCodingModuleImpl::ReceiveCodec(CodecInst* codec) const {
  return receiver_.LastAudioCodec(codec);
}

int32_t AudioCodingModuleImpl::ReceiveFrequency() const {
  const int32_t codec_id = receiver_.last_audio_codec_id();
  // As long as no audio codec has been received, the id is negative and the receiver's current
  // output rate stands in.
  return codec_id < 0 ? receiver_.current_sample_rate_hz() : ACMCodecDB::CodecFreq(codec_id);
}

int32_t AudioCodingModuleImpl::PlayoutFrequency() const { return receiver_.current_sample_rate_hz(); }

int32_t AudioCodingModuleImpl::IncomingPacket(std::span<const uint8_t> payload, const VrtcRTPHeader& header) {
  // Read before the insertion, because InsertPacket may change it; comparing the two values shows
  // whether this packet brought another codec.
  const int32_t previous_payload_type = receiver_.last_audio_payload_type();
  const int32_t result = receiver_.InsertPacket(header.header, payload);
  if (result < 0) return -1;
  if (receiver_.last_audio_payload_type() != previous_payload_type) {
    // acm_lock_ is needed only for the look at encoders_, so a packet with an unchanged payload
    // type passes through here without taking it.
    const std::scoped_lock lock(acm_lock_);
    const int32_t codec_id = receiver_.last_audio_codec_id();
    if (codec_id >= 0 && encoders_[codec_id]) {
      // The argument is the codec id, not a frequency.
      encoders_[codec_id]->UpdateDecoderSampFreq(static_cast<int16_t>(codec_id));
    }
  }
  return result;
}

// Wraps a bare payload in an RTP header and passes it on to IncomingPacket, after watching for a
// sender whose timestamps have jumped far back.
int32_t AudioCodingModuleImpl::IncomingPayload(std::span<const uint8_t> payload, uint8_t payload_type,
                                               uint32_t timestamp, uint16_t sequence_number) {
  uint32_t playout_timestamp;
  if (receiver_.GetPlayoutTimestamp(&playout_timestamp)) {
    if (!IsStale(timestamp, playout_timestamp)) {
      // One payload that isn't stale ends the run, so a few late stragglers among current ones
      // don't cause a flush.
      small_ts_count_ = 0;
    } else if (++small_ts_count_ > kMaxStalePayloads) {
      receiver_.FlushBuffers();
      Trace::Add(kTraceInfo, kTraceAudioCoding, -1,
                 "More than 20 small ts frames arrived, flush neteq buffer");
    }
  }
  return IncomingPacket(
      payload,
      {.header = {.payload_type = payload_type, .sequence_number = sequence_number, .timestamp = timestamp}});
}

// Whether the timestamp is far behind what is played, as after the sender has started anew: 10 s, or 2 s if
// it counts from 0 again.
bool AudioCodingModuleImpl::IsStale(uint32_t timestamp, uint32_t playout_timestamp) const {
  // Timestamp units per second, taken from the playout rate; at 16000 Hz, 2 s are 32000 units and
  // 10 s are 160000.
  const auto second = static_cast<uint32_t>(PlayoutFrequency());
  // Without the order check, a payload slightly ahead would look very old, because the unsigned
  // subtraction wraps: 100000 - 100160 gives 4294967136. The first condition leaves the opening 4
  // s of playout unjudged.
  if (playout_timestamp <= 4 * second || !IsNewer(playout_timestamp, timestamp)) return false;
  const uint32_t behind = playout_timestamp - timestamp;
  // At 16000 Hz with playout at 80000, timestamp 8000 is 72000 behind and below 16000, so it is
  // stale. Timestamp 20000 is 60000 behind, but neither below 16000 nor more than 160000 behind,
  // so it is not.
  return behind > 10 * second || (behind > 2 * second && timestamp < second);
}

int32_t AudioCodingModuleImpl::PlayoutData10Ms(int32_t desired_hz, AudioFrame* frame) {
  if (receiver_.GetAudio(desired_hz, frame) != 0) return Fail("PlayoutData failed, RecOut Failed");
  AudioProfile& profile = AudioProfile::Current();
  // Works as a one-time request: the setting is cleared once the buffers are flushed. The frame
  // fetched above is still delivered, and the flush affects what later calls get.
  if (profile.GetBool("muteSpeakerphone", false)) {
    receiver_.FlushBuffers();
    profile.SetBool("muteSpeakerphone", false);
    Trace::Add(kTraceInfo, kTraceAudioCoding, id_, "flush neteq buffer due to MuteAllRemoteAudioStreams");
  }
  frame->id_ = id_;
  // The pointer is read once into a local, so the one tested is also the one called. The last
  // argument is the length in bytes, not in samples.
  if (ACMAudioFileCallback* const callback = audio_file_callback_) {
    callback->PlayoutAudio(frame->timestamp_, 0, frame->data_, Samples(*frame).size_bytes());
  }
  return 0;
}

int32_t AudioCodingModuleImpl::SetMinimumPlayoutDelay(int32_t ms) {
  if (ms < 0 || ms > kMaxDelayMs) return Fail("Delay must be in the range of 0-1000 milliseconds.");
  return receiver_.SetMinimumDelay(ms);
}

int32_t AudioCodingModuleImpl::SetMaximumPlayoutDelay(int32_t ms) {
  if (ms < 0 || ms > kMaxDelayMs) return Fail("Delay must be in the range of 0-1000 milliseconds.");
  return receiver_.SetMaximumDelay(ms);
}

int32_t AudioCodingModuleImpl::SetInitialPlayoutDelay(int32_t ms) {
  {
    const std::scoped_lock lock(acm_lock_);
    // Has to happen before SetInitialDelay, because initializing resets the initial delay and
    // would wipe out the new value.
    if (!receiver_initialized_) InitializeReceiverSafe();
  }
  return receiver_.SetInitialDelay(ms);
}

int32_t AudioCodingModuleImpl::LeastRequiredDelayMs() const { return receiver_.LeastRequiredDelayMs(); }

int32_t AudioCodingModuleImpl::SetAudioRouting(int32_t routing) {
  if (routing < 0 || routing > kMaxAudioRouting) return Fail("Audio routing value invalid.");
  return receiver_.SetAudioRouting(routing);
}

int32_t AudioCodingModuleImpl::SetExternalJitterInfo(int32_t jitter_ms, bool flagged) {
  return jitter_ms < 0 ? -1 : receiver_.SetExternalJitterInfo(jitter_ms, flagged);
}

int32_t AudioCodingModuleImpl::SetOriginalPackSize(int32_t samples, int32_t frames, int32_t header_field) {
  // neteq reports success as a true value, which is turned into the 0 or -1 used throughout this
  // class.
  return receiver_.neteq().SetOriginalPackSize(samples, frames, header_field) ? 0 : -1;
}

int32_t AudioCodingModuleImpl::SetPlayoutMode(AudioPlayoutMode mode) {
  receiver_.SetPlayoutMode(mode);
  return 0;
}

AudioPlayoutMode AudioCodingModuleImpl::PlayoutMode() const { return receiver_.PlayoutMode(); }

int32_t AudioCodingModuleImpl::SetBweEnable(bool enable) {
  receiver_.EnableBwe(enable);
  return 0;
}

int32_t AudioCodingModuleImpl::SetRecapFunctionEnable(bool enable) {
  return enable ? receiver_.neteq().EnableRecap() : receiver_.neteq().DisableRecap();
}

int32_t AudioCodingModuleImpl::StartRecapPlaying() { return receiver_.neteq().StartRecap(); }
int32_t AudioCodingModuleImpl::StopRecapPlaying() { return receiver_.neteq().StopRecap(); }

int32_t AudioCodingModuleImpl::PullRecapArray(uint8_t* available) {
  return receiver_.neteq().PullRecapArray(available);
}

int32_t AudioCodingModuleImpl::EnableNack(size_t max_list_size) {
  return receiver_.EnableNack(max_list_size);
}
void AudioCodingModuleImpl::DisableNack() { receiver_.DisableNack(); }

std::vector<uint16_t> AudioCodingModuleImpl::GetNackList(int32_t round_trip_ms) const {
  return receiver_.GetNackList(round_trip_ms);
}

int32_t AudioCodingModuleImpl::PlayoutTimestamp(uint32_t* timestamp) {
  // Turns the receiver's yes or no into 0 or -1; it fails when the receiver has no playout
  // timestamp to give.
  return receiver_.GetPlayoutTimestamp(timestamp) ? 0 : -1;
}

int32_t AudioCodingModuleImpl::LostTimestamp(uint32_t* timestamp) { return PlayoutTimestamp(timestamp); }

int32_t AudioCodingModuleImpl::DecoderEstimatedBandwidth() const {
  const std::scoped_lock lock(acm_lock_);
  const int32_t codec_id = receiver_.last_audio_codec_id();
  // The estimate is read from the object in the sending table that has the received codec's id. If
  // that codec was never set up for sending, the slot is empty and the result is -1.
  return codec_id >= 0 && encoders_[codec_id] ? encoders_[codec_id]->GetEstimatedBandwidth() : -1;
}

int32_t AudioCodingModuleImpl::NetworkStatistics(ACMNetworkStatistics* statistics) {
  receiver_.NetworkStatistics(statistics);
  return 0;
}

void AudioCodingModuleImpl::GetDecodingCallStatistics(AudioDecodingCallStats* statistics) const {
  receiver_.GetDecodingCallStatistics(statistics);
}

int32_t AudioCodingModuleImpl::PacketInJitter(uint32_t* packets) {
  int current;
  int max;
  // Both numbers have to be fetched, but only the current packet count is handed on.
  receiver_.neteq().PacketBufferStatistics(&current, &max);
  *packets = static_cast<uint32_t>(current);
  return 0;
}

int32_t AudioCodingModuleImpl::SupperJitterBufferCMD(uint16_t* last_operation) {
  int packets;
  int max_packets;
  int frame_length;
  int operation;
  // neteq fills in four values at once; only the last operation is returned, narrowed to 16 bits.
  receiver_.neteq().GetNetEqSimpleStatus(&packets, &max_packets, &frame_length, &operation);
  *last_operation = static_cast<uint16_t>(operation);
  return 0;
}

int32_t AudioCodingModuleImpl::MaxMinTSInJitter(uint32_t* max_timestamp, uint32_t* min_timestamp) {
  return receiver_.neteq().MaxMinTSInNetEQ(max_timestamp, min_timestamp);
}

int32_t AudioCodingModuleImpl::MaxMinSeqNumber(uint32_t* max, uint32_t* min) {
  return receiver_.neteq().GetMaxMinSeqNumber(max, min);
}

int32_t AudioCodingModuleImpl::MaxDelayInJitter(uint32_t* samples) {
  return receiver_.neteq().GetMaxDelayInJitter(samples);
}

}  // namespace acm2
}  // namespace VoctaRTC
