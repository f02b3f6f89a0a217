#include "modules/video_coding/codecs/vp8/vp8_encoder.h"

#include <algorithm>
#include <atomic>

#include "common_rtp/random.h"
#include "common_video/scaler.h"
#include "common_video/video_mode.h"
#include "system_wrappers/config.h"
#include "system_wrappers/logging/event_tracer.h"
#include "system_wrappers/logging/jtag.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

enum Resilience : int32_t { kResilienceOff = 0, kResilientStream = 1, kResilientFrames = 2 };

constexpr int kCpuSpeedByComplexity[] = {-6, -5, -4, -3};
constexpr uint16_t kPictureIdMask = 0x7FFF;
constexpr uint32_t kOptimalBufferMs = 600;
constexpr uint32_t kPlainSendKbps = 128;  // what the FEC level divides where no receiver reports a rate

// Numbers the frames of all plain streams for the back channel.
std::atomic<uint32_t> MyFrameCounter = 0;

vp8::StreamMode CurrentMode() {
  if (!g_tv_fec) return vp8::StreamMode::kPlain;
  return gVideoStreamType == 1 ? vp8::StreamMode::kFeedbackWithSizes : vp8::StreamMode::kFeedback;
}

uint32_t Threads(int32_t cores, int64_t pixels) {
  if (cores >= 6 && pixels > 1280 * 960) return 3;
  return cores >= 3 && pixels > 640 * 480 ? 2 : 1;
}

vp8::EncoderCore::Controls ControlsFor(const VideoCodec& codec) {
  const size_t complexity = codec.vp8.complexity;
  // A key frame may fill half of the optimal buffer.
  const uint32_t max_intra_percent = kOptimalBufferMs / 2 * codec.max_framerate / 10;
  return {.cpu_speed = kCpuSpeedByComplexity[complexity < std::size(kCpuSpeedByComplexity) ? complexity : 0],
          .denoising = codec.vp8.denoising,
          .max_intra_percent = std::max(300u, max_intra_percent)};
}

}  // namespace

std::unique_ptr<VP8Encoder> VP8Encoder::Create() { return std::make_unique<VP8EncoderImpl>(); }

int32_t VP8EncoderImpl::InitEncode(const VideoCodec* codec, int32_t cores, uint32_t max_payload_size) {
  if (!codec || codec->max_framerate == 0 || codec->width == 0 || codec->height == 0 || cores < 1 ||
      (codec->max_bitrate > 0 && codec->max_bitrate < codec->start_bitrate)) {
    return kCodecParameterError;
  }
  Release();
  codec_ = *codec;
  frame_rate_ = codec->max_framerate;
  cores_ = cores;
  return Start();
}

int32_t VP8EncoderImpl::Start() {
  main_.reset();
  steering_.reset();
  const Config no_options;
  const Config& options = codec_.extra_options ? *codec_.extra_options : no_options;
  temporal_layers_ = options.Get<TemporalLayers::Factory>().Create(
      std::max<int>(codec_.vp8.temporal_layers, 1), random_32());
  picture_id_ = random_32() & kPictureIdMask;
  time_ = plain_frame_number_ = 0;
  rps_.Init();
  if (const int32_t error = MakeConfiguration()) return error;

  const vp8::StreamMode mode = CurrentMode();
  main_.emplace(mode);
  low_.emplace(mode);
  if (!OpenStreams()) {
    main_.reset();
    return kCodecUninitialized;
  }
  if (mode != vp8::StreamMode::kPlain) {
    if (codec_.max_framerate > 60) codec_.max_framerate = codec_.width <= 640 ? 15 : 30;
    ladder_ = vp8::SizeLadder(codec_);
    steering_.emplace(receivers_, codec_);
  }
  return kCodecOk;
}

