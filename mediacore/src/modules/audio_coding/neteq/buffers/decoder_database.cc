/*
 * Maps payload types to codecs and their decoders. Registering a codec only records it; GetDecoder
 * creates the decoder on first use, unless the caller supplied one. The active speech and comfort
 * noise decoders are remembered by payload type rather than by pointer, and each is looked up anew
 * when asked for. Owned decoders are destroyed by Remove, by Reset or by a switch to another type,
 * so pointers to them must not be kept across these calls.
 */
#include "modules/audio_coding/neteq/buffers/decoder_database.h"

#include <algorithm>
#include <utility>

#include "modules/audio_coding/neteq/operations/dsp_helper.h"

namespace VoctaRTC {

void DecoderDatabase::Reset() {
  decoders_.clear();
  // A type left active here would make a decoder registered later under the same number active at
  // once.
  active_decoder_ = kNoPayloadType;
  active_cng_decoder_ = kNoPayloadType;
}

DecoderDatabase::Result DecoderDatabase::Check(uint8_t payload_type, NetEqDecoder codec_type) {
  // RTP payload types have 7 bits. The limit also keeps kNoPayloadType, 255, out of the map, so
  // looking it up finds nothing and the getters for the active decoders return null.
  if (payload_type > 127) return kInvalidRtpPayloadType;
  return AudioDecoder::CodecSupported(codec_type) ? kOk : kCodecNotSupported;
}

DecoderDatabase::Result DecoderDatabase::RegisterPayload(uint8_t payload_type, NetEqDecoder codec_type) {
  if (const Result result = Check(payload_type, codec_type); result != kOk) return result;
  return Insert(payload_type, {.codec_type = codec_type,
                               .sample_rate_hz = AudioDecoder::CodecSampleRateHz(codec_type),
                               .owned = nullptr});
}

DecoderDatabase::Result DecoderDatabase::InsertExternal(uint8_t payload_type, NetEqDecoder codec_type,
                                                        int32_t sample_rate_hz, AudioDecoder* decoder) {
  if (const Result result = Check(payload_type, codec_type); result != kOk) return result;
  // The rate comes from the caller here, whereas RegisterPayload derives it from the codec.
  if (!DspHelper::SupportsRate(sample_rate_hz)) return kInvalidSampleRate;
  if (decoder == nullptr) return kInvalidPointer;
  decoder->Init();
  return Insert(
      payload_type,
      {.codec_type = codec_type, .sample_rate_hz = sample_rate_hz, .external = decoder, .owned = nullptr});
}

DecoderDatabase::Result DecoderDatabase::Insert(uint8_t payload_type, DecoderInfo info) {
  // An existing entry stays as it is. To give a payload type another codec, it has to be removed
  // first.
  return decoders_.try_emplace(payload_type, std::move(info)).second ? kOk : kDecoderExists;
}

DecoderDatabase::Result DecoderDatabase::Remove(uint8_t payload_type) {
  // Erasing the entry destroys a decoder created here, while an external one remains the caller's.
  if (decoders_.erase(payload_type) == 0) return kDecoderNotFound;
  if (active_decoder_ == payload_type) active_decoder_ = kNoPayloadType;
  if (active_cng_decoder_ == payload_type) active_cng_decoder_ = kNoPayloadType;
  return kOk;
}

const DecoderDatabase::DecoderInfo* DecoderDatabase::GetDecoderInfo(uint8_t payload_type) const {
  const auto entry = decoders_.find(payload_type);
  return entry == decoders_.end() ? nullptr : &entry->second;
}

uint8_t DecoderDatabase::GetRtpPayloadType(NetEqDecoder codec_type) const {
  // The map is sorted by payload type, so the first match is the lowest.
  const auto entry = std::ranges::find_if(
      decoders_, [=](const auto& decoder) { return decoder.second.codec_type == codec_type; });
  return entry == decoders_.end() ? kNoPayloadType : entry->first;
}

AudioDecoder* DecoderDatabase::GetDecoder(uint8_t payload_type) {
  const auto entry = decoders_.find(payload_type);
  // DTMF and RED are registered like codecs, but no decoder is to be created for them.
  if (entry == decoders_.end() || IsDtmf(payload_type) || IsRed(payload_type)) return nullptr;
  DecoderInfo& info = entry->second;
  if (info.decoder() == nullptr) {
    info.owned = AudioDecoder::CreateAudioDecoder(info.codec_type);
    // If creation fails, null is returned and the next call tries again.
    if (info.owned != nullptr) info.owned->Init();
  }
  return info.decoder();
}

bool DecoderDatabase::IsType(uint8_t payload_type, NetEqDecoder codec_type) const {
  const DecoderInfo* info = GetDecoderInfo(payload_type);
  return info != nullptr && info->codec_type == codec_type;
}

bool DecoderDatabase::IsComfortNoise(uint8_t payload_type) const {
  const DecoderInfo* info = GetDecoderInfo(payload_type);
  // This relies on the comfort noise codecs being consecutive in NetEqDecoder, from the first to
  // the last named here.
  return info != nullptr && info->codec_type >= kNetEqCngNb && info->codec_type <= kNetEqCngSwb48;
}

bool DecoderDatabase::IsOQTA(uint8_t payload_type) const {
  return IsType(payload_type, kNetEqOqta) || IsType(payload_type, kNetEqRyxa);
}

// Whether the decoder is new must be settled before Activate overwrites the active type. An
// unregistered type is never reported as new, and neither is the one already active.
DecoderDatabase::Result DecoderDatabase::SetActiveDecoder(uint8_t payload_type, bool* new_decoder) {
  *new_decoder = decoders_.contains(payload_type) && payload_type != active_decoder_;
  return Activate(payload_type, &active_decoder_);
}

DecoderDatabase::Result DecoderDatabase::SetActiveCngDecoder(uint8_t payload_type) {
  return Activate(payload_type, &active_cng_decoder_);
}

DecoderDatabase::Result DecoderDatabase::Activate(uint8_t payload_type, uint8_t* active) {
  // An unknown type leaves the active one and its decoder untouched.
  if (!decoders_.contains(payload_type)) return kDecoderNotFound;
  const auto previous = decoders_.find(*active);
  // Activating the same type again keeps the decoder with its state. After a switch the former
  // type stays registered, and GetDecoder creates a fresh decoder if it's used again; an external
  // one isn't touched. No entry is found if nothing was active.
  if (*active != payload_type && previous != decoders_.end()) previous->second.owned.reset();
  *active = payload_type;
  return kOk;
}

DecoderDatabase::Result DecoderDatabase::CheckPayloadTypes(const PacketList& packets) const {
  // An empty list passes, as it holds no unknown type.
  const bool all_known = std::ranges::all_of(
      packets, [this](const Packet& packet) { return decoders_.contains(packet.payload_type); });
  return all_known ? kOk : kDecoderNotFound;
}

}  // namespace VoctaRTC
