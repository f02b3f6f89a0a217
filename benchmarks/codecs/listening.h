// The speech that codecs are measured on, and the measure.
#pragma once

#include <optional>
#include <string>

#include "testing/codec_checks/codec_checks.h"

namespace listening {

struct Speech {
  std::string source;
  codec_checks::Signal samples;
};

// The speakers that training holds out, where `make tables` has left them; else the example's recording.
const Speech& SpeechAt(int rate);

// Means in dB over bands as wide as the ear's, without the pauses.
struct Quality {
  double low_distance = 0;                   // of the decoded spectrum from the original, up to 4 kHz
  std::optional<double> high_distance = {};  // from there to at most 14 kHz
  double signal_to_noise = 0;                // says nothing of a vocoder
};

// The delay of `decoded` in samples, up to 80 ms.
size_t Delay(const codec_checks::Signal& original, const codec_checks::Signal& decoded, int rate);

Quality Listen(const codec_checks::Signal& original, const codec_checks::Signal& decoded, int rate,
               size_t delay);

}  // namespace listening
