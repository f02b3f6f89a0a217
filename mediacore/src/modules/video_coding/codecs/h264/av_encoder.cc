/*
 * Encodes each frame into up to two H.264 streams: a main one, whose size moves on a ladder of
 * resolutions, and a low one, coded only while dual stream is enabled. InitEncode opens both;
 * Encode codes the main stream first, then the low one, and both pass through EncodeForStream and
 * Deliver. With g_tv_fec set, steering_ decides whether a frame of the main stream is coded;
 * without it, key frames are made at the caller's request. A new main size takes effect only when
 * the first frame of that size arrives.
 */
#include "modules/video_coding/codecs/h264/av_encoder.h"

#include <algorithm>
#include <array>
#include <utility>

#include "common_video/video_mode.h"
#include "modules/video_coding/codecs/h264/low_stream.h"
#include "modules/video_coding/codecs/h264/resolution_ladder.h"
#include "modules/video_coding/codecs/h264/stream_settings.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr int kComplexity = 3;
constexpr int kLowStreamSpsId = 20;

// What runs on when the main encoder is opened at another size.
constexpr std::pair<AvcQuery, AvcSetting> kCarriedOver[] = {
    {kAvcFastBitrate, kAvcSetFastBitrate},     {kAvcSlowBitrate, kAvcSetSlowBitrate},
    {kAvcPictureNumber, kAvcSetPictureNumber}, {kAvcFrameNum, kAvcSetFrameNum},
    {kAvcInputCount, kAvcSetInputCount},
};

void TraceBadSettings(const VideoCodec* codec) {
  // Only a null codec fails CheckSetting, so defaults stand in for the fields that can't be read,
  // and the address is logged as 0.
  const VideoCodec shown = codec ? *codec : VideoCodec();
  Trace::Add(kTraceError, kTraceVideoCoding, -1, "%s Bad parameters", "InitEncode");
  Trace::Add(kTraceError, kTraceVideoCoding, -1,
             "setting 0x%x, streams %d, w %d, h %d, fr %d, maxQP %d, br %d",
             static_cast<unsigned>(reinterpret_cast<uintptr_t>(codec)), shown.simulcast_stream_count,
             shown.width, shown.height, shown.max_framerate, shown.max_qp, shown.max_bitrate);
}

}  // namespace

int32_t AVEncoder::CheckSetting(const VideoCodec* codec) { return codec ? kCodecOk : kCodecParameterError; }

int32_t AVEncoder::InitEncode(const VideoCodec* codec, int32_t cores, uint32_t max_payload_size) {
  if (const int32_t error = CheckSetting(codec)) {
    TraceBadSettings(codec);
    return error;
  }
  // A null codec is turned away above and leaves a running encoder alone. From here on the old
  // streams are gone, so a size of zero or a failed open ends uninitialized.
  Release();
  if (codec->width == 0 || codec->height == 0) return kCodecError;

  const StreamSettings settings(*codec);
  main_.config = settings.main;
  low_.config = settings.low;
  if (AVCEncoder_Init(&main_.encoder, &main_.config) < 0 ||
      AVCEncoder_Init(&low_.encoder, &low_.config) < 0) {
    Release();
    return kCodecError;
  }
  StartMainEncoder();
  low_.Set(kAvcSetBitrate, settings.low_start_kbps);
  low_.Set(kAvcSetKeyFrameInterval, low_.config.frame_rate);  // one each second
  low_.Set(kAvcSetSpsId, kLowStreamSpsId);
  low_.Set(kAvcSetComplexity, kComplexity);
  low_decimator_.Reset();
  low_decimator_.SetTargetframe_rate(low_.config.frame_rate);

  steering_.Start(*codec, low_.config.bitrate, settings.low_start_kbps);
  initialized_ = true;
  return kCodecOk;
}

