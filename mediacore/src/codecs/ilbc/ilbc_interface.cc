/*
 * Checks the lengths that callers pass and cuts runs of up to three frames into single ones for
 * the encoder and decoder. The sizes come from block_samples and frame_bytes in the instance,
 * which its Init call sets for one frame length. VrtcIlbcfix_Decode may change that length by
 * itself, while the 20 ms and 30 ms variants go straight to DecodeFrames and keep it.
 */
#include "codecs/ilbc/ilbc_interface.h"

#include <cstring>
#include <new>

#include "codecs/ilbc/decoder/decoder.h"
#include "codecs/ilbc/encoder/encoder.h"

namespace {

constexpr int kMaxFrames = 3;
constexpr int16_t kSpeech = 1;

// Returns 0 unless `total` is one, two or three times `per_frame`.
int FramesIn(int total, int per_frame) {
  // With 160 samples per frame, 480 gives 3, while 200 isn't a whole number of frames and 640
  // would be four, so both give 0. Testing per_frame first avoids a division by zero.
  const int frames = per_frame > 0 && total > 0 && total % per_frame == 0 ? total / per_frame : 0;
  return frames <= kMaxFrames ? frames : 0;
}

template <typename Record>
int16_t Create(Record** instance) {
  VrtcSpl_Init();
  *instance = new (std::nothrow) Record{};
  return *instance ? 0 : -1;
}

// The size is written even when `memory` is null, so a caller can ask for it first and take the
// -1. No constructor runs here: the memory keeps its old bytes until Init sets the fields.
template <typename Record>
int16_t Assign(Record** instance, void* memory, int16_t* words) {
  *instance = static_cast<Record*>(memory);
  *words = sizeof(Record) / sizeof(int16_t);
  return memory ? 0 : -1;
}

ilbc::Samples FrameOf(const IlbcDecoderRecord& record, int16_t* samples, int frame) {
  return ilbc::Samples(samples + frame * record.block_samples, record.block_samples);
}

int16_t DecodeFrames(IlbcDecoderRecord& record, const uint8_t* payload, int length, int16_t* samples,
                     int16_t* speech_type) {
  const int frames = FramesIn(length, record.frame_bytes);
  // Returns before anything is written, so samples, speech type and decoder state stay as they
  // were.
  if (frames == 0) return -1;
  for (int i = 0; i < frames; ++i) {
    const std::span frame(payload + i * record.frame_bytes, record.frame_bytes);
    VrtcIlbcfix_DecodeImpl(record, frame, FrameOf(record, samples, i));
  }
  *speech_type = kSpeech;
  // Three frames of 240 samples make 720 at most, which fits the result.
  return static_cast<int16_t>(frames * record.block_samples);
}

}  // namespace

int16_t VrtcIlbcfix_EncoderCreate(IlbcEncoderRecord** instance) { return Create(instance); }
int16_t VrtcIlbcfix_DecoderCreate(IlbcDecoderRecord** instance) { return Create(instance); }

int16_t VrtcIlbcfix_EncoderFree(IlbcEncoderRecord* instance) {
  delete instance;
  return 0;
}

int16_t VrtcIlbcfix_DecoderFree(IlbcDecoderRecord* instance) {
  delete instance;
  return 0;
}

int16_t VrtcIlbcfix_EncoderAssign(IlbcEncoderRecord** instance, void* memory, int16_t* words) {
  return Assign(instance, memory, words);
}

int16_t VrtcIlbcfix_DecoderAssign(IlbcDecoderRecord** instance, void* memory, int16_t* words) {
  return Assign(instance, memory, words);
}

int16_t VrtcIlbcfix_EncoderInit(IlbcEncoderRecord* instance, int16_t frame_ms) {
  return VrtcIlbcfix_InitEncode(*instance, frame_ms) < 0 ? -1 : 0;
}

int16_t VrtcIlbcfix_Encode(IlbcEncoderRecord* instance, const int16_t* samples, int16_t count,
                           uint8_t* payload) {
  const int frames = FramesIn(count, instance->block_samples);
  if (frames == 0) return -1;
  for (int i = 0; i < frames; ++i) {
    VrtcIlbcfix_EncodeImpl(*instance,
                           std::span(samples + i * instance->block_samples, instance->block_samples),
                           std::span(payload + i * instance->frame_bytes, instance->frame_bytes));
  }
  return static_cast<int16_t>(frames * instance->frame_bytes);
}

int16_t VrtcIlbcfix_DecoderInit(IlbcDecoderRecord* instance, int16_t frame_ms) {
  // A decoder starts with its enhancer on.
  return VrtcIlbcfix_InitDecode(*instance, frame_ms, true) < 0 ? -1 : 0;
}

int16_t VrtcIlbcfix_DecoderInit20Ms(IlbcDecoderRecord* instance) {
  return VrtcIlbcfix_DecoderInit(instance, 20);
}
int16_t VrtcIlbcfix_Decoderinit30Ms(IlbcDecoderRecord* instance) {
  return VrtcIlbcfix_DecoderInit(instance, 30);
}

int16_t VrtcIlbcfix_Decode(IlbcDecoderRecord* instance, const uint8_t* payload, int16_t length,
                           int16_t* samples, int16_t* speech_type) {
  const ilbc::Mode& other = *ilbc::FindMode(instance->frame_ms == 20 ? 30 : 20);
  // No length fits both modes, as 38 and 50 have no common multiple up to 150. A 20 ms instance
  // given 50 bytes therefore restarts at 30 ms, keeping its enhancer setting, while 76 bytes leave
  // it as it is.
  if (FramesIn(length, other.frame_bytes) > 0)
    VrtcIlbcfix_InitDecode(*instance, other.frame_ms, instance->enhancer_on);
  return DecodeFrames(*instance, payload, length, samples, speech_type);
}

int16_t VrtcIlbcfix_Decode20Ms(IlbcDecoderRecord* instance, const uint8_t* payload, int16_t length,
                               int16_t* samples, int16_t* speech_type) {
  return DecodeFrames(*instance, payload, length, samples, speech_type);
}

int16_t VrtcIlbcfix_Decode30Ms(IlbcDecoderRecord* instance, const uint8_t* payload, int16_t length,
                               int16_t* samples, int16_t* speech_type) {
  return DecodeFrames(*instance, payload, length, samples, speech_type);
}

int16_t VrtcIlbcfix_DecodePlc(IlbcDecoderRecord* instance, int16_t* samples, int16_t frames) {
  // A block length of 0 means that no frame length has been set, so there is no size to conceal.
  if (instance->block_samples == 0) return -1;
  // An empty payload stands for a lost frame.
  for (int i = 0; i < frames; ++i) VrtcIlbcfix_DecodeImpl(*instance, {}, FrameOf(*instance, samples, i));
  return static_cast<int16_t>(frames * instance->block_samples);
}

int16_t VrtcIlbcfix_NetEqPlc(IlbcDecoderRecord* instance, int16_t* samples, int16_t frames) {
  // What the enhancer remembers comes from before the gap and no longer joins up with the next
  // frame, so it is dropped and the history marked. Neither `samples` nor `frames` is read, so
  // `samples` may be null.
  instance->enhancer_buffer = {};
  instance->enhancer_history = ilbc::History::kConcealedOutside;
  return 0;
}

void VrtcIlbcfix_version(char* version) { std::strcpy(version, "1.1.1"); }
