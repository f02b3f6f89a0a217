#pragma once

#include <cstddef>
#include <cstdint>

#include "common_video/video_content_metrics.h"
#include "modules/video_coding/codecs/video_decoder.h"
#include "modules/video_coding/codecs/video_encoder.h"
#include "modules/video_coding/shared/video_coding_defines.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

class Clock;
class EventFactory;

// Encodes one outgoing video stream, or decodes the stream of one remote user.
//
// Sending: RegisterSendCodec, RegisterTransportCallback, then AddVideoFrame for each picture.
// Receiving: InitializeReceiver, RegisterReceiveCodec, RegisterReceiveCallback, then IncomingPacket for each
// payload. In the evp mode (`g_tv_fec`) a payload is a whole frame and is decoded inside that call; otherwise
// it enters the jitter buffer, and a thread of the owner calls Decode or PumpFrame.
//
// Callable from any thread. Operations return a VCMResult unless they say otherwise; those that go to the
// encoder give kVcmUninitialized without a send codec. Whatever is registered stays the caller's, and null
// takes it away.
class VideoCodingModule : public Module {
 public:
  // `id` is also the user id that decoded pictures and key-frame requests carry. Ends with Destroy.
  static VideoCodingModule* Create(int32_t id);
  static VideoCodingModule* Create(int32_t id, Clock* clock, EventFactory* event_factory);
  static void Destroy(VideoCodingModule* module);

  // The built-in codecs with their default settings: VP8, then H.264.
  static uint8_t NumberOfCodecs();
  static int32_t Codec(uint8_t index, VideoCodec* codec);
  static int32_t Codec(VideoCodecType type, VideoCodec* codec);

  // The named picture sizes, smallest first.
  static int32_t NumberOfSizes();
  static int32_t CodecSize(int32_t index, int32_t* width, int32_t* height);

  // ---- The encoder

  // Deletes the encoder and forgets the transport callback.
  virtual int32_t InitializeSender() = 0;
  // Discards the pictures that wait and switches the frame dropper off. The encoder is replaced only when
  // more than start bitrate and frame rate differ.
  virtual int32_t RegisterSendCodec(const VideoCodec* codec, uint32_t cores, uint32_t max_payload_size) = 0;
  virtual int32_t SendCodec(VideoCodec* codec) const = 0;
  virtual VideoCodecType SendCodec() const = 0;
  // Used by the next send codec of that payload type. With `internal_source` it finds its pictures itself.
  virtual int32_t RegisterExternalEncoder(VideoEncoder* encoder, uint8_t payload_type,
                                          bool internal_source) = 0;
  virtual int32_t CodecConfigParameters(uint8_t* buffer, int32_t size) = 0;

  // ---- Rates

  virtual int32_t SetRates(uint32_t bps, uint32_t frame_rate) = 0;
  virtual int32_t SetFrameRateToEncoder(uint32_t frame_rate) = 0;
  // These two hold for later send codecs too.
  virtual int32_t SetMaxVideoBitrate(uint32_t bps) = 0;
  virtual int32_t SetSendFecLevel(uint32_t level) = 0;
  virtual int32_t SetFecMode(int32_t mode, int32_t value) = 0;
  virtual int32_t SetCodecApplicationMode(int32_t mode) = 0;
  // These give the rates that the encoder got last.
  virtual int32_t Bitrate(uint32_t* bps) const = 0;
  virtual int32_t FrameRate(uint32_t* frame_rate) const = 0;
  // The encoder gets `target_bps` less what the protection against loss takes. `loss` is in 1/255.
  virtual int32_t SetChannelParameters(uint32_t target_bps, uint8_t loss, uint32_t rtt_ms) = 0;
  virtual int32_t SetReceiveChannelParameters(uint32_t rtt_ms) = 0;

  // ---- Sending

  virtual int32_t RegisterTransportCallback(VCMPacketizationCallback* callback) = 0;
  virtual int32_t RegisterSendStatisticsCallback(VCMSendStatisticsCallback* callback) = 0;
  virtual int32_t RegisterVideoQMCallback(VCMQMSettingsCallback* callback) = 0;
  virtual int32_t RegisterProtectionCallback(VCMProtectionCallback* callback) = 0;
  virtual int32_t SetVideoProtection(VCMVideoProtection protection, bool enable) = 0;
  // Copies the picture for the encode thread; beyond five that wait, the oldest goes. Always returns kVcmOk.
  virtual int32_t AddVideoFrame(const I420VideoFrame& frame, const VideoContentMetrics* metrics = nullptr,
                                const CodecSpecificInfo* info = nullptr) = 0;
  virtual int32_t IntraFrameRequest(int32_t simulcast_index) = 0;
  // Ignored in the evp mode.
  virtual int32_t EnableFrameDropper(bool enable) = 0;
  virtual int32_t SentFrameCount(VCMFrameCount& count) const = 0;

  // ---- Receiving

