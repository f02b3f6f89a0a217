// Runs the encoder over speech and writes what the tables are trained on: raw little-endian integers, read by
// train.py.
//
//   oqta_collect frames SPEECH.s16 KHZ BIT_RATE PREFIX
//     writes PREFIX.symbols, PREFIX.nlsf and PREFIX.ltp
//   oqta_collect rates SPEECH.s16 KHZ
//     prints the bit rate at each step of OQTA_SNR_table_Q1
//   oqta_collect highband SPEECH.s16 PREFIX
//     writes PREFIX.highband, from speech at 32 kHz
#include <array>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "codecs/oqta/encoder.h"
#include "codecs/oqta/lpc.h"
#include "codecs/oqta/lpc_analysis.h"
#include "codecs/oqta/ltp_analysis.h"
#include "codecs/oqta/qmf.h"
#include "codecs/oqta/sdk.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

std::vector<int16_t> ReadSamples(const char* path) {
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  std::vector<int16_t> samples(static_cast<size_t>(file.tellg()) / 2);
  file.seekg(0);
  file.read(reinterpret_cast<char*>(samples.data()), static_cast<std::streamsize>(2 * samples.size()));
  return samples;
}

class Table {
 public:
  explicit Table(const std::string& path) : file_(path, std::ios::binary) {}
  template <class Values>
  void Write(const Values& values) {
    for (const int32_t value : values) file_.write(reinterpret_cast<const char*>(&value), sizeof value);
  }

 private:
  std::ofstream file_;
};

struct CoreEncoder {
  CoreEncoder(int khz, int bit_rate) : control{khz * 1000, khz * 1000, khz * 20, bit_rate, 0, 2, 1, 0, 0} {
    OQTA_SDK_EncControlStruct defaults;
    OQTA_SDK_InitEncoder(state.get(), &defaults);
    OQTA_SDK_FixInternalRate(state.get(), khz);
  }
  std::span<const uint8_t> Encode(std::span<const int16_t> frame) {
    int16_t bytes = static_cast<int16_t>(packet.size());
    int16_t refresh = 0;
    if (OQTA_SDK_Encode(state.get(), &control, frame.data(), static_cast<int>(frame.size()), packet.data(),
                        &bytes, &refresh) != 0) {
      std::exit(1);
    }
    return {packet.data(), static_cast<size_t>(bytes)};
  }

  OQTA_SDK_EncControlStruct control;
  std::unique_ptr<EncoderState> state = std::make_unique<EncoderState>();
  std::array<uint8_t, 1250> packet{};
};

// What the encoder wanted to code before it looked into the codebooks.
void WriteTargets(EncoderState encoder, Table& nlsf, Table& ltp) {
  FrameControl control;
  PitchResidual residual;
  OQTA_analyse_frame(encoder, control, residual);
  if (encoder.speech_activity_Q8 < 50) return;
  PredictionTargets targets = OQTA_find_prediction_targets(encoder, control, residual);
  if (control.parameters.signal_type == kVoiced) {
    for (int k = 0; k < kSubframes; ++k) {
      ltp.Write(targets.ltp.taps_Q14[k]);
      for (const auto& row : targets.ltp.weights_Q18[k]) ltp.Write(row);
    }
  }
  const std::span<int32_t> frequencies = std::span(targets.nlsf_Q15).first(encoder.lpc_order);
  std::array<int32_t, kMaxLpcOrder> weights;
  OQTA_NLSF_VQ_weights_laroia(std::span(weights).first(frequencies.size()), frequencies);
  nlsf.Write(std::array{control.parameters.signal_type});
  nlsf.Write(frequencies);
  nlsf.Write(std::span(weights).first(frequencies.size()));
}

