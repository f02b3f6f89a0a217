#pragma once

#include "common_audio/audio_file/g7221c_codec.h"

namespace g7221c {

// The codec as the audio files take it.
extern const VoctaRTC::G7221cCodec kFileCodec;

}  // namespace g7221c
