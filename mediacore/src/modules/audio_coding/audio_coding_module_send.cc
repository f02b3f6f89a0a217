// The way of captured sound to the transport.
#include <algorithm>
#include <mutex>

#include "common_audio/audio_frame_operations.h"
#include "modules/audio_coding/audio_coding_module_impl.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/modular_order.h"

namespace VoctaRTC::acm2 {
namespace {

// RTP payload types take seven bits, which leaves the top bit of the byte free for this mark.
constexpr uint8_t kLbrFlag = 0x80;  // in the payload type: a copy at a low bit rate
// The distance between renewals of the noise. MarkDtxFrame turns it into frames: with 20 ms frames
// it is every 21st.
constexpr int32_t kNoiseRefreshMs = 420;

// Counts the samples of both channels together: 10 ms of stereo at 16 kHz are 320.
constexpr size_t SamplesOf(const AudioFrame& frame) {
  return static_cast<size_t>(frame.samples_per_channel_ * frame.num_channels_);
}

}  // namespace

int32_t AudioCodingModuleImpl::RegisterTransportCallback(AudioPacketizationCallback* callback) {
  // Deliver reads the pointer and calls it under the same lock. Once this returns, another
  // thread's call to the old callback has therefore ended, and no new one to it will begin.
  const std::scoped_lock lock(callback_lock_);
  packetization_callback_ = callback;
  return 0;
}

int32_t AudioCodingModuleImpl::RegisterAudioFileCallback(ACMAudioFileCallback* callback) {
  audio_file_callback_ = callback;
  return 0;
}

int32_t AudioCodingModuleImpl::Add10MsData(const AudioFrame& frame) {
  // Checked first, as a rate below 100 Hz, zero included, would otherwise pass the comparison
  // below with zero samples.
  if (frame.samples_per_channel_ <= 0) {
    return Fail("Cannot Add 10 ms audio, payload length is negative or zero");
  }
  if (frame.sample_rate_hz_ > 48000) return Fail("Cannot Add 10 ms audio, input frequency not valid");
  // The block must last 10 ms by its own rate: 16000 Hz needs 160 samples per channel, 44100 Hz
  // needs 441.
  if (frame.sample_rate_hz_ / 100 != frame.samples_per_channel_) {
    return Fail("Cannot Add 10 ms audio, input frequency and length doesn't match");
  }
  if (frame.num_channels_ != 1 && frame.num_channels_ != 2) {
    return Fail("Cannot Add 10 ms audio, invalid number of channels.");
  }

  const AudioFrame* converted;
  {
    const std::scoped_lock lock(acm_lock_);
    ACMGenericCodec* const encoder = SendEncoder("Add10MsData");
    if (encoder == nullptr) return -1;
    // The block is mixed down here just when no encoder in use wants stereo. If one does, both
    // channels are kept and Add10MsTo mixes for the encoder that differs.
    const bool to_mono =
        send_codec_.channels == 1 && (!secondary_encoder_ || secondary_send_codec_.channels == 1);
    // One conversion serves both encoders, so the second one gets its sound at the first codec's
    // rate as well.
    converted = input_converter_.Convert(frame, send_codec_.frequency, to_mono);
    if (converted == nullptr) return Fail("Cannot add 10 ms audio, resampling failed");
    // True for a block the capture side has marked as active; an unknown or passive one gives
    // false. The second encoder isn't told.
    encoder->SendAll(frame.vad_activity_ == AudioFrame::kVadActive);
    if (Add10MsTo(*encoder, send_codec_.channels, *converted) < 0) return -1;
    // If this fails, the first encoder has already taken the block, so a caller that adds it again
    // would give it to that encoder twice.
    if (secondary_encoder_ &&
        Add10MsTo(*secondary_encoder_, secondary_send_codec_.channels, *converted) < 0) {
      return -1;
    }
  }
  // Called after acm_lock_ is released, so that slow recording doesn't hold up Process. It gets
  // the converted block rather than the captured one, with its length in bytes: 160 mono samples
  // are 320.
  if (ACMAudioFileCallback* const callback = audio_file_callback_) {
    callback->RecordedAudio(converted->timestamp_, 0, converted->data_,
                            sizeof(int16_t) * SamplesOf(*converted));
  }
  return 0;
}

int32_t AudioCodingModuleImpl::Add10MsTo(ACMGenericCodec& encoder, int32_t channels,
                                         const AudioFrame& frame) {
  // The usual case needs no copy. Otherwise one side is mono and the other stereo, as Add10MsData
  // lets no other channel count in.
  if (frame.num_channels_ == channels) {
    return encoder.Add10MsData(frame.timestamp_, {frame.data_, SamplesOf(frame)});
  }
  std::array<int16_t, 2 * InputConverter::kMaxSamplesPerChannel> remixed;
  if (channels == 1) {
    AudioFrameOperations::StereoToMono(frame.data_, frame.samples_per_channel_, remixed.data());
  } else {
    AudioFrameOperations::MonoToStereo(frame.data_, frame.samples_per_channel_, remixed.data());
  }
  // The length after mixing, over all channels: 160 samples per channel become 320 for a stereo
  // codec and 160 for a mono one.
  const auto length = static_cast<size_t>(frame.samples_per_channel_ * channels);
  return encoder.Add10MsData(frame.timestamp_, std::span(remixed).first(length));
}

int32_t AudioCodingModuleImpl::TimeUntilNextProcess() {
  const std::scoped_lock lock(acm_lock_);
  ACMGenericCodec* const encoder = SendEncoder("TimeUntilNextProcess");
  // Turns samples into milliseconds: 160 samples left at 16000 Hz are 160 / 16 = 10.
  return encoder == nullptr ? -1 : encoder->SamplesLeftToEncode() / (send_codec_.frequency / 1000);
}

int32_t AudioCodingModuleImpl::Process() {
  bool dual_stream;
  {
    const std::scoped_lock lock(acm_lock_);
    // The lock is let go before the chosen method takes it again, and the second codec may be
    // unregistered in between. ProcessDualStream therefore looks for both encoders once more.
    dual_stream = secondary_encoder_ != nullptr;
  }
  return dual_stream ? ProcessDualStream() : ProcessSingleStream();
}

// ---- One codec

int32_t AudioCodingModuleImpl::ProcessSingleStream() {
  // Twice the maximum, because AddRedundancy writes the kept payload behind the new one.
  std::array<uint8_t, 2 * kMaxPayloadBytes> payload;
  std::array<Fragment, 2> fragments;
  SendFrame frame;
  VrtcACMEncodingType type;
  bool redundant;
  bool withheld = false;
  {
    const std::scoped_lock lock(acm_lock_);
    ACMGenericCodec* const encoder = SendEncoder("ProcessSingleStream");
    if (encoder == nullptr) return -1;
    const int32_t length = encoder->Encode(payload, &frame.timestamp, &type);
    if (length < 0) return Fail("ProcessSingleStream(): Encoding Failed");
    // No frame is complete yet, which is normal when a frame spans several 10 ms blocks. Leaving
    // here keeps the silence count and the last payload type as they are.
    if (length == 0) return 0;
    frame.length = static_cast<size_t>(length);

    LabelFrame(type, &frame);
    if (dtx_enabled_ && dtx_mode_ == kDtxMode2) MarkDtxFrame(encoder->GetOQTADTXPkgStatus(), &frame);
    // MarkDtxFrame may have emptied a frame that the encoder called active, hence the test of the
    // length. Noise and silence go out without redundancy.
    redundant = red_enabled_ && frame.length > 0 && (type == kEncodingActive || type == kEncodingPassive);
    if (redundant) {
      // Read before AddRedundancy, which clears first_red_. The withheld payload isn't lost: it
      // has been kept and goes out behind the next one.
      withheld = first_red_;
      AddRedundancy(*encoder, payload, &frame, &fragments);
    } else {
      const auto lbr_length = static_cast<size_t>(encoder->GetLbrDataLength());
      // Taken over when it is a true part of the payload. A negative length becomes a huge number
      // in the cast and is ignored like one that covers the whole frame, so Deliver's subtraction
      // can't go below zero.
      if (lbr_length < frame.length) frame.lbr_length = lbr_length;
    }
  }

  const std::scoped_lock lock(callback_lock_);
  // Without redundancy the span of fragments is empty, which tells Deliver to send the payload as
  // one piece. The result below is the length in bytes, also for a withheld packet.
  if (!withheld) Deliver(frame, payload, std::span(fragments).first(redundant ? fragments.size() : 0));
  return static_cast<int32_t>(frame.length);
}

void AudioCodingModuleImpl::LabelFrame(VrtcACMEncodingType type, SendFrame* frame) {
  switch (type) {
    case kEncodingNothing:
      frame->type = kFrameEmpty;
      // The frame stays what the one before was: after comfort noise it counts as silence in
      // MarkDtxFrame, after speech it doesn't.
      frame->payload_type = previous_payload_type_;
      frame->length = 0;
      break;
    case kEncodingActive:
    case kEncodingPassive:
      frame->type = kAudioFrameSpeech;
      frame->payload_type = static_cast<uint8_t>(send_codec_.payload_type);
      break;
    case kEncodingDtxNb:
    case kEncodingDtxWb:
    case kEncodingDtxSwb:
    case kEncodingDtxFb:
      frame->type = kAudioFrameCN;
      frame->payload_type = cn_payload_types_[type - kEncodingDtxNb];
      // Ends the chain of redundancy, as the kept payload is older than this pause.
      first_red_ = true;
      break;
  }
  // Stored before MarkDtxFrame or AddRedundancy puts in another type, so what is remembered is
  // this label and not the type of the redundancy packet.
  previous_payload_type_ = frame->payload_type;
}

// Silence goes out as empty frames: two that start the receiver's noise, then some that renew it.
void AudioCodingModuleImpl::MarkDtxFrame(int32_t package_status, SendFrame* frame) {
  constexpr int32_t kEmptyPackage = 1;
  constexpr int32_t kRefreshPackage = 2;
  constexpr int32_t kStartFrames = 2;

  // Silence shows in two ways: the codec reports it through package_status, or the frame carries a
  // comfort noise type from LabelFrame. Anything else is speech, or an empty frame after speech.
  bool refresh = false;
  if (package_status == kEmptyPackage || package_status == kRefreshPackage) {
    frame->payload_type = cn_payload_types_[send_codec_.frequency == 16000 ? 1 : 2];
    // The codec itself says when to renew. Apart from that, its first two empty packages are
    // raised to renewals: they move the count from 0 to 1 to 2, and the third stays silent.
    refresh = package_status == kRefreshPackage || dtx_frame_count_ < kStartFrames;
    if (package_status == kEmptyPackage && refresh) ++dtx_frame_count_;
  } else if (std::ranges::find(cn_payload_types_, frame->payload_type) != cn_payload_types_.end()) {
    // A packet of 320 samples at 16000 Hz lasts 20 ms, and 420 / 20 = 21. Counted from 1, frames 1
    // and 2 start the noise and frames 21, 42, 63 and so on renew it.
    const int32_t frame_ms = send_codec_.packet_size * 1000 / send_codec_.frequency;
    // Taken before the count goes up, so that the frames found at 0 and 1 are the two starting
    // ones.
    const bool is_start = dtx_frame_count_ < kStartFrames;
    ++dtx_frame_count_;
    refresh = is_start || dtx_frame_count_ % (kNoiseRefreshMs / frame_ms) == 0;
  } else {
    dtx_frame_count_ = 0;
    // Speech leaves untouched. An empty frame after speech goes on and is marked silent, with the
    // count at 0, so a pause that follows still gets both its starting frames.
    if (frame->type != kFrameEmpty) return;
  }
  frame->type = refresh ? kAudioFrameDtxRefresh : kAudioFrameDtxSilent;
  // Whatever the encoder produced is dropped; the frame type and the payload type carry the
  // message alone.
  frame->length = 0;
  first_red_ = true;

  // The first second of a stream that counts from 0 is marked as speech.
  if (frame->timestamp <= static_cast<uint32_t>(send_codec_.frequency)) {
    frame->type = kAudioFrameSpeech;
    dtx_frame_count_ = 0;
  }
}

// The packet gets the last payload behind the new one, which is kept for the next packet.
void AudioCodingModuleImpl::AddRedundancy(ACMGenericCodec& encoder, std::span<uint8_t> payload,
                                          SendFrame* frame, std::array<Fragment, 2>* fragments) {
  // A view of the front of the buffer. The kept bytes are copied behind it, so it still holds the
  // new payload when Keep reads it.
  const auto fresh = payload.first(frame->length);
  const auto length = static_cast<uint32_t>(fresh.size());
  const auto kept_length = static_cast<uint32_t>(kept_payload_.bytes.size());
  // The age of the repeated payload in timestamp units, 320 for 20 ms at 16 kHz. The unsigned
  // subtraction stays right when the timestamp wraps between the two.
  const auto time_diff = static_cast<uint16_t>(frame->timestamp - kept_payload_.timestamp);
  *fragments = {Fragment{0, length, 0, frame->payload_type},
                Fragment{length, kept_length, time_diff, kept_payload_.payload_type}};
  // Has to come before Keep, which overwrites these bytes with the new payload.
  std::ranges::copy(kept_payload_.bytes, payload.begin() + length);

  std::array<uint8_t, kMaxPayloadBytes> own;  // what the codec itself would repeat
  const int32_t own_length = encoder.GetRedPayload(own);
  // A negative length means the codec has no version of its own, and the full payload is kept.
  // This must happen while the frame still has the codec's payload type, because the next packet
  // names that type for the repeated part.
  Keep(own_length < 0 ? fresh : std::span(own).first(own_length), *frame);
  frame->payload_type = red_payload_type_;
  frame->length += kept_length;
  first_red_ = false;
}

void AudioCodingModuleImpl::Keep(std::span<const uint8_t> payload, const SendFrame& frame) {
  // Copies the bytes, so the caller's buffer may go away. The span must not point into
  // kept_payload_ itself, as the vector can't be assigned from its own range.
  kept_payload_.bytes.assign(payload.begin(), payload.end());
  kept_payload_.timestamp = frame.timestamp;
  kept_payload_.payload_type = frame.payload_type;
}

int32_t AudioCodingModuleImpl::Deliver(const SendFrame& frame, std::span<const uint8_t> payload,
                                       std::span<const Fragment> fragments) {
  // Without a transport the frame is dropped and counts as delivered.
  if (packetization_callback_ == nullptr) return 0;
  if (!fragments.empty()) {
    // The first fragment is the newest, and offsets count from the start of the payload. A
    // low-rate part isn't looked at on this path.
    fragmentation_.fragments.assign(fragments.begin(), fragments.end());
    return packetization_callback_->SendData(frame.type, frame.payload_type, frame.timestamp,
                                             payload.first(frame.length), &fragmentation_);
  }
  const auto [own, lbr] = std::pair(payload.first(frame.length - frame.lbr_length),
                                    payload.subspan(frame.length - frame.lbr_length, frame.lbr_length));
  // The mark is taken off the main packet, so that of the two packets sent here just the copy has
  // it.
  const auto payload_type = static_cast<uint8_t>(frame.payload_type & ~kLbrFlag);
  const int32_t result =
      packetization_callback_->SendData(frame.type, payload_type, frame.timestamp, own, nullptr);
  // The copy has the same frame type and timestamp as the main packet, whose result alone is
  // returned.
  if (!lbr.empty()) {
    packetization_callback_->SendData(frame.type, payload_type | kLbrFlag, frame.timestamp, lbr, nullptr);
  }
  return result;
}

// ---- Two codecs

// A packet holds what both encoders have ready, the newest first. What the second has ready before the first
// waits for the next packet.
int32_t AudioCodingModuleImpl::ProcessDualStream() {
  // Parts are listed before anything is encoded, because their timestamps decide the order in
  // which they are written.
  struct Part {
    uint32_t timestamp;
    int32_t payload_type;
    ACMGenericCodec* encoder;  // null for the kept payload
  };
  std::array<uint8_t, 3 * kMaxPayloadBytes> payload;
  std::array<Fragment, 3> fragments;
  size_t count = 0;
  SendFrame frame;
  {
    const std::scoped_lock lock(acm_lock_);
    ACMGenericCodec* const primary = SendEncoder("ProcessDualStream");
    // Also the answer to a second codec that was unregistered after Process had looked.
    if (primary == nullptr || !secondary_encoder_) return -1;
    std::array<Part, 3> parts;
    if (primary->HasFrameToEncode()) {
      parts[count++] = {primary->EarliestTimestamp(), send_codec_.payload_type, primary};
    }
    if (secondary_encoder_->HasFrameToEncode()) {
      parts[count++] = {secondary_encoder_->EarliestTimestamp(), secondary_send_codec_.payload_type,
                        secondary_encoder_.get()};
    }
    if (count == 0) return 0;
    // Worked out before the kept payload joins the list and raises the count.
    const bool only_secondary = count == 1 && parts[0].encoder != primary;
    if (!kept_payload_.bytes.empty()) {
      parts[count++] = {kept_payload_.timestamp, kept_payload_.payload_type, nullptr};
    } else if (only_secondary) {
      // Nothing is sent this time. If a payload of the second codec were already waiting, both
      // would go out now, even without the first codec.
      return KeepSecondaryPayload();
    }
    // Stable, so parts of the same time stay in the order first codec, second codec, kept payload.
    std::stable_sort(parts.begin(), parts.begin() + count,
                     [](const Part& a, const Part& b) { return IsNewer(a.timestamp, b.timestamp); });

    // The newest part gives the packet its time, and the others state how much older they are.
    // With parts at 1160, 1000 and 1000, the differences are 0, 160 and 160.
    frame.timestamp = parts[0].timestamp;
    frame.payload_type = red_payload_type_;
    for (size_t i = 0; i < count; ++i) {
      const Part& part = parts[i];
      // Each part is written straight behind the last one, so the offset of a fragment is the
      // length so far.
      const auto room = std::span(payload).subspan(frame.length);
      const int32_t length =
          part.encoder == nullptr ? CopyKeptPayload(room) : EncodePart(*part.encoder, room);
      if (length < 0) {
        return Fail("ProcessDualStream(): Encoding of %s encoder Failed",
                    part.encoder == primary ? "primary" : "secondary");
      }
      // A part with nothing to send still gets its fragment, with length 0, which keeps fragments
      // and parts in step.
      fragments[i] = {static_cast<uint32_t>(frame.length), static_cast<uint32_t>(length),
                      static_cast<uint16_t>(frame.timestamp - part.timestamp),
                      static_cast<uint8_t>(part.payload_type)};
      frame.length += static_cast<size_t>(length);
    }
  }
  {
    const std::scoped_lock lock(callback_lock_);
    // On failure the kept payload stays and joins the next packet.
    if (Deliver(frame, payload, std::span(fragments).first(count)) < 0) return -1;
  }
  // Taken a second time because the lock may not be held during delivery. The kept payload is
  // given up once the transport has accepted the packet.
  const std::scoped_lock lock(acm_lock_);
  kept_payload_.bytes.clear();
  return 0;
}

int32_t AudioCodingModuleImpl::CopyKeptPayload(std::span<uint8_t> payload) const {
  // The caller provides the room; the copy itself doesn't check it.
  std::ranges::copy(kept_payload_.bytes, payload.begin());
  return static_cast<int32_t>(kept_payload_.bytes.size());
}

// Returns the payload's length, 0 for a frame with nothing to send, or -1.
int32_t AudioCodingModuleImpl::EncodePart(ACMGenericCodec& encoder, std::span<uint8_t> payload) {
  uint32_t timestamp;
  VrtcACMEncodingType type;
  const int32_t length = encoder.Encode(payload, &timestamp, &type);
  // Bytes that come with kEncodingNothing aren't worth sending and count as 0. Errors pass through
  // unchanged. The encoder's timestamp goes unused, as the callers have asked for it beforehand.
  return length > 0 && type == kEncodingNothing ? 0 : length;
}

int32_t AudioCodingModuleImpl::KeepSecondaryPayload() {
  std::array<uint8_t, kMaxPayloadBytes> payload;
  // Asked for before encoding, while the frame still waits in the encoder.
  const uint32_t timestamp = secondary_encoder_->EarliestTimestamp();
  const int32_t length = EncodePart(*secondary_encoder_, payload);
  if (length < 0) return Fail("ProcessDual(): Encoding of secondary encoder Failed");
  // A length of 0 leaves the kept payload empty, which ProcessDualStream takes as nothing waiting.
  Keep(std::span(payload).first(length),
       {.payload_type = static_cast<uint8_t>(secondary_send_codec_.payload_type), .timestamp = timestamp});
  return 0;
}

}  // namespace VoctaRTC::acm2