void CollectFrames(const char* speech, int khz, int bit_rate, const std::string& prefix) {
  const auto samples = ReadSamples(speech);
  CoreEncoder encoder(khz, bit_rate);
  Table symbols(prefix + ".symbols");
  Table nlsf(prefix + ".nlsf");
  Table ltp(prefix + ".ltp");
  const size_t length = 20 * khz;
  for (size_t start = 0; start + length <= samples.size(); start += length) {
    const auto frame = std::span(samples).subspan(start, length);
    if (start > 0) {
      auto copy = std::make_unique<EncoderState>(*encoder.state);
      std::copy(frame.begin(), frame.end(), copy->incoming.begin());
      WriteTargets(*copy, nlsf, ltp);
    }
    RangeCoder coder;
    PacketContext context;
    FrameParameters p;
    std::array<int16_t, kMaxFrameLength> pulses{};
    OQTA_range_dec_init(coder, encoder.Encode(frame));
    OQTA_decode_parameters(coder, context, p, pulses);
    if (coder.error) std::exit(1);
    symbols.Write(std::array{encoder.state->speech_activity_Q8, p.type_offset()});
    symbols.Write(p.gains);
    symbols.Write(p.nlsf);
    symbols.Write(std::array{p.nlsf_interpolation_Q2, p.pitch_lag, p.pitch_contour, p.periodicity});
    symbols.Write(p.ltp);
    symbols.Write(std::array{p.ltp_scale, p.voice_active});
    symbols.Write(std::span(pulses).first(length));
  }
}

// Of frames with speech, and without the feedback that holds the rate: the quality alone decides.
void MeasureRates(const char* speech, int khz) {
  const auto samples = ReadSamples(speech);
  const size_t length = 20 * khz;
  for (const int snr_Q1 : OQTA_SNR_table_Q1) {
    CoreEncoder encoder(khz, 20000);
    size_t bytes = 0;
    size_t frames = 0;
    for (size_t start = 0; start + length <= samples.size(); start += length) {
      const size_t packet = encoder.Encode(std::span(samples).subspan(start, length)).size();
      encoder.state->snr_Q7 = snr_Q1 * 64;
      encoder.state->buffered_ms = 0;
      if (encoder.state->speech_activity_Q8 < 128) continue;
      bytes += packet;
      ++frames;
    }
    std::printf("%.0f\n", static_cast<double>(bytes) * 8 * 50 / static_cast<double>(frames));
  }
}

void CollectHighBand(const char* speech, const std::string& prefix) {
  const auto samples = ReadSamples(speech);
  Table table(prefix + ".highband");
  constexpr size_t kFrame = 640;
  constexpr size_t kOrder = 8;
  constexpr size_t kSubframe = 80;
  QmfAnalysisMemory memory;
  std::vector<int16_t> high(kOrder);
  std::array<int16_t, kFrame / 2> low_band;
  std::array<int16_t, kFrame / 2> high_band;
  for (size_t start = 0; start + kFrame <= samples.size(); start += kFrame) {
    qmf_decomp(std::span(samples).subspan(start, kFrame), h0, low_band.data(), high_band.data(), memory);
    high.insert(high.end(), high_band.begin(), high_band.end());
  }
  for (size_t start = kOrder; start + kFrame / 2 <= high.size(); start += kFrame / 2) {
    std::array<int16_t, kSubframes*(kOrder + kSubframe)> blocks;
    int64_t energy = 0;
    for (size_t k = 0; k < kSubframes; ++k) {
      const auto block = std::span(high).subspan(start + k * kSubframe - kOrder, kOrder + kSubframe);
      std::copy(block.begin(), block.end(), blocks.begin() + k * block.size());
      for (const int32_t sample : block) energy += sample * sample;
    }
    if (energy < 320 * 25) continue;
    std::array<int32_t, kOrder> nlsf;
    OQTA_find_LPC_FIX(nlsf, {}, blocks);
    table.Write(nlsf);
  }
}

}  // namespace
}  // namespace oqta

int main(int argc, char** argv) {
  const std::string_view mode = argc > 3 ? argv[1] : "";
  if (mode == "frames" && argc == 6) {
    oqta::CollectFrames(argv[2], std::atoi(argv[3]), std::atoi(argv[4]), argv[5]);
  } else if (mode == "rates" && argc == 4) {
    oqta::MeasureRates(argv[2], std::atoi(argv[3]));
  } else if (mode == "highband" && argc == 4) {
    oqta::CollectHighBand(argv[2], argv[3]);
  } else {
    std::fprintf(stderr, "see the top of collect.cc\n");
    return 2;
  }
  return 0;
}