int32_t VP8EncoderImpl::MakeConfiguration() {
  const VideoCodecVP8& vp8 = codec_.vp8;
  if (vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &config_, 0) != VPX_CODEC_OK) return kCodecError;
  // With a rate of 0 libvpx codes nothing, whatever the feedback says.
  if (vp8.resilience == kResilientFrames || !SetTargetRate(std::max(codec_.start_bitrate, 1u))) {
    return kCodecParameterError;
  }
  config_.g_w = codec_.width;
  config_.g_h = codec_.height;
  config_.g_timebase = {1, kVideoPayloadTypeFrequency};
  config_.g_error_resilient = vp8.resilience == kResilientStream || vp8.temporal_layers > 1;
  config_.g_lag_in_frames = 0;
  config_.g_pass = VPX_RC_ONE_PASS;
  config_.g_threads = Threads(cores_, int64_t{codec_.width} * codec_.height);
  // The feedback mode drops and resizes by rules of its own.
  config_.rc_dropframe_thresh = vp8.frame_dropping && !g_tv_fec ? 30 : 0;
  config_.rc_resize_allowed = vp8.automatic_resize && !g_tv_fec;
  config_.rc_end_usage = VPX_CBR;
  config_.rc_min_quantizer = 2;
  config_.rc_max_quantizer = codec_.max_qp;
  config_.rc_undershoot_pct = 100;
  config_.rc_overshoot_pct = 15;
  config_.rc_buf_sz = 1000;
  config_.rc_buf_initial_sz = 500;
  config_.rc_buf_optimal_sz = kOptimalBufferMs;
  // libvpx reads the interval only when it begins, and the mode also later.
  if (vp8.key_frame_interval > 0) config_.kf_max_dist = vp8.key_frame_interval;
  config_.kf_mode = KeyFrameMode();
  return kCodecOk;
}

// On a narrow line, regular key frames would undo what the pictures in between have sharpened, and a shared
// screen would stay unreadable. So a large picture has key frames only when a receiver needs one.
vpx_kf_mode VP8EncoderImpl::KeyFrameMode() const {
  const bool only_on_request = codec_.vp8.feedback_mode || (g_tv_fec && pixels() > vp8::kMaxUsualPixels);
  return only_on_request || codec_.vp8.key_frame_interval <= 0 ? VPX_KF_DISABLED : VPX_KF_AUTO;
}

bool VP8EncoderImpl::SetTargetRate(uint32_t kbps) {
  config_.rc_target_bitrate = kbps;
  return temporal_layers_->ConfigureBitrates(kbps, codec_.max_bitrate, codec_.max_framerate, &config_);
}

// The low stream keeps its size while the main one steps along its ladder.
bool VP8EncoderImpl::OpenStreams() {
  low_size_ = {.width = std::max(codec_.width / 2, 1), .height = std::max(codec_.height / 2, 1)};
  return main_->Open(config_, ControlsFor(codec_));
}

bool VP8EncoderImpl::AdoptSize(int width, int height) {
  if (width == codec_.width && height == codec_.height) return true;
  if (width > UINT16_MAX || height > UINT16_MAX) return false;
  config_.g_w = codec_.width = width;
  config_.g_h = codec_.height = height;
  config_.kf_mode = KeyFrameMode();
  // libvpx can't grow beyond the size that it began with, as after a turn of the camera.
  return main_->Fits(width, height) ? main_->Configure(config_) : OpenStreams();
}

int32_t VP8EncoderImpl::RegisterEncodeCompleteCallback(EncodedImageCallback* callback) {
  callback_ = callback;
  return kCodecOk;
}

int32_t VP8EncoderImpl::Release() {
  main_.reset();
  low_.reset();
  steering_.reset();
  temporal_layers_.reset();
  DeRegisterBcManager();
  return kCodecOk;
}

int32_t VP8EncoderImpl::CheckState() const {
  if (!main_) return kCodecUninitialized;
  return main_->in_error() ? kCodecError : kCodecOk;
}

int32_t VP8EncoderImpl::SetChannelParameters(uint32_t packet_loss, int32_t rtt_ms) {
  rps_.SetRtt(rtt_ms);
  return kCodecOk;
}

