#include <algorithm>

#include "modules/video_coding/module/encode_queue.h"
#include "modules/video_coding/module/trace_id.h"
#include "modules/video_coding/module/video_receiver.h"
#include "modules/video_coding/module/video_sender.h"
#include "modules/video_coding/video_coding.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

using Callbacks = vcm::VideoReceiver::Callbacks;

int32_t CopyOut(const std::optional<VideoCodec>& codec, VideoCodec* out) {
  if (!out) return kVcmParameterError;
  if (!codec) return kVcmGeneralError;
  *out = *codec;
  return kVcmOk;
}

VideoCodecType TypeOf(const std::optional<VideoCodec>& codec) {
  return codec ? codec->type : kVideoCodecUnknown;
}

// Passes each operation to the half that serves it.
class VideoCodingModuleImpl final : public VideoCodingModule {
 public:
  // Without `events` it uses a factory of its own.
  VideoCodingModuleImpl(int32_t id, Clock& clock, EventFactory* events)
      : trace_id_(VCMId(id)),
        sender_(id, clock),
        receiver_(id, clock, events ? *events : own_events_),
        queue_(trace_id_, std::bind_front(&vcm::VideoSender::AddVideoFrame, &sender_)) {}

  int32_t TimeUntilNextProcess() override {
    return std::min(sender_.TimeUntilNextProcess(), receiver_.TimeUntilNextProcess());
  }
  int32_t Process() override {
    sender_.Process();
    return receiver_.Process();
  }

  // ---- Both halves

  int32_t SetVideoProtection(VCMVideoProtection protection, bool enable) override {
    const int32_t sender_result = sender_.SetVideoProtection(protection, enable);
    const int32_t receiver_result = receiver_.SetVideoProtection(protection, enable);
    return sender_result != kVcmOk ? sender_result : receiver_result;
  }
  void SetListener(VideoQualityListener* listener) override {
    sender_.WithEncoder([&](auto& encoder) { encoder.codec().SetListener(listener); });
    receiver_.SetListener(listener);
  }
  void RegisterVideoFileCallback(VCMVideoFileCallback* callback) override {
    sender_.RegisterVideoFileCallback(callback);
    receiver_.RegisterVideoFileCallback(callback);
  }

  // ---- The sender

  int32_t InitializeSender() override { return sender_.InitializeSender(); }
  int32_t RegisterSendCodec(const VideoCodec* codec, uint32_t cores, uint32_t max_payload_size) override {
    queue_.Restart();
    return sender_.RegisterSendCodec(codec, cores, max_payload_size);
  }
  int32_t SendCodec(VideoCodec* codec) const override {
    Trace::Add(kTraceApiCall, kTraceVideoCoding, trace_id_, "SendCodec");
    return CopyOut(sender_.SendCodec(), codec);
  }
  VideoCodecType SendCodec() const override {
    Trace::Add(kTraceApiCall, kTraceVideoCoding, trace_id_, "SendCodec type");
    return TypeOf(sender_.SendCodec());
  }
  int32_t RegisterExternalEncoder(VideoEncoder* encoder, uint8_t payload_type,
                                  bool internal_source) override {
    return sender_.RegisterExternalEncoder(encoder, payload_type, internal_source);
  }
  int32_t SetMaxVideoBitrate(uint32_t bps) override { return sender_.SetMaxVideoBitrate(bps); }
  int32_t SetSendFecLevel(uint32_t level) override { return sender_.SetSendFecLevel(level); }
  int32_t SetChannelParameters(uint32_t target_bps, uint8_t loss, uint32_t rtt_ms) override {
    return sender_.SetChannelParameters(target_bps, loss, rtt_ms);
  }
  int32_t RegisterTransportCallback(VCMPacketizationCallback* callback) override {
    sender_.RegisterTransportCallback(callback);
    return kVcmOk;
  }
  int32_t RegisterSendStatisticsCallback(VCMSendStatisticsCallback* callback) override { return kVcmOk; }
  int32_t AddVideoFrame(const I420VideoFrame& frame, const VideoContentMetrics* metrics,
                        const CodecSpecificInfo* info) override {
    queue_.Add(frame, metrics, info);
    return kVcmOk;
  }
  int32_t IntraFrameRequest(int32_t simulcast_index) override {
    return sender_.IntraFrameRequest(simulcast_index);
  }
  int32_t EnableFrameDropper(bool enable) override {
    sender_.EnableFrameDropper(enable);
    return kVcmOk;
  }
  int32_t SetSenderNackMode(SenderNackMode mode) override { return sender_.SetSenderNackMode(mode); }
  int32_t SetSenderFEC(bool enable) override { return sender_.SetVideoProtection(kProtectionFEC, enable); }
  int32_t SetSenderReferenceSelection(bool enable) override { return kVcmNotImplemented; }
  int32_t SetSenderKeyFramePeriod(int32_t period_ms) override { return kVcmNotImplemented; }
  int32_t StartDebugRecording(const char* path) override { return sender_.StartDebugRecording(path); }
  int32_t StopDebugRecording() override {
    sender_.StopDebugRecording();
    return kVcmOk;
  }
  void EnableAutoMuting() override { sender_.EnableAutoMuting(); }
  int32_t GetEncoderStatistics(EncoderStats* stats) override { return sender_.GetEncoderStatistics(stats); }

