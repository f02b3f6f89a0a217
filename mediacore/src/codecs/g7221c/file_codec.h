#pragma once

#include "common_audio/audio_file/g7221c_codec.h"

namespace g7221c {

// The codec in the form in which the classes for audio files call it.
extern const VoctaRTC::G7221cCodec kFileCodec;

}  // namespace g7221c