// Fewer pictures share the whole rate. If they took less, the line would seem to bear more than it does.
int32_t VP8EncoderImpl::SetFrameRateToEncoder(uint32_t frame_rate) {
  if (const int32_t error = CheckState()) return error;
  frame_rate_ = std::clamp<uint32_t>(frame_rate, 1, kVideoPayloadTypeFrequency);
  return kCodecOk;
}

int32_t VP8EncoderImpl::SetMaxVideoBitrate(uint32_t max_kbps, uint32_t target_kbps) {
  if (const int32_t error = CheckState()) return error;
  receivers_.SetMaxBandwidthSend(max_kbps);
  const uint32_t kbps = target_kbps != 0 ? target_kbps : max_kbps;
  if (!steering_ && kbps > 0) {
    codec_.max_bitrate = max_kbps;
    SetTargetRate(kbps);
  }
  return kCodecOk;
}

int32_t VP8EncoderImpl::SetSendFecLevel(uint32_t level) {
  Trace::Add(kTraceInfo, kTraceVideoCoding, -1, "SetSendFecLevel: %d", level);
  if (const int32_t error = CheckState()) return error;
  receivers_.SetFecCfgLevel(level);
  if (steering_) {
    steering_->ApplyFecLevel(level);
  } else if (level != 0) {
    SetTargetRate(uint64_t{kPlainSendKbps} * level / (level + uint64_t{1}));
  }
  return kCodecOk;
}

int32_t VP8EncoderImpl::SetFecMode(int32_t mode, int32_t interval_ms) {
  Trace::Add(kTraceInfo, kTraceVideoCoding, -1, "SetFecMode: %d, interval %d", mode, interval_ms);
  if (const int32_t error = CheckState()) return error;
  receivers_.SetFecMode(mode, interval_ms);
  return kCodecOk;
}

void VP8EncoderImpl::ForceQuickEncKeyFrame(bool force) {
  if (steering_) steering_->Disconnect(force, pixels());
}

int32_t VP8EncoderImpl::GetEncoderStatistics(EncoderStats* stats) {
  if (!main_ || !stats) return kCodecError;
  statistics_.WriteTo(stats);
  stats->max_frame_interval_ms = statistics_.counts.max_frame_interval_ms;
  statistics_ = {};
  return kCodecOk;
}

int32_t VP8EncoderImpl::Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                               const std::vector<VideoFrameType>* frame_types) {
  ++statistics_.counts.input_frames;
  if (!main_ || !callback_) return kCodecUninitialized;
  if (frame.IsZeroSize()) return kCodecParameterError;
  // The two modes have different bitstreams.
  if (g_tv_fec != steering_.has_value() && Start() != kCodecOk) return kCodecError;
  // Unless frames carry their size, a picture of another size becomes a key frame, and needs the protection
  // of one: sizes change on narrow lines, and a key frame that is lost there stops the pictures for seconds.
  const bool resized = frame.width() != codec_.width || frame.height() != codec_.height;
  const bool carries_size = CurrentMode() == vp8::StreamMode::kFeedbackWithSizes;
  const bool starts_over = resized && !(carries_size && main_->Fits(frame.width(), frame.height()));
  if (!AdoptSize(frame.width(), frame.height())) return kCodecError;

  const I420VideoFrame* const picture =
      video_file_.reading() ? video_file_.Next(frame.width(), frame.height(), listener_) : &frame;
  if (!picture) return kCodecError;

  const bool key_frame = frame_types && !frame_types->empty() && frame_types->front() == kKeyFrame;
  const vpx_enc_frame_flags_t flags = ChooseFlags(frame, key_frame ? nullptr : info);
  return steering_ ? EncodeWithFeedback(frame, *picture, key_frame || starts_over)
                   : EncodePlain(frame, *picture, key_frame ? VPX_EFLAG_FORCE_KF : flags);
}

