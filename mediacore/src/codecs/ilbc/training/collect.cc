// The line spectral frequencies that the encoder finds, of frames that aren't near silence.
#include "codecs/ilbc/encoder/encoder.h"
#include "codecs/training/collector.h"

namespace ilbc {
namespace {

constexpr int kMinPeak = 100;

void Collect(std::span<const int16_t> speech, std::span<const int> settings, training::Rows& rows) {
  IlbcEncoderRecord record{};
  std::vector<uint8_t> payload(VrtcIlbcfix_InitEncode(record, 20));
  for (const auto samples : training::Frames(speech, record.block_samples)) {
    VrtcIlbcfix_EncodeImpl(record, samples, payload);
    if (Largest(samples) >= kMinPeak) rows.Add("lsf", record.prev_lsf);
  }
}

}  // namespace
}  // namespace ilbc

int main(int argc, char** argv) { return training::RunCollector(argc, argv, ilbc::Collect); }
