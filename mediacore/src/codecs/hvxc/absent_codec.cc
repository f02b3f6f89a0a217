// Stands in until the codec is built: none can be created.
#include "codecs/hvxc/hvxc_interface.h"

// Clears the pointer as well as failing, so a caller that goes on to free it passes null and not
// an uninitialised value.
int VoctaRtcHvxc_CreateEncoder(HvxcEncInst** instance) {
  *instance = nullptr;
  return -1;
}

int VoctaRtcHvxc_CreateDecoder(HvxcDecInst** instance) {
  *instance = nullptr;
  return -1;
}

int VoctaRtcHvxc_EncoderInit(HvxcEncInst* instance, int32_t bit_rate) { return -1; }
// Succeeds for whatever it is given, null included, so clean-up after a failed creation reports no
// second error.
int VoctaRtcHvxc_FreeEncoder(HvxcEncInst* instance) { return 0; }
int VoctaRtcHvxc_Encode(HvxcEncInst* instance, const int16_t* samples, int16_t count, int16_t capacity,
                        uint8_t* payload) {
  return -1;
}

int VoctaRtcHvxc_DecoderInit(HvxcDecInst* instance, int32_t bit_rate) { return -1; }
int VoctaRtcHvxc_FreeDecoder(HvxcDecInst* instance) { return 0; }
int VoctaRtcHvxc_Decode(HvxcDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                        int16_t* speech_type) {
  return -1;
}
