#include "modules/video_coding/module/codec_database.h"

#include <algorithm>
#include <cstring>
#include <tuple>

#include "modules/video_coding/module/built_in_codecs.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int32_t kMaxCores = 32;
constexpr uint32_t kMaxStartKbps = 1'000'000;

uint32_t DefaultMaxKbps(const VideoCodec& codec) {
  const uint32_t pixels = uint32_t{codec.width} * codec.height;
  if (pixels < 320 * 240) return 360;
  return pixels <= 640 * 480 ? 540 : 900;
}

VideoCodec CompleteSendCodec(VideoCodec codec) {
  codec.name[sizeof(codec.name) - 1] = '\0';
  codec.simulcast_stream_count = std::min<int>(codec.simulcast_stream_count, kMaxSimulcastStreams);
  if (codec.max_bitrate == 0) codec.max_bitrate = DefaultMaxKbps(codec);
  codec.start_bitrate = std::min(codec.start_bitrate, codec.max_bitrate);
  codec.hardware = codec.type == kVideoCodecH264 && HardwareEncodingAllowed();
  codec.reserved_flag = false;
  return codec;
}

// What an encoder can't change while it runs, besides the codec's own block and the simulcast streams.
auto FixedSettings(const VideoCodec& codec) {
  return std::tuple(codec.type, std::string_view(codec.name), codec.payload_type, codec.width, codec.height,
                    codec.max_bitrate, codec.min_bitrate, codec.max_qp, codec.simulcast_stream_count,
                    codec.mode, codec.extra_options);
}

}  // namespace

void VCMCodecDataBase::ResetSender() {
  encoder_.reset();
  periodic_key_frames_ = false;
}

bool VCMCodecDataBase::SetSendCodec(const VideoCodec& codec, int32_t cores, int32_t max_payload_size,
                                    VCMEncodedFrameCallback& callback) {
  if (cores < 1 || cores > kMaxCores || codec.payload_type == 0 || codec.start_bitrate > kMaxStartKbps ||
      codec.type == kVideoCodecUnknown) {
    return false;
  }
  if (max_payload_size < 1) max_payload_size = kDefaultPayloadSize;
  const VideoCodec completed = CompleteSendCodec(codec);
  const bool reset = pending_encoder_reset_ || cores != cores_ || max_payload_size != max_payload_size_ ||
                     RequiresEncoderReset(completed);
  send_codec_ = completed;
  cores_ = cores;
  max_payload_size_ = max_payload_size;
  if (!reset) return encoder_->RegisterEncodeCallback(callback) >= 0;

  encoder_.reset();
  callback.SetPayloadType(codec.payload_type);
  std::unique_ptr<VCMGenericEncoder> encoder = CreateEncoder();
  if (!encoder) {
    Trace::Add(kTraceError, kTraceVideoCoding, id_, "Failed to create encoder: %s.", send_codec_.name);
    return false;
  }
  if (encoder->InitEncode(send_codec_, cores_, max_payload_size_) < 0) {
    Trace::Add(kTraceError, kTraceVideoCoding, id_, "Failed to initialize encoder: %s.", send_codec_.name);
    return false;
  }
  if (encoder->RegisterEncodeCallback(callback) < 0) return false;
  encoder->codec().SetPeriodicKeyFrames(periodic_key_frames_);
  encoder_ = std::move(encoder);
  pending_encoder_reset_ = false;
  return true;
}

bool VCMCodecDataBase::RequiresEncoderReset(const VideoCodec& codec) const {
  return !encoder_ || FixedSettings(codec) != FixedSettings(send_codec_) ||
         (codec.type == kVideoCodecVP8 && codec.vp8 != send_codec_.vp8) ||
         (codec.type == kVideoCodecH264 && codec.h264 != send_codec_.h264) ||
         !std::equal(codec.simulcast_streams.begin(),
                     codec.simulcast_streams.begin() + codec.simulcast_stream_count,
                     send_codec_.simulcast_streams.begin());
}

std::unique_ptr<VCMGenericEncoder> VCMCodecDataBase::CreateEncoder() const {
  if (send_codec_.payload_type == external_encoder_.payload_type) {
    return std::make_unique<VCMGenericEncoder>(*external_encoder_.encoder, external_encoder_.internal_source);
  }
  std::unique_ptr<VideoEncoder> encoder = CreateBuiltInEncoder(send_codec_);
  return encoder ? std::make_unique<VCMGenericEncoder>(std::move(encoder)) : nullptr;
}

void VCMCodecDataBase::RegisterExternalEncoder(VideoEncoder& encoder, uint8_t payload_type,
                                               bool internal_source) {
  external_encoder_ = {.encoder = &encoder, .payload_type = payload_type, .internal_source = internal_source};
  pending_encoder_reset_ = true;
}

bool VCMCodecDataBase::DeregisterExternalEncoder(uint8_t payload_type) {
  if (!external_encoder_.encoder || payload_type != external_encoder_.payload_type) return false;
  if (send_codec_.payload_type == payload_type) encoder_.reset();
  external_encoder_ = {};
  return true;
}

bool VCMCodecDataBase::SetPeriodicKeyFrames(bool enable) {
  periodic_key_frames_ = enable;
  return !encoder_ || encoder_->codec().SetPeriodicKeyFrames(enable) == kCodecOk;
}

