// What the encoder at 4 kbit/s looks for in each codebook. Frames near silence teach nothing and are left
// out.
#include <memory>

#include "codecs/hvxc/encoder/frame_analysis.h"
#include "codecs/training/collector.h"

namespace hvxc {
namespace {

using training::Fixed;

constexpr float kMinRms = 20;
// The LSP row uses this precision for its weights too, not kWeightBits.
constexpr int kLspBits = 20;  // after the point
constexpr int kValueBits = 12;
constexpr int kWeightBits = 12;

void Collect(std::span<const int16_t> speech, std::span<const int> settings, training::Rows& rows) {
  const auto analysis = std::make_unique<FrameAnalysis>();
  const LpcFrame& lpc = analysis->lpc();
  const auto add = [&](const char* name, const auto& target) {
    rows.Add(name, Fixed(target.values, kValueBits), Fixed(target.weights, kWeightBits));
  };
  for (const auto samples : training::Frames(speech, kFrameLength)) {
    Frame frame;
    std::ranges::copy(samples, frame.begin());
    // Copied before the analysis runs, because `lpc` refers into the analysis object. The row
    // below pairs this base with the one found after the frame.
    const Lsp previous = lpc.base;
    const HvxcParams params = analysis->IPC_HVXCEncParFrm(frame, {.enhanced = true});
    // Tested only after the analysis, so that quiet frames still pass through it and the next
    // frame follows on from its true predecessor.
    if (Rms(lpc.arys) < kMinRms) continue;

    rows.Add("lsp", Fixed(lpc.rawLsp, kLspBits), Fixed(lpc.weights, kLspBits), Fixed(previous, kLspBits),
             Fixed(lpc.base, kLspBits));
    rows.Add("lsp_indices", params.idLsp);
    // A frame gives rows for one kind of excitation only, so the number of rows differs from name
    // to name.
    if (params.vuv == kUnvoiced) {
      rows.Add("base_gains", Fixed(analysis->noise().base_gains, kValueBits));
      rows.Add("quarter_gains", Fixed(analysis->noise().quarter_gains, kValueBits));
    } else {
      add("envelope", analysis->harmonics().envelope);
      add("remainder", analysis->harmonics().remainder);
    }
  }
}

}  // namespace
}  // namespace hvxc

int main(int argc, char** argv) { return training::RunCollector(argc, argv, hvxc::Collect); }