// Shared by InitEncode and InitEncode_Resize, as a newly opened encoder has to be given these
// settings again. The bitrate is a first value; EncodeMainStream sets the current one before each
// picture.
void AVEncoder::StartMainEncoder() {
  main_.Set(kAvcSetSyncInterval, 6);
  main_.Set(kAvcSetRateControlRestart, 1);
  main_.Set(kAvcSetBitrate, main_.config.bitrate);
  main_.Set(kAvcSetConstantRate, 0);
  main_.Set(kAvcSetComplexity, kComplexity);
}

int32_t AVEncoder::InitEncode_Resize(int32_t width, int32_t height) {
  // Has to be read before the reset below, which closes the encoder that holds the values. Only
  // the encoder is replaced: the stream's buffer, image and parser go on.
  std::array<int, std::size(kCarriedOver)> carried;
  for (size_t i = 0; i < carried.size(); ++i) carried[i] = main_.Get(kCarriedOver[i].first);
  main_.config.resolution_request = kKeepResolution;
  main_.config.carried_value = main_.Get(kAvcCarriedValue);

  main_.encoder.reset();
  if (AVCEncoder_Init_Resize(&main_.encoder, &main_.config, width, height) < 0) {
    // The old encoder is gone and no new one took its place, so Encode refuses frames until
    // another InitEncode succeeds.
    initialized_ = false;
    return kCodecError;
  }
  for (size_t i = 0; i < carried.size(); ++i) main_.Set(kCarriedOver[i].second, carried[i]);
  StartMainEncoder();
  return kCodecOk;
}

int32_t AVEncoder::Release() {
  for (Stream* stream : {&main_, &low_}) *stream = {};
  initialized_ = false;
  DeRegisterBcManager();
  return kCodecOk;
}

int32_t AVEncoder::Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                          const std::vector<VideoFrameType>* frame_types) {
  ++statistics_.counts.input_frames;
  if (!initialized_) return kCodecUninitialized;
  if (frame.IsZeroSize()) return kCodecParameterError;
  if (!callback_) return kCodecUninitialized;
  steering_.EnsureStartRate(frame.width() * frame.height());

  const bool key_frame_requested = frame_types && !frame_types->empty() && frame_types->front() == kKeyFrame;
  const int32_t main_result = EncodeMainStream(frame, key_frame_requested);
  // The low stream is coded even if the main one failed, whose error then has precedence.
  const int32_t low_result = BcManager::GetDualStreamEnabled() ? EncodeLowStream(frame) : kCodecOk;
  return main_result != kCodecOk ? main_result : low_result;
}

int32_t AVEncoder::EncodeMainStream(const I420VideoFrame& frame, bool key_frame_requested) {
  // After a ladder step, frames of the old size keep coming until the capture has changed. They're
  // skipped here without an error, while the low stream still takes them.
  if (frame.width() != CurrentRung(main_.config).width) {
    ++statistics_.counts.skipped_frames;
    return kCodecOk;
  }
  if (const int32_t error = FollowLadder(frame)) return error;

  const int64_t now_ms = TickTime::Milliseconds();
  // Read once, so that a change of the global in mid-frame can't mix the two modes.
  const bool steered = g_tv_fec;
  // The size of the last delivered picture: 0 before the first, and still the old one if
  // FollowLadder has just reopened the encoder. After 640x360 it's 230400.
  const int32_t encoded_pixels = main_.image.encoded_width * main_.image.encoded_height;
  // The first picture is a key frame anyway.
  if (!steered && key_frame_requested && main_.Get(kAvcPictureType) != kAvcNoPicture) {
    main_.Set(kAvcRequestKeyFrame, 0);
  }
  int length = 0;
  if (!steered || steering_.Prepare(main_.encoder.get(), key_frame_requested, encoded_pixels, now_ms)) {
    main_.Set(kAvcSetBitrate, steering_.main_rate());
    main_.Set(kAvcSetConnected, steering_.connected());
    length = EncodeForStream(main_, frame);
    if (length < 0) return kCodecError;
  }

  // Runs for a skipped frame too. A length of 0 means that Prepare declined the frame or that the
  // core coded nothing; both count as skipped, not as errors.
  notifyVideoFrameResize(main_.Get(kAvcResolutionRequest));
  if (steered && length > 0) steering_.OnEncoded(main_.encoder.get(), now_ms);
  if (steered) steering_.Finish();
  if (length == 0) {
    ++statistics_.counts.skipped_frames;
    return kCodecOk;
  }
  // Comes before Deliver, for it gives the transport the number and the FEC level of the frame
  // that the callback is about to get.
  CountMainFrame(steered);
  Deliver(main_, frame, kMainStream);
  return kCodecOk;
}