vpx_enc_frame_flags_t VP8EncoderImpl::ChooseFlags(const I420VideoFrame& frame,
                                                  const CodecSpecificInfo* info) {
  const vpx_enc_frame_flags_t layer_flags = temporal_layers_->EncodeFlags(frame.timestamp());
  if (!codec_.vp8.feedback_mode || !info) return layer_flags;
  if (info->vp8.has_received_rpsi) rps_.ReceivedRPSI(info->vp8.picture_id_rpsi);
  const bool send_refresh = info->vp8.has_received_sli && rps_.ReceivedSLI(frame.timestamp());
  return rps_.EncodeFlags(picture_id_, send_refresh, frame.timestamp());
}

int32_t VP8EncoderImpl::EncodePlain(const I420VideoFrame& frame, const I420VideoFrame& picture,
                                    vpx_enc_frame_flags_t flags) {
  main_->Configure(config_);
  if (!EncodeMainStream(picture, flags, {})) return kCodecError;
  if (main_->frame().bytes.empty()) return kCodecFrameHeldBack;
  statistics_.target_kbps_sum += config_.rc_target_bitrate;
  TellTransport(MyFrameCounter++);
  Deliver(frame, plain_frame_number_++, false);
  return kCodecOk;
}

int32_t VP8EncoderImpl::EncodeWithFeedback(const I420VideoFrame& frame, const I420VideoFrame& picture,
                                           bool key_frame_requested) {
  const int64_t now_ms = TickTime::Milliseconds();
  auto decision = steering_->Prepare(main_->pool(), key_frame_requested, pixels(), now_ms);
  const vp8::EncoderCore::Frame& coded = main_->frame();
  if (decision) {
    decision->steering.largest_size = !ladder_.CanGrow(codec_.width, codec_.height);
    const bool ok =
        EncodeMainStream(picture, decision->key_frame ? VPX_EFLAG_FORCE_KF : 0, decision->steering);
    steering_->OnCoded(ok ? &coded : nullptr, now_ms);
    if (!ok) return kCodecError;
    notifyVideoFrameResize(coded.adaptation.resize_step);
  }
  steering_->PublishSendRate();
  if (!decision || coded.dropped > 0) {
    ++statistics_.counts.skipped_frames;
    return kCodecFrameHeldBack;
  }

  const bool wants_low =
      BcManager::GetDualStreamEnabled() && coded.plan.frame_class != vp8::kNoReferenceFrame;
  const bool has_low = wants_low && EncodeLowStream(picture);
  CountFeedbackFrame();
  TellTransport(coded.plan.numbers.frame_number);
  Deliver(frame, coded.plan.numbers.frame_number, has_low);
  return has_low == wants_low ? kCodecOk : kCodecError;
}

bool VP8EncoderImpl::EncodeMainStream(const I420VideoFrame& picture, vpx_enc_frame_flags_t flags,
                                      const vp8::EncoderCore::Steering& steering) {
  const int64_t start_ms = TickTime::Milliseconds();
  if (!main_->Encode(picture, time_, duration(), flags, steering)) {
    Trace::Add(kTraceError, kTraceVideoCoding, -1, ">>>>Error");
    return false;
  }
  time_ += duration();
  jtagLockedIncreaseCounter(kJtagEncOutFramesMaster);
  statistics_.counts.encode_time_ms += TickTime::Milliseconds() - start_ms;
  return true;
}

bool VP8EncoderImpl::EncodeLowStream(const I420VideoFrame& picture) {
  const int64_t start_ms = TickTime::Milliseconds();
  const auto [width, height] = low_size_;
  if (low_->in_error() || low_picture_.width() != width || low_picture_.height() != height) {
    vpx_codec_enc_cfg_t config;
    vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &config, 0);
    config.g_w = width;
    config.g_h = height;
    config.kf_mode = VPX_KF_DISABLED;  // it has the main stream's key frames
    if (!low_->Open(config, std::nullopt)) return false;
  }
  Scaler scaler;
  scaler.Set(picture.width(), picture.height(), width, height, VideoType::kI420, VideoType::kI420, kScaleBox);
  if (scaler.Scale(picture, &low_picture_) < 0 ||
      !low_->EncodeLowStream(low_picture_, time_, duration(), *main_)) {
    return false;
  }
  jtagLockedIncreaseCounter(kJtagEncOutFramesSmall);
  statistics_.counts.encode_time_ms += TickTime::Milliseconds() - start_ms;
  return true;
}

