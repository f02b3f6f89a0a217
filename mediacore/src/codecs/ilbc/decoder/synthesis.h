#pragma once

#include "codecs/ilbc/high_pass.h"

namespace ilbc {

// Turns excitation into sound in place, through the record's synthesis memory and output filter. Each filter
// takes an equal part of the samples.
inline void Synthesise(IlbcDecoderRecord& record, std::span<const Filter> filters, Samples samples) {
  WithMemory<kMaxFrameLength> buffer;
  std::ranges::copy(samples, std::ranges::copy(record.synthesis_memory, buffer.all.begin()).out);
  const Samples sound = buffer.first(Length(samples));
  const size_t part = samples.size() / filters.size();
  for (size_t i = 0; i < filters.size(); ++i) AllPole(filters[i], sound.subspan(i * part, part));
  std::ranges::copy(sound.last(kOrder), record.synthesis_memory.begin());
  std::ranges::copy(sound, samples.begin());
  VrtcIlbcfix_HpOutput(samples, record.high_pass);
}

}  // namespace ilbc
