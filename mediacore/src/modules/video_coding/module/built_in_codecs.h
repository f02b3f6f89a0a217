#pragma once

#include <cstdint>
#include <memory>

#include "modules/video_coding/codecs/video_decoder.h"
#include "modules/video_coding/codecs/video_encoder.h"

// The codecs that the module can make itself. The profile is read at every call.
namespace VoctaRTC {

inline constexpr uint8_t kVp8PayloadType = 100;
inline constexpr uint8_t kH264PayloadType = 107;

// Whether H.264 goes through the platform: the profile must ask for it, and the evp mode must be off.
bool HardwareEncodingAllowed();
bool HardwareDecodingAllowed();

// Both return null for any type but VP8 and H.264. The codec's hardware flag chooses between the two H.264
// codecs.
std::unique_ptr<VideoEncoder> CreateBuiltInEncoder(const VideoCodec& codec);
std::unique_ptr<VideoDecoder> CreateBuiltInDecoder(const VideoCodec& codec);

}  // namespace VoctaRTC
