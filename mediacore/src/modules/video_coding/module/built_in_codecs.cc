#include "modules/video_coding/module/built_in_codecs.h"

#include <iterator>

#include "common_video/video_mode.h"
#include "modules/video_coding/codecs/h264/av_decoder.h"
#include "modules/video_coding/codecs/h264/av_encoder.h"
#include "modules/video_coding/codecs/h264/hardware/hardware_decoder.h"
#include "modules/video_coding/codecs/h264/hardware/hardware_encoder.h"
#include "modules/video_coding/codecs/vp8/vp8.h"
#include "modules/video_coding/video_coding.h"
#include "profile/device_profile.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

namespace profile = vocta::profile;

// Where the key is absent the device check assumes a hardware encoder, but it is only used when asked for.
constexpr profile::Setting<bool> kHardwareEncodingWanted{profile::kH264HardwareEncoding.key};

constexpr VideoCodecType kCodecList[] = {kVideoCodecVP8, kVideoCodecH264};

struct VideoSize {
  int32_t id;
  const char* name;
  int32_t width;
  int32_t height;
};
constexpr VideoSize kVideoSizes[] = {
    {22, "QCIF", 176, 144},    {31, "HCIF", 264, 216}, {39, "QVGA", 320, 240},      {48, "CIF", 352, 288},
    {55, "TVR", 512, 320},     {61, "HVGA", 480, 360}, {70, "NHD", 640, 360},       {77, "VGA", 640, 480},
    {82, "QFULLHD", 960, 540}, {90, "WHD", 1280, 720}, {97, "FULLHD,", 1920, 1080},
};

VideoCodec DefaultSettings(VideoCodecType type) {
  VideoCodec codec = {.type = type,
                      .width = 640,
                      .height = 360,
                      .start_bitrate = 200,
                      .min_bitrate = 30,
                      .max_framerate = 15};
  if (type == kVideoCodecVP8) {
    codec.set_name("VP8");
    codec.payload_type = kVp8PayloadType;
    codec.max_qp = 63;
    // On a narrow line even the coarsest pictures are too many.
    codec.vp8 = {.resilience = 1,
                 .temporal_layers = 1,
                 .denoising = true,
                 .frame_dropping = true,
                 .key_frame_interval = 10};
  } else {
    codec.set_name("H264");
    codec.payload_type = kH264PayloadType;
    codec.max_qp = 37;
    codec.h264 = {.frame_dropping = true, .key_frame_interval = profile::get(profile::kH264KeyFrameInterval)};
  }
  return codec;
}

}  // namespace

uint8_t VideoCodingModule::NumberOfCodecs() { return std::size(kCodecList); }

int32_t VideoCodingModule::Codec(uint8_t index, VideoCodec* codec) {
  return Codec(index < NumberOfCodecs() ? kCodecList[index] : kVideoCodecUnknown, codec);
}

int32_t VideoCodingModule::Codec(VideoCodecType type, VideoCodec* codec) {
  if (!codec) return kVcmParameterError;
  if (std::ranges::count(kCodecList, type) == 0) return kVcmGeneralError;
  *codec = DefaultSettings(type);
  return kVcmOk;
}

int32_t VideoCodingModule::NumberOfSizes() { return std::size(kVideoSizes); }

int32_t VideoCodingModule::CodecSize(int32_t index, int32_t* width, int32_t* height) {
  if (index < 0 || index >= NumberOfSizes() || !width || !height) return kVcmGeneralError;
  *width = kVideoSizes[index].width;
  *height = kVideoSizes[index].height;
  return kVcmOk;
}

bool HardwareEncodingAllowed() {
  const bool allowed =
      profile::get(kHardwareEncodingWanted) && !g_tv_fec && H264HardwareEncoder::isH264HardwareSupported();
  if (allowed) Trace::Add(kTraceInfo, kTraceVideoCoding, -1, "H264 Hardware Encode");
  return allowed;
}

bool HardwareDecodingAllowed() {
  const bool allowed = profile::get(profile::kH264HardwareDecoding) && !g_tv_fec &&
                       H264HardwareDecoder::isH264HardwareSupported();
  if (allowed) Trace::Add(kTraceInfo, kTraceVideoCoding, -1, "H264 Hardware Decode");
  return allowed;
}

std::unique_ptr<VideoEncoder> CreateBuiltInEncoder(const VideoCodec& codec) {
  if (codec.type == kVideoCodecVP8) return VP8Encoder::Create();
  if (codec.type != kVideoCodecH264) return nullptr;
  if (codec.hardware) return H264HardwareEncoder::Create();
  return std::make_unique<AVEncoder>();
}

std::unique_ptr<VideoDecoder> CreateBuiltInDecoder(const VideoCodec& codec) {
  if (codec.type == kVideoCodecVP8) return VP8Decoder::Create();
  if (codec.type != kVideoCodecH264) return nullptr;
  if (codec.hardware) return H264HardwareDecoder::Create();
  return std::make_unique<AVDecoder>();
}

}  // namespace VoctaRTC