int32_t AVEncoder::EncodeLowStream(const I420VideoFrame& frame) {
  // In this usage the core takes every picture.
  low_decimator_.UpdateIncomingframe_rate();
  if (low_.config.usage == kUsageBroadcast && low_decimator_.DropFrame()) return kCodecOk;

  if (!ScaleToLowStream(frame, low_.Get(kAvcWidth), low_.Get(kAvcHeight), &low_frame_)) return kCodecError;
  low_.Set(kAvcSetBitrate, steering_.low_rate());
  const int length = EncodeForStream(low_, low_frame_);
  // The image's size, times and rotation are read from the scaled low_frame_. A length of 0 is no
  // error, but nothing is delivered.
  if (length > 0) Deliver(low_, low_frame_, kLowStream);
  return length < 0 ? kCodecError : kCodecOk;
}

// Takes a picture as wide as the current rung.
int32_t AVEncoder::FollowLadder(const I420VideoFrame& frame) {
  if (frame.height() != CurrentRung(main_.config).height) return kCodecError;
  // The ladder moves first and the encoder follows. Say the rung has gone from 640x360 to 480x270:
  // the encoder stays at 640 until the first frame of width 480 gets past the check in
  // EncodeMainStream and reopens it here.
  if (frame.width() != main_.Get(kAvcWidth)) {
    if (const int32_t error = InitEncode_Resize(frame.width(), frame.height())) return error;
  }
  const int32_t hint = MoveLadderBase(main_.Get(kAvcFastBitrate), main_.Get(kAvcSlowBitrate),
                                      main_.Get(kAvcSmoothedQp), &main_.config);
  if (hint != kKeepResolution) main_.Set(kAvcSetResolutionHint, hint);
  return kCodecOk;
}

// Returns the frame's length, or -1.
int AVEncoder::EncodeForStream(Stream& stream, const I420VideoFrame& frame) {
  const int64_t start_ms = TickTime::Milliseconds();
  const image_e_t picture = {{frame.buffer(kYPlane), frame.buffer(kUPlane), frame.buffer(kVPlane)},
                             {frame.stride(kYPlane), frame.stride(kUPlane), frame.stride(kVPlane)}};
  const int length = AVCEncoder_EncodeOneFrame(stream.encoder.get(), &stream.buffer, picture);
  // The parser reads the coded picture back to find its NAL units, which Deliver hands on with the
  // bytes.
  if (length > 0)
    stream.parser.IsDecodable(stream.buffer, stream.Get(kAvcPictureNumber), /*tentative=*/false);
  statistics_.counts.encode_time_ms += TickTime::Milliseconds() - start_ms;
  return length;
}

void AVEncoder::notifyVideoFrameResize(int32_t request) {
  // StepLadder changes the level in the config, so the old one is kept for a listener that
  // declines. Without a listener StepLadder isn't reached and the ladder stays where it is.
  const int32_t level = main_.config.ladder_level;
  if (!listener_ || !StepLadder(request, &main_.config)) return;
  const config_t::Rung& target = CurrentRung(main_.config);
  // Waiting for a size that never comes would freeze the stream.
  if (listener_->onRequestVideoFrameResize(target.width, target.height) != 0)
    main_.config.ladder_level = level;
}

