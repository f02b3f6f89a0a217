// What the floating-point encoder has to code in frames of 30 ms. The settings are the sampling rate and then
// bit rates, which take turns.
#include <memory>

#include "codecs/isac/float/instance.h"
#include "codecs/training/collector.h"

namespace isac {
namespace {

constexpr int kValueBits = 17;  // after the point
constexpr int kFramesAtOneRate = 25;

std::vector<int32_t> Logarithms(auto gains) {
  for (double& gain : gains) gain = std::log(gain);
  return training::Fixed(gains, kValueBits);
}

void AddModel(const char* name, IsacBitStream& stream, training::Rows& rows) {
  // Reads from where the stream stands, so the fields before the model must be consumed first. A
  // failed read adds no row.
  if (ModelSymbols model; ReadModel(stream, model) >= 0) rows.Add(name, model.reflections, model.gain);
}

void AddLowerBand(const IsacLowerBandEncoder& encoder, training::Rows& rows) {
  constexpr const char* kLagRows[] = {"lagsLo", "lagsMid", "lagsHi"};
  // Decodes the encoder's own packet to get at the symbols it chose. The header and frame symbols
  // are read in stream order to reach the model, while shape and gain come unquantised from the
  // analysis.
  IsacBitStream stream(encoder.bitStream.buffer);
  Header header;
  FrameSymbols symbols;
  ReadHeader(stream, header);
  ReadFrameSymbols(stream, symbols);
  AddModel("spectrum", stream, rows);
  rows.Add("pitch_gain", symbols.pitch_gain);
  // The pitch gains select the lag tables, so lags coded with different tables land in different
  // rows; a shift of -1 selects the first.
  rows.Add(kLagRows[LagTablesFor(PitchGainsOf(symbols.pitch_gain)).shift + 1], symbols.lags);
  rows.Add("Shape", training::Fixed(encoder.analysed.Shape(), kValueBits));
  rows.Add("Gain", Logarithms(encoder.analysed.Gains()));
}

void AddUpperBand(const IsacUpperBandEncoder& encoder, training::Rows& rows) {
  const UpperBandTables& tables = UpperBandTablesFor(encoder.stored.bandwidthKHz);
  const UpperLars lars = VrtcIsac_Poly2LarUB(encoder.analysedVectors, tables);
  rows.Add("shape" + std::to_string(encoder.stored.bandwidthKHz),
           training::Fixed(std::span(lars).first(tables.shape_count()), kValueBits));
  for (int set = 0; set < tables.gain_sets; ++set)
    rows.Add("upper_gains", Logarithms(encoder.analysedGains[set]));

  IsacBitStream stream(encoder.bitStream.buffer);
  // Jitter and bandwidth are decoded just to move the stream past them.
  int ignored = 0;
  UpperFilters filters;
  VrtcIsac_DecodeJitterInfo(stream, ignored);
  VrtcIsac_DecodeBandwidth(stream, ignored);
  VrtcIsac_DecodeInterpolLpcUb(stream, tables, filters);
  AddModel("upper_spectrum", stream, rows);
}

// Needs at least one bit rate after the sampling rate, since the number of rates is a divisor
// below.
void Collect(std::span<const int16_t> speech, std::span<const int> settings, training::Rows& rows) {
  const int sampling_rate = settings[0];
  const std::span bit_rates = settings.subspan(1);
  const auto codec = std::make_unique<IsacInstance>();
  VrtcIsac_SetEncSampRate(codec.get(), sampling_rate);
  VrtcIsac_EncoderInit(codec.get(), kInstantaneous);
  int frames = 0;
  for (const auto frame : training::Frames(speech, sampling_rate * 30 / 1000)) {
    // Frames 0 to 24 use the first rate and 25 to 49 the second; with two rates, frame 50 returns
    // to the first.
    const int bit_rate = bit_rates[frames++ / kFramesAtOneRate % bit_rates.size()];
    VrtcIsac_Control(codec.get(), bit_rate, 30);
    uint8_t packet[kMaxPayloadBytes];
    int length = 0;
    // The encoder takes blocks of 10 ms, so at 16000 Hz a frame of 480 samples goes in as three of
    // 160. The length kept is that of the last call.
    for (const auto block : training::Frames(frame, sampling_rate / 100))
      length = VrtcIsac_Encode(codec.get(), block.data(), packet);
    if (length <= 0) continue;
    rows.Add("packets", bit_rate, length);
    // A packet wider than 8 kHz adds rows for its upper band alone.
    codec->bandwidthKHz == 8 ? AddLowerBand(codec->lowerBand.encoder, rows)
                             : AddUpperBand(codec->upperBand.encoder, rows);
  }
}

}  // namespace
}  // namespace isac

int main(int argc, char** argv) { return training::RunCollector(argc, argv, isac::Collect); }