  // ---- The sender's media optimisation

  int32_t RegisterVideoQMCallback(VCMQMSettingsCallback* callback) override {
    sender_.optimization().RegisterVideoQMCallback(callback);
    return kVcmOk;
  }
  int32_t RegisterProtectionCallback(VCMProtectionCallback* callback) override {
    sender_.optimization().RegisterProtectionCallback(callback);
    return kVcmOk;
  }
  int32_t SentFrameCount(VCMFrameCount& count) const override {
    count = sender_.optimization().SentFrameCount();
    return kVcmOk;
  }
  void DisableAutoMuting() override { sender_.optimization().DisableAutoMuting(); }
  bool VideoMuted() const override { return sender_.optimization().video_muted(); }

  // ---- The encoder

  int32_t SetRates(uint32_t bps, uint32_t frame_rate) override {
    return sender_.WithEncoder([&](auto& encoder) { return encoder.SetRates(bps, frame_rate); });
  }
  int32_t Bitrate(uint32_t* bps) const override {
    return sender_.WithEncoder([&](auto& encoder) { *bps = encoder.BitRate(); });
  }
  int32_t FrameRate(uint32_t* frame_rate) const override {
    return sender_.WithEncoder([&](auto& encoder) { *frame_rate = encoder.FrameRate(); });
  }
  int32_t CodecConfigParameters(uint8_t* buffer, int32_t size) override {
    return sender_.WithEncoder(
        [&](auto& encoder) { return encoder.codec().CodecConfigParameters(buffer, size); });
  }
  int32_t SetFrameRateToEncoder(uint32_t frame_rate) override {
    return sender_.WithEncoder(
        [&](auto& encoder) { return encoder.codec().SetFrameRateToEncoder(frame_rate); });
  }
  int32_t SetFecMode(int32_t mode, int32_t value) override {
    return sender_.WithEncoder([&](auto& encoder) { return encoder.codec().SetFecMode(mode, value); });
  }
  int32_t SetCodecApplicationMode(int32_t mode) override {
    return sender_.WithEncoder([&](auto& encoder) { return encoder.codec().SetCodecApplicationMode(mode); });
  }
  void StartVideoFile(const char* path) override {
    sender_.WithEncoder([&](auto& encoder) { encoder.codec().StartVideoFile(path); });
  }
  void StopVideoFile() override {
    sender_.WithEncoder([](auto& encoder) { encoder.codec().StopVideoFile(); });
  }
  void RegisterEncoderBcManager(uint32_t stream, BcManager* manager) override {
    sender_.WithEncoder([&](auto& encoder) { encoder.codec().RegisterBcManager(stream, manager); });
  }
  void DeRegisterEncoderBcManager() override {
    sender_.WithEncoder([](auto& encoder) { encoder.codec().DeRegisterBcManager(); });
  }
  void DeRegisterEncoderBcManager(uint32_t stream) override {
    sender_.WithEncoder([&](auto& encoder) { encoder.codec().DeRegisterBcManager(stream); });
  }
  void ForceQuickEncKeyFrame(bool force) override { sender_.ForceQuickEncKeyFrame(force); }

  // ---- The receiver