void VCMCodecDataBase::ResetReceiver() {
  ReleaseDecoder();
  receive_codecs_.clear();
  external_decoders_.clear();
}

bool VCMCodecDataBase::RegisterReceiveCodec(const VideoCodec& codec, int32_t cores) {
  if (cores < 0) return false;
  Trace::Add(kTraceInfo, kTraceVideoCoding, id_,
             "Codec: %s, Payload type %d, Height %d, Width %d, Bitrate %d,Framerate %d.", codec.name,
             codec.payload_type, codec.height, codec.width, codec.start_bitrate, codec.max_framerate);
  DeregisterReceiveCodec(codec.payload_type);
  if (codec.type == kVideoCodecUnknown) return false;
  receive_codecs_[codec.payload_type] = {.settings = codec, .cores = cores};
  return true;
}

// The decoder stays until the next frame finds its payload type changed.
bool VCMCodecDataBase::DeregisterReceiveCodec(uint8_t payload_type) {
  if (receive_codecs_.erase(payload_type) == 0) return false;
  if (receive_codec_.payload_type == payload_type) receive_codec_ = {};
  return true;
}

void VCMCodecDataBase::RegisterExternalDecoder(VideoDecoder& decoder, uint8_t payload_type,
                                               bool internal_render_timing) {
  StopUsingExternalDecoder(payload_type);
  external_decoders_[payload_type] = {.decoder = &decoder, .internal_render_timing = internal_render_timing};
}

bool VCMCodecDataBase::DeregisterExternalDecoder(uint8_t payload_type) {
  StopUsingExternalDecoder(payload_type);
  if (external_decoders_.erase(payload_type) == 0) return false;
  DeregisterReceiveCodec(payload_type);
  return true;
}

// The decoder's owner may delete it next, even if its receive codec has gone before.
void VCMCodecDataBase::StopUsingExternalDecoder(uint8_t payload_type) {
  const auto external = external_decoders_.find(payload_type);
  if (external == external_decoders_.end() || !decoder_) return;
  if (receive_codec_.payload_type == payload_type || &decoder_->codec() == external->second.decoder) {
    ReleaseDecoder();
  }
}

VCMGenericDecoder* VCMCodecDataBase::GetDecoder(uint8_t payload_type, VCMDecodedFrameCallback& callback) {
  if (payload_type == 0 || payload_type == receive_codec_.payload_type) return decoder_.get();
  ReleaseDecoder();
  const auto registered = receive_codecs_.find(payload_type);
  if (registered == receive_codecs_.end()) {
    Trace::Add(kTraceError, kTraceVideoCoding, id_, "Unknown payload type: %u", payload_type);
    return nullptr;
  }
  VideoCodec codec = registered->second.settings;
  codec.hardware = codec.type == kVideoCodecH264 && HardwareDecodingAllowed();
  decoder_ = CreateDecoder(codec, registered->second.cores);
  if (!decoder_) return nullptr;

  receive_codec_ = codec;
  if (VCMReceiveCallback* const user = callback.UserReceiveCallback()) user->IncomingCodecChanged(codec);
  if (decoder_->RegisterDecodeCompleteCallback(callback) < 0) ReleaseDecoder();
  return decoder_.get();
}

std::unique_ptr<VCMGenericDecoder> VCMCodecDataBase::CreateDecoder(const VideoCodec& codec,
                                                                   int32_t cores) const {
  std::unique_ptr<VCMGenericDecoder> decoder;
  if (const auto external = external_decoders_.find(codec.payload_type);
      external != external_decoders_.end()) {
    decoder = std::make_unique<VCMGenericDecoder>(id_, *external->second.decoder);
  } else if (std::unique_ptr<VideoDecoder> built_in = CreateBuiltInDecoder(codec)) {
    decoder = std::make_unique<VCMGenericDecoder>(id_, std::move(built_in));
  } else {
    Trace::Add(kTraceError, kTraceVideoCoding, id_, "CreateDecoder %p failed for payload type: %u", this,
               codec.payload_type);
    return nullptr;
  }
  if (decoder->codec().InitDecode(&codec, cores) >= 0) return decoder;
  Trace::Add(kTraceError, kTraceVideoCoding, id_,
             "InitDecode %p failed for payload type: %u settings %p cores %d", decoder.get(),
             codec.payload_type, &codec, cores);
  return nullptr;
}

void VCMCodecDataBase::ReleaseDecoder() {
  decoder_.reset();
  receive_codec_ = {};
}

bool VCMCodecDataBase::SupportsRenderScheduling() const {
  if (!decoder_ || !decoder_->External()) return true;
  const auto external = external_decoders_.find(receive_codec_.payload_type);
  return external == external_decoders_.end() || external->second.internal_render_timing;
}

void VCMCodecDataBase::CopyDecoder(const VCMGenericDecoder& other, VCMDecodedFrameCallback& callback) {
  std::unique_ptr<VCMGenericDecoder> copy = other.Copy();
  if (copy && copy->RegisterDecodeCompleteCallback(callback) >= 0) decoder_ = std::move(copy);
}

}  // namespace VoctaRTC
