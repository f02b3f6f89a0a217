#include "common_audio/audio_file/simple_wave_write.h"

namespace VoctaRTC {
namespace {

// The header in the order of the file. The format's numbers are little-endian, like the processors this runs
// on.
struct WavHeader {
  char riff[4] = {'R', 'I', 'F', 'F'};
  uint32_t riff_size = 0;
  char wave[4] = {'W', 'A', 'V', 'E'};
  char fmt[4] = {'f', 'm', 't', ' '};
  uint32_t fmt_size = 16;
  uint16_t format = 1;  // PCM
  uint16_t channels;
  uint32_t sample_rate;
  uint32_t byte_rate;
  uint16_t block_align;
  uint16_t bits_per_sample = 16;
  char data[4] = {'d', 'a', 't', 'a'};
  uint32_t data_size = 0;
};
static_assert(sizeof(WavHeader) == 44);

}  // namespace

int SimpleWaveWrite::WriteWavHeader(FILE* file, uint32_t* header_size, unsigned sample_rate,
                                    unsigned channels) {
  const unsigned frame_bytes = channels * sizeof(int16_t);
  const WavHeader header = {.channels = static_cast<uint16_t>(channels),
                            .sample_rate = sample_rate,
                            .byte_rate = sample_rate * frame_bytes,
                            .block_align = static_cast<uint16_t>(frame_bytes)};
  fwrite(&header, sizeof(header), 1, file);
  *header_size += sizeof(header);
  return 0;
}

}  // namespace VoctaRTC