  // Forgets the receive codecs and the callbacks, but for that of the render buffer's size.
  virtual int32_t InitializeReceiver() = 0;
  // The decoder is made when the first frame of the payload type comes.
  virtual int32_t RegisterReceiveCodec(const VideoCodec* codec, int32_t cores,
                                       bool require_key_frame = false) = 0;
  // With `internal_render_timing` it gets its frames at once, not just before they are due.
  virtual int32_t RegisterExternalDecoder(VideoDecoder* decoder, uint8_t payload_type,
                                          bool internal_render_timing) = 0;
  virtual int32_t RegisterReceiveCallback(VCMReceiveCallback* callback) = 0;
  virtual int32_t RegisterReceiveStatisticsCallback(VCMReceiveStatisticsCallback* callback) = 0;
  virtual int32_t RegisterDecoderTimingCallback(VCMDecoderTimingCallback* callback) = 0;
  virtual int32_t RegisterFrameTypeCallback(VCMFrameTypeCallback* callback) = 0;
  virtual int32_t RegisterPacketRequestCallback(VCMPacketRequestCallback* callback) = 0;
  // Decodes the next frame of the jitter buffer; returns kVcmFrameNotReady when none came in time.
  virtual int32_t Decode(uint16_t max_wait_ms) = 0;
  virtual int32_t RegisterRenderBufferSizeCallback(VCMRenderBufferSizeCallback* callback) = 0;
  // Lets the dual decoder catch up, after retransmissions. Returns 1 when it decoded a frame, 0 when it had
  // none.
  virtual int32_t DecodeDualFrame(uint16_t max_wait_ms) = 0;
  // Also empties the jitter buffer.
  virtual int32_t ResetDecoder() = 0;
  // Gives the codec of the decoder in use.
  virtual int32_t ReceiveCodec(VideoCodec* codec) const = 0;
  virtual VideoCodecType ReceiveCodec() const = 0;
  virtual int32_t IncomingPacket(const uint8_t* payload, uint32_t length, const VrtcRTPHeader& header) = 0;
  virtual int32_t SetMinimumPlayoutDelay(uint32_t delay_ms) = 0;
  virtual int32_t SetMaximumPlayoutDelay(uint32_t delay_ms) = 0;
  virtual int32_t SetRenderDelay(uint32_t delay_ms) = 0;
  // The delay aimed at, in ms: jitter, decoding and rendering, within the two playout delays.
  virtual int32_t Delay() const = 0;
  virtual int32_t ReceivedFrameCount(VCMFrameCount& count) const = 0;
  // Packets that came after their frame was decoded.
  virtual uint32_t DiscardedPackets() const = 0;

  // ---- Robustness

  virtual int32_t SetSenderNackMode(SenderNackMode mode) = 0;
  virtual int32_t SetSenderReferenceSelection(bool enable) = 0;  // kVcmNotImplemented
  virtual int32_t SetSenderFEC(bool enable) = 0;
  virtual int32_t SetSenderKeyFramePeriod(int32_t period_ms) = 0;  // kVcmNotImplemented
  virtual int32_t SetReceiverRobustnessMode(ReceiverRobustness robustness, VCMDecodeErrorMode mode) = 0;
  virtual void SetDecodeErrorMode(VCMDecodeErrorMode mode) = 0;
  // Beyond any of these limits the receiver gives up on retransmissions and goes on from a key frame. The age
  // is in sequence numbers; a time of 0 is no limit.
  virtual void SetNackSettings(size_t max_list_size, int32_t max_packet_age,
                               int32_t max_incomplete_time_ms) = 0;
  // The delay is 0 to 10000.
  virtual int32_t SetMinReceiverDelay(int32_t delay_ms) = 0;

  // ---- Recording and muting

  // Writes the pictures that go to the encoder to a file.
  virtual int32_t StartDebugRecording(const char* path) = 0;
  virtual int32_t StopDebugRecording() = 0;
  // Nothing is encoded while the target rate is below the send codec's minimum.
  virtual void EnableAutoMuting() = 0;
  virtual void DisableAutoMuting() = 0;
  virtual bool VideoMuted() const = 0;
  // The listener is for the receiver and the present encoder.
  virtual void SetListener(VideoQualityListener* listener) = 0;
  // For sent frames it holds from the next RegisterSendCodec.
  virtual void RegisterVideoFileCallback(VCMVideoFileCallback* callback) = 0;
  virtual void StartVideoFile(const char* path) = 0;
  virtual void StopVideoFile() = 0;

  // ---- The back channel. An encoder's managers end with that encoder; the decoders' serves every decoder.

  virtual void RegisterEncoderBcManager(uint32_t stream, BcManager* manager) = 0;
  virtual void RegisterDecoderBcManager(BcManager* manager) = 0;
  virtual void DeRegisterEncoderBcManager() = 0;
  virtual void DeRegisterEncoderBcManager(uint32_t stream) = 0;
  virtual void ForceQuickEncKeyFrame(bool force) = 0;
  virtual int32_t GetEncoderStatistics(EncoderStats* stats) = 0;

  // Does what Decode does, but for complete frames only, and it takes a frame up to 50 ms before it is due.
  virtual int32_t PumpFrame(uint16_t max_wait_ms) = 0;
  virtual int32_t FlushDecoderFrames() = 0;
};

}  // namespace VoctaRTC
