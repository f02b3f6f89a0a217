#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>

#include "common_rtp/rtp_records.h"
#include "modules/rtp_rtcp/back_channel/bc_manager.h"
#include "modules/rtp_rtcp/packet_fec/frame_queue.h"
#include "modules/rtp_rtcp/packet_fec/packet_window.h"
#include "modules/rtp_rtcp/packet_fec/picture_reporter.h"
#include "modules/rtp_rtcp/packet_fec/rate_meter.h"
#include "system_wrappers/threads/event_wrapper.h"
#include "system_wrappers/threads/thread_wrapper.h"

namespace VoctaRTC {

class FecFrameReceiver {
 public:
  virtual ~FecFrameReceiver() = default;
  // Takes a whole frame, followed by the zeros that filled its packets. Called on the decoder's thread
  // without its lock; the frame is lent for the call.
  virtual int32_t OnReceivedPayloadData(uint32_t uid, std::span<const uint8_t> frame,
                                        const VrtcRTPHeader& header, int low_stream) = 0;
};

// The receiving side of the packet FEC, for one remote user. It collects evp packets, rebuilds frames on a
// thread of its own, and tells the sender over the back channel how the stream arrives and which frames were
// decoded. Callable from any thread; reports leave under its lock.
class FecDecoder : public DecoderStatusCallback {
 public:
  enum DecodeResult : int {
    kFrameReady = 1,
    kNoFrameYet = 0,  // stored, or dropped as late or as a duplicate
    kInvalidPacket = -1,
    // Nothing is kept of the old stream, nor this packet yet: reset the video decoder, and decode it again.
    kSenderRestarted = -4,
  };

  // Starts the thread. `buffering` has no effect.
  explicit FecDecoder(uint32_t uid, bool buffering = false);
  ~FecDecoder() override;

  // Frames wait until there is a receiver. When too many wait, or for too long, only the newest stays, and a
  // key frame is asked for.
  void RegisterDecodeCallBack(FecFrameReceiver* unpacker) { unpacker_ = unpacker; }
  // Reports go through it, at first through the one of the process. It has to outlive the decoder's thread.
  void set_bc_manager(BcManager* manager);

  DecodeResult Decode(std::span<const uint8_t> packet, bool key_frame);
  // The video decoder's verdict on the frame that was handed out last. It isn't heard when that frame belongs
  // to what was before a reset.
  void OnDecodingResult(bool key_frame, int result) override;
  void send_intra_request();

  // Called for a change of stream: starts afresh, and reports the measured rate times this factor from now
  // on. Any factor but 1 means the low stream.
  void ResetBwEst(int stream_factor);
  void FEC_ResetStatus();

  // Holds frames back, to match the sound. Returns -1 for a negative delay.
  int SetVideoDelay(int delay_ms);
  int GetVideoDelayInMs() const { return static_cast<int>(video_delay_ / kTicksPerMs); }
  // Smoothed, 0 to 1.
  double loss_after_fec() const { return loss_after_fec_; }

  // Returns false when that took over 10 seconds. Don't call it from that thread, nor from two at once.
  bool StopDecodeThread();
  // What the thread does each time that it wakes: hands out at most one frame, and says whether one was due.
  // An owner that has stopped the thread may call it instead.
  bool ProcessDecode();

 private:
  static constexpr uint32_t kTicksPerMs = kVideoPayloadTypeFrequency / 1000;
  static constexpr size_t kMaxPacketSize = 1500;

  bool Run();
  VrtcRTPHeader HeaderOf(const RecvRingBuf& frame) const;

  // All of these need the lock.
  DecodeResult InsertPacket(const RecvPacketInfo& info, std::span<const uint8_t> body, bool key_frame,
                            int64_t now_ms);
  bool IsFromRestartedSender(const RecvPacketInfo& info) const;
  bool TakeReadyFrame(int64_t now_ms);
  void ResetStatus();
  bool IsStalled(int64_t now_ms) const;
  void RequestKeyFrame();
  void send_good_bad_picture(bool repeat);
  void ReportNetworkStatistics(const RateMeter::Result& rate);
  void send_network_statistics(const RateMeter::Result& rate, const PacketWindow::Loss& loss);
  // The low stream of H.264 isn't steered by reports.
  bool SendsReports() const { return stream_payload_type_ != kH264StreamPayloadType || !low_stream_; }

  const uint32_t uid_;
  std::atomic<FecFrameReceiver*> unpacker_ = nullptr;
  std::atomic<uint32_t> video_delay_ = 0;  // in ticks
  std::atomic<double> loss_after_fec_ = 0;

  std::mutex lock_;
  BcManager* bc_manager_ = BcManager::Instance();
  FrameQueue frames_;
  PacketWindow window_;
  PictureReporter pictures_;
  std::optional<int64_t> last_decoded_frame_;  // the one that was handed out last; none after a reset
  RateMeter rate_meter_;
  uint8_t stream_payload_type_ = kVp8StreamPayloadType;
  uint32_t stream_factor_ = 3;
  bool low_stream_ = false;

  const std::unique_ptr<EventWrapper> frame_ready_ = EventWrapper::Create();
  std::unique_ptr<ThreadWrapper> thread_;
};

}  // namespace VoctaRTC
