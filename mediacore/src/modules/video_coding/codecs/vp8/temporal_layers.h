#pragma once

#include <vpx/vpx_encoder.h>

#include <cstdint>
#include <memory>

#include "modules/video_coding/codecs/codec_records.h"

namespace VoctaRTC {

// Deals frames to temporal layers, so that the upper ones can be left out on the way.
class TemporalLayers {
 public:
  // The encoder looks for one in its codec's extra options. This one makes the number of layers asked for.
  struct Factory {
    virtual ~Factory() = default;
    virtual std::unique_ptr<TemporalLayers> Create(int layers, uint8_t initial_tl0_pic_idx) const;
  };

  virtual ~TemporalLayers() = default;

  // Steps to the next frame, and returns what libvpx may reference and update for it.
  virtual int EncodeFlags(uint32_t timestamp) = 0;
  // Returns false for more than four layers.
  virtual bool ConfigureBitrates(int kbps, int max_kbps, int frame_rate, vpx_codec_enc_cfg_t* config) = 0;
  // Describes the frame just coded; `base_layer_sync` is a key frame.
  virtual void PopulateCodecSpecific(bool base_layer_sync, CodecSpecificInfoVP8* info,
                                     uint32_t timestamp) = 0;
  virtual void FrameEncoded(uint32_t bytes, uint32_t timestamp) {}
  virtual int CurrentLayerId() const = 0;
};

// Its layers follow the frame rate: up to three, and no more than asked for.
struct RealTimeTemporalLayersFactory : TemporalLayers::Factory {
  std::unique_ptr<TemporalLayers> Create(int max_layers, uint8_t initial_tl0_pic_idx) const override;
};

}  // namespace VoctaRTC
