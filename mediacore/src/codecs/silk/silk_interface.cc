/*
 * Fits the core's SDK, which works on untyped blocks of state, to a C-style interface with one
 * instance per direction. Creating an instance asks for the size of the state, allocates it,
 * initialises it and stores the settings. Each later call passes the same state and settings on,
 * so packets have to go through an instance in order. Freeing the instance releases the state with
 * it.
 */
#include "codecs/silk/silk_interface.h"

#include <cstddef>
#include <cstring>
#include <memory>
#include <vector>

#include "codecs/oqta/sdk.h"

// The core of the system's own speech codec codes SILK's frames; SILK's are those of a single band.

struct SilkEncInst {
  // Elements of this type give the block an alignment that suits any ordinary type, as the SDK
  // tells just its size.
  std::vector<std::max_align_t> state;
  oqta::OQTA_SDK_EncControlStruct control;
};

struct SilkDecInst {
  std::vector<std::max_align_t> state;
  oqta::OQTA_SDK_DecControlStruct control;
};

namespace {

std::vector<std::max_align_t> Allocate(int32_t bytes) {
  // The division rounds down and the extra element makes up for it: with elements of 32 bytes, 100
  // bytes take 3 + 1 = 4 of them.
  return std::vector<std::max_align_t>(bytes / sizeof(std::max_align_t) + 1);
}

int Decode(SilkDecInst& decoder, bool lost, const uint8_t* payload, int length, int16_t* samples) {
  int16_t count = 0;
  // The unqualified name is found through the type of the control argument. Calls without an
  // argument from that namespace have to spell out oqta::.
  const int result =
      OQTA_SDK_Decode(decoder.state.data(), &decoder.control, lost, payload, length, samples, &count);
  return result == 0 ? count : -1;
}

}  // namespace

int VoctaRtcSilk_CreateEncoder(SilkEncInst** instance, int32_t sample_rate, int32_t bit_rate) {
  *instance = nullptr;
  int32_t bytes;
  if (oqta::OQTA_SDK_Get_Encoder_Size(&bytes) != 0) return -1;
  // Owned here until the end, so a failure on the way frees it and leaves the caller's pointer
  // null.
  auto encoder = std::make_unique<SilkEncInst>();
  encoder->state = Allocate(bytes);
  if (OQTA_SDK_InitEncoder(encoder->state.data(), &encoder->control) != 0) return -1;
  // Has to follow the initialisation, which is handed the same struct and could replace these
  // values. A packet is 20 ms: 320 samples at 16 kHz.
  encoder->control = {.API_sampleRate = sample_rate,
                      .maxInternalSampleRate = sample_rate,
                      .packetSize = sample_rate / 50,
                      .bitRate = bit_rate,
                      .complexity = 2};
  *instance = encoder.release();
  return 0;
}

// Creation has already initialised the state; this call doesn't reset it.
int VoctaRtcSilk_EncoderInit(SilkEncInst* instance) { return 0; }

int VoctaRtcSilk_FreeEncoder(SilkEncInst* instance) {
  delete instance;
  return 0;
}

int VoctaRtcSilk_Encode(SilkEncInst* instance, const int16_t* samples, int16_t count, int16_t capacity,
                        int16_t* primary_length, uint8_t* payload) {
  // Passes the capacity in and brings the packet's length back. The refresh flag is required by
  // the call and dropped.
  int16_t length = capacity, dtx_refresh;
  if (OQTA_SDK_Encode(instance->state.data(), &instance->control, samples, count, payload, &length,
                      &dtx_refresh) != 0) {
    return -1;
  }
  *primary_length = static_cast<int16_t>(oqta::OQTA_SDK_PrimaryLength(instance->state.data()));
  return length;
}

int VoctaRtcSilk_CreateDecoder(SilkDecInst** instance, int32_t sample_rate) {
  *instance = nullptr;
  int32_t bytes;
  if (oqta::OQTA_SDK_Get_Decoder_Size(&bytes) != 0) return -1;
  auto decoder = std::make_unique<SilkDecInst>();
  decoder->state = Allocate(bytes);
  if (oqta::OQTA_SDK_InitDecoder(decoder->state.data()) != 0) return -1;
  decoder->control.API_sampleRate = sample_rate;
  *instance = decoder.release();
  return 0;
}

int VoctaRtcSilk_DecoderInit(SilkDecInst* instance) { return 0; }

int VoctaRtcSilk_FreeDecoder(SilkDecInst* instance) {
  delete instance;
  return 0;
}

int VoctaRtcSilk_Decode(SilkDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                        int16_t* speech_type) {
  *speech_type = 0;
  return Decode(*instance, false, payload, length, samples);
}

int VoctaRtcSilk_DecodePLC(SilkDecInst* instance, int16_t* samples, int16_t frames) {
  return Decode(*instance, true, nullptr, 0, samples);
}

int VoctaRtcSilk_Version(char* version, int16_t capacity) {
  constexpr char kVersion[] = "1.0.9\n";
  // The size includes the closing zero, so the text of 6 characters needs a capacity of 7.
  if (capacity < static_cast<int>(sizeof(kVersion))) return -1;
  memcpy(version, kVersion, sizeof(kVersion));
  return 0;
}