  int32_t InitializeReceiver() override { return receiver_.InitializeReceiver(); }
  int32_t RegisterReceiveCodec(const VideoCodec* codec, int32_t cores, bool require_key_frame) override {
    return receiver_.RegisterReceiveCodec(codec, cores);
  }
  int32_t ReceiveCodec(VideoCodec* codec) const override { return CopyOut(receiver_.ReceiveCodec(), codec); }
  VideoCodecType ReceiveCodec() const override { return TypeOf(receiver_.ReceiveCodec()); }
  int32_t RegisterExternalDecoder(VideoDecoder* decoder, uint8_t payload_type,
                                  bool internal_render_timing) override {
    return receiver_.RegisterExternalDecoder(decoder, payload_type, internal_render_timing);
  }
  int32_t RegisterReceiveCallback(VCMReceiveCallback* callback) override {
    receiver_.RegisterReceiveCallback(callback);
    return kVcmOk;
  }
  int32_t RegisterReceiveStatisticsCallback(VCMReceiveStatisticsCallback* callback) override {
    return receiver_.RegisterCallback(&Callbacks::statistics, callback);
  }
  int32_t RegisterDecoderTimingCallback(VCMDecoderTimingCallback* callback) override {
    return receiver_.RegisterCallback(&Callbacks::decoder_timing, callback);
  }
  int32_t RegisterFrameTypeCallback(VCMFrameTypeCallback* callback) override {
    return receiver_.RegisterCallback(&Callbacks::frame_type, callback);
  }
  int32_t RegisterPacketRequestCallback(VCMPacketRequestCallback* callback) override {
    return receiver_.RegisterCallback(&Callbacks::packet_request, callback);
  }
  int32_t RegisterRenderBufferSizeCallback(VCMRenderBufferSizeCallback* callback) override {
    return receiver_.RegisterCallback(&Callbacks::render_buffer_size, callback);
  }
  void RegisterDecoderBcManager(BcManager* manager) override { receiver_.RegisterBcManager(manager); }
  int32_t SetReceiverRobustnessMode(ReceiverRobustness robustness, VCMDecodeErrorMode mode) override {
    return receiver_.SetReceiverRobustnessMode(robustness, mode);
  }
  void SetNackSettings(size_t max_list_size, int32_t max_packet_age,
                       int32_t max_incomplete_time_ms) override {
    receiver_.SetNackSettings({.max_list_size = max_list_size,
                               .max_packet_age = max_packet_age,
                               .max_incomplete_time_ms = max_incomplete_time_ms});
  }
  int32_t IncomingPacket(const uint8_t* payload, uint32_t length, const VrtcRTPHeader& header) override {
    return receiver_.IncomingPacket({payload, payload ? length : 0}, header);
  }
  int32_t Decode(uint16_t max_wait_ms) override { return receiver_.Decode(max_wait_ms); }
  int32_t PumpFrame(uint16_t max_wait_ms) override { return receiver_.PumpFrame(max_wait_ms); }
  int32_t DecodeDualFrame(uint16_t max_wait_ms) override { return receiver_.DecodeDualFrame(max_wait_ms); }
  int32_t ResetDecoder() override {
    receiver_.ResetDecoder();
    return kVcmOk;
  }
  int32_t FlushDecoderFrames() override {
    receiver_.FlushDecoderFrames();
    return kVcmOk;
  }

  // ---- The receiver's timing and jitter buffer

  int32_t SetMinimumPlayoutDelay(uint32_t delay_ms) override {
    receiver_.timing().set_min_playout_delay(delay_ms);
    return kVcmOk;
  }
  int32_t SetMaximumPlayoutDelay(uint32_t delay_ms) override {
    receiver_.timing().set_max_playout_delay(delay_ms);
    return kVcmOk;
  }
  int32_t SetRenderDelay(uint32_t delay_ms) override {
    receiver_.timing().set_render_delay(delay_ms);
    return kVcmOk;
  }
  int32_t Delay() const override { return receiver_.timing().TargetVideoDelay(); }
  int32_t SetReceiveChannelParameters(uint32_t rtt_ms) override {
    receiver_.main_receiver().UpdateRtt(rtt_ms);
    return kVcmOk;
  }
  void SetDecodeErrorMode(VCMDecodeErrorMode mode) override {
    receiver_.main_receiver().SetDecodeErrorMode(mode);
  }
  int32_t SetMinReceiverDelay(int32_t delay_ms) override {
    return receiver_.main_receiver().SetMinReceiverDelay(delay_ms);
  }
  int32_t ReceivedFrameCount(VCMFrameCount& count) const override {
    count = receiver_.main_receiver().ReceivedFrameCount();
    return kVcmOk;
  }
  uint32_t DiscardedPackets() const override { return receiver_.main_receiver().DiscardedPackets(); }

 private:
  const int32_t trace_id_;
  EventFactoryImpl own_events_;
  vcm::VideoSender sender_;
  vcm::VideoReceiver receiver_;
  EncodeQueue queue_;  // last: its thread ends before the sender
};

}  // namespace

VideoCodingModule* VideoCodingModule::Create(int32_t id) {
  return Create(id, Clock::GetRealTimeClock(), nullptr);
}

VideoCodingModule* VideoCodingModule::Create(int32_t id, Clock* clock, EventFactory* event_factory) {
  return new VideoCodingModuleImpl(id, *clock, event_factory);
}

void VideoCodingModule::Destroy(VideoCodingModule* module) { delete module; }

}  // namespace VoctaRTC
