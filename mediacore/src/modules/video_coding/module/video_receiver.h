#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "modules/video_coding/jitter_buffer/receiver.h"
#include "modules/video_coding/module/codec_database.h"
#include "modules/video_coding/module/process_timer.h"

namespace VoctaRTC::vcm {

// The receiving half of the coding module; video_coding.h describes the operations.
//
// The receive lock covers the decoders, and is never held while waiting for a frame of the main receiver. The
// process lock covers the callbacks that ask and report, and is taken after it.
class VideoReceiver {
 public:
  struct Callbacks {
    VCMFrameTypeCallback* frame_type = nullptr;
    VCMReceiveStatisticsCallback* statistics = nullptr;
    VCMDecoderTimingCallback* decoder_timing = nullptr;
    VCMPacketRequestCallback* packet_request = nullptr;
    VCMRenderBufferSizeCallback* render_buffer_size = nullptr;
  };

  VideoReceiver(int32_t id, Clock& clock, EventFactory& events);

  int32_t TimeUntilNextProcess() const;
  int32_t Process();

  int32_t InitializeReceiver();
  int32_t RegisterReceiveCodec(const VideoCodec* codec, int32_t cores);
  std::optional<VideoCodec> ReceiveCodec() const;
  int32_t RegisterExternalDecoder(VideoDecoder* decoder, uint8_t payload_type, bool internal_render_timing);

  // Once one of these returns, no thread is in what it replaced.
  template <typename Callback>
  int32_t RegisterCallback(Callback* Callbacks::*which, Callback* callback) {
    std::scoped_lock hold(process_lock_);
    callbacks_.*which = callback;
    return kVcmOk;
  }
  void RegisterReceiveCallback(VCMReceiveCallback* callback);
  void RegisterVideoFileCallback(VCMVideoFileCallback* callback);
  void SetListener(VideoQualityListener* listener);
  void RegisterBcManager(BcManager* manager);

  int32_t SetVideoProtection(VCMVideoProtection protection, bool enable);
  int32_t SetReceiverRobustnessMode(ReceiverRobustness robustness, VCMDecodeErrorMode mode);
  void SetNackSettings(const NackLimits& limits);

  int32_t IncomingPacket(std::span<const uint8_t> payload, const VrtcRTPHeader& header);
  int32_t Decode(uint16_t max_wait_ms);
  int32_t PumpFrame(uint16_t max_wait_ms);
  int32_t DecodeDualFrame(uint16_t max_wait_ms);
  void ResetDecoder();
  void FlushDecoderFrames();

  // These guard themselves.
  VCMTiming& timing() { return timing_; }
  const VCMTiming& timing() const { return timing_; }
  VCMReceiver& main_receiver() { return receiver_; }
  const VCMReceiver& main_receiver() const { return receiver_; }

 private:
  // Which damaged frames count as decoded, whatever the decoder says: none, key frames, or all.
  enum class KeyRequestMode { kOnError, kOnKeyLoss, kOnLoss };

  int32_t CheckReady() const;
  int32_t SetKeyRequestMode(KeyRequestMode mode, bool enable);

  void DecodeWholeFrame(std::span<const uint8_t> payload, const VrtcRTPHeader& header);
  int32_t InsertPacket(VCMReceiver& receiver, const VCMPacket& packet);
  void StartDualDecoder();
  int32_t DecodeAndRelease(FrameSlot frame);
  int32_t DecodeFrame(const VCMEncodedFrame& frame);
  int32_t HandleDecodeResult(const VCMEncodedFrame& frame, int32_t result);
  int32_t HandleDecodeError(const VCMEncodedFrame& frame, int32_t error);

  void ReportStatistics();
  int32_t RequestRetransmissions();
  int32_t RequestKeyFrame();
  int32_t RequestSliceLossIndication();
  template <typename Ask>
  int32_t AskEncoder(Ask ask);

  const uint32_t uid_;
  const int32_t trace_id_;
  Clock& clock_;
  VCMTiming timing_;
  VCMTiming dual_timing_;
  VCMReceiver receiver_;
  VCMReceiver dual_receiver_;
  VCMDecodedFrameCallback decoded_callback_{timing_, clock_};
  VCMDecodedFrameCallback dual_decoded_callback_{dual_timing_, clock_};  // its pictures go nowhere

  mutable CriticalSection receive_lock_;
  bool initialized_ = false;
  VCMCodecDataBase codecs_;
  std::unique_ptr<VCMGenericDecoder> dual_decoder_;  // while the dual receiver catches up
  VCMEncodedFrame whole_frame_;                      // of the evp mode; kept for its memory
  KeyRequestMode key_request_mode_ = KeyRequestMode::kOnError;
  bool has_decoded_ = false;   // since the decoder was last reset
  bool is_recording_ = false;  // the last frame went to the file alone
  std::optional<int64_t> failing_since_ms_;
  VideoQualityListener* listener_ = nullptr;
  VCMVideoFileCallback* file_callback_ = nullptr;
  BcManager* bc_manager_ = nullptr;

  CriticalSection process_lock_;
  Callbacks callbacks_;
  uint16_t max_nack_list_size_ = 0;
  VCMProcessTimer statistics_timer_{1000, clock_};
  VCMProcessTimer retransmission_timer_{10, clock_};
  VCMProcessTimer key_request_timer_{500, clock_};
};

}  // namespace VoctaRTC::vcm
