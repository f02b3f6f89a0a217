#pragma once

namespace VoctaRTC {

inline constexpr int kMaxTemporalLayers = 4;

// The share of the bitrate that a temporal layer takes together with those below it, by the number of layers
// less one and the layer.
inline constexpr float kVp8LayerRateAlloction[kMaxTemporalLayers][kMaxTemporalLayers] = {
    {1, 1, 1, 1},
    {0.6f, 1, 1, 1},
    {0.4f, 0.6f, 1, 1},
    {0.25f, 0.4f, 0.6f, 1},
};

}  // namespace VoctaRTC
