// The libraries that a user would take in place of our codecs. Frames are 20 ms unless said.
#pragma once

#include <memory>

#include "testing/codec_checks/codec_checks.h"

namespace peers {

using CodecPtr = std::unique_ptr<codec_checks::Codec>;

CodecPtr OpusVoice(int rate, int bit_rate, int complexity);
CodecPtr OpusLowDelay(int rate, int bit_rate, int complexity);
// Works at 8, 16 or 32 kHz, in its best mode that keeps the bit rate.
CodecPtr Speex(int rate, int bit_rate, int complexity);
// Works at 3200, 2400 or, with frames of 40 ms, 1600 bit/s. This and the next repeat the last payload for a
// lost one.
CodecPtr Codec2(int bit_rate);
CodecPtr Gsm();

}  // namespace peers