// Also tells the listener and the transport what they need for this frame.
void AVEncoder::CountMainFrame(bool steered) {
  EncoderStats& counts = statistics_.counts;
  ++counts.encoded_frames;
  statistics_.qp_sum += main_.Get(kAvcQp);
  if (!steered) {
    // The rate is added once for each encoded frame, here or in AddFeedback, because WriteTo
    // divides the sum by encoded_frames: 300 and 500 make 400.
    statistics_.target_kbps_sum += steering_.main_rate();
    return;
  }

  BcManager& transport = *BcManager::Instance();
  const ReceiverFeedback& receivers = steering_.receivers();
  const int32_t fec_level = steering_.fec_level();
  const int32_t send_kbps = transport.GetTargetSendRate();
  statistics_.AddFeedback(receivers, steering_.round_trip_ms(), steering_.loss_percent(), fec_level,
                          send_kbps);

  if (listener_) listener_->onLocalVideoQualityStat(send_kbps);
  transport.set_frame_number_enc(main_.Get(kAvcPictureNumber));
  transport.set_fec_ratio_level(fec_level, steering_.connected(), receivers.fec_interval_ms());
}

void AVEncoder::Deliver(Stream& stream, const I420VideoFrame& frame, int32_t index) {
  EncodedImage& image = stream.image;
  image.encoded_width = frame.width();
  image.encoded_height = frame.height();
  image.timestamp = frame.timestamp();
  image.capture_time_ms = frame.render_time_ms();
  image.rotation = frame.get_rotation();
  image.frame_type = LastPictureWasIntra(stream.encoder.get()) ? kKeyFrame : kDeltaFrame;
  // Points into the stream's own buffer, which the next picture of that stream overwrites; a
  // callback that needs the bytes for longer has to copy them.
  image.buffer = stream.buffer.data();
  image.length = image.size = stream.buffer.size();
  image.complete_frame = true;
  callback_->Encoded(image, nullptr, &stream.parser.nal_units(), stream.Get(kAvcPictureNumber), index);
}

int32_t AVEncoder::RegisterEncodeCompleteCallback(EncodedImageCallback* callback) {
  callback_ = callback;
  return kCodecOk;
}

int32_t AVEncoder::SetFrameRateToEncoder(uint32_t frame_rate) {
  if (!initialized_) return kCodecUninitialized;
  return main_.Set(kAvcSetFrameRate, frame_rate) == 0 ? kCodecOk : kCodecParameterError;
}

int32_t AVEncoder::SetMaxVideoBitrate(uint32_t max_kbps, uint32_t target_kbps) {
  if (!initialized_) return kCodecUninitialized;
  steering_.receivers().SetMaxBandwidthSend(max_kbps);
  // A target of 0 means none, so the maximum serves as the rate: (800, 0) gives 800, (800, 500)
  // gives 500. While g_tv_fec is set, the main rate isn't touched here.
  if (!g_tv_fec) steering_.set_main_rate(target_kbps != 0 ? target_kbps : max_kbps);
  return kCodecOk;
}

int32_t AVEncoder::SetSendFecLevel(uint32_t level) {
  Trace::Add(kTraceInfo, kTraceVideo, -1, "SetSendFecLevel: %d", level);
  if (!initialized_) return kCodecUninitialized;
  steering_.SetSendFecLevel(level);
  return kCodecOk;
}

int32_t AVEncoder::SetFecMode(int32_t mode, int32_t interval_ms) {
  Trace::Add(kTraceInfo, kTraceVideo, -1, "SetFecMode: %d, interval %d", mode, interval_ms);
  if (!initialized_) return kCodecUninitialized;
  steering_.receivers().SetFecMode(mode, interval_ms);
  return kCodecOk;
}

int32_t AVEncoder::GetEncoderStatistics(EncoderStats* stats) {
  if (!initialized_ || !stats) return kCodecError;
  // Empties the sums, so that each query covers the time since the one before; a refused query
  // leaves them.
  std::exchange(statistics_, {}).WriteTo(stats);
  return kCodecOk;
}

}  // namespace VoctaRTC