void VP8EncoderImpl::notifyVideoFrameResize(int step) {
  const auto size = ladder_.Step(codec_.width, step);
  if (size && listener_) listener_->onRequestVideoFrameResize(size->width, size->height);
}

void VP8EncoderImpl::TellTransport(uint32_t frame_number) {
  BcManager& transport = *BcManager::Instance();
  transport.set_frame_number_enc(frame_number);
  receivers_.ForEach([&](BcManager& manager) { manager.set_frame_number_enc(frame_number); });
  if (!steering_) return;
  transport.set_fec_ratio_level(steering_->fec_level(), steering_->connected(), receivers_.fec_interval_ms());
  transport.set_encoder_frame_state(main_->frame().plan.frame_class);
}

void VP8EncoderImpl::CountFeedbackFrame() {
  const int32_t send_kbps = BcManager::Instance()->GetTargetSendRate();
  statistics_.qp_sum += main_->frame().base_q;
  statistics_.AddFeedback(receivers_, steering_->round_trip_ms(), steering_->loss_percent(),
                          steering_->fec_level(), send_kbps);
  if (listener_) listener_->onLocalVideoQualityStat(send_kbps);
}

void VP8EncoderImpl::Deliver(const I420VideoFrame& frame, uint32_t frame_number, bool with_low_stream) {
  const int64_t now_ms = TickTime::Milliseconds();
  EncoderStats& counts = statistics_.counts;
  ++counts.encoded_frames;
  counts.max_frame_interval_ms =
      std::max<int64_t>(counts.max_frame_interval_ms, now_ms - last_delivery_ms_.value_or(now_ms));
  last_delivery_ms_ = now_ms;
  TraceEvent(TracePhase::kCounter, "EncodedFrameSize", {{"value", std::ssize(main_->frame().bytes)}});

  const CodecSpecificInfo info = Describe(main_->frame(), frame.timestamp());
  // One entry for each partition, and none of them filled: packets don't follow partitions.
  RTPFragmentationHeader fragmentation;
  fragmentation.VerifyAndAllocateFragmentationHeader(2);
  const auto hand_on = [&](vp8::EncoderCore::Frame& coded, int32_t stream) {
    const bool additional = coded.plan.frame_class == vp8::kNoReferenceFrame;
    EncodedImage image = {.encoded_width = codec_.width,
                          .encoded_height = codec_.height,
                          .timestamp = frame.timestamp(),
                          .capture_time_ms = frame.render_time_ms(),
                          .frame_type = coded.key    ? kKeyFrame
                                        : additional ? kAdditionalFrame
                                                     : kDeltaFrame,
                          .buffer = coded.bytes.data(),
                          .length = static_cast<uint32_t>(coded.bytes.size()),
                          .size = static_cast<uint32_t>(coded.bytes.size()),
                          .complete_frame = true,
                          .rotation = frame.get_rotation()};
    callback_->Encoded(image, &info, &fragmentation, frame_number, stream);
  };
  hand_on(main_->frame(), kMainStream);
  receivers_.ForEachActive([](BcManager& manager) { manager.OnOutgoingMessage(); });
  if (with_low_stream) hand_on(low_->frame(), kLowStream);
}

CodecSpecificInfo VP8EncoderImpl::Describe(const vp8::EncoderCore::Frame& coded, uint32_t timestamp) {
  CodecSpecificInfo info = {
      .codec_type = kVideoCodecVP8,
      .vp8 = {
          .picture_id = static_cast<int16_t>(picture_id_), .non_reference = coded.droppable, .key_idx = -1}};
  temporal_layers_->PopulateCodecSpecific(coded.key, &info.vp8, timestamp);
  if (coded.key) rps_.EncodedKeyFrame(picture_id_);
  picture_id_ = (picture_id_ + 1) & kPictureIdMask;
  return info;
}

}  // namespace VoctaRTC
