#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>

#include "modules/rtp_rtcp/back_channel/good_bad_store.h"
#include "modules/rtp_rtcp/back_channel/message_dispatcher.h"
#include "modules/rtp_rtcp/back_channel/send_rate_control.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Carries a back-channel datagram to a remote user.
class IBcSender {
 public:
  virtual ~IBcSender() = default;
  virtual int Send(uint32_t uid, std::span<const uint8_t> datagram) = 0;
};

// Hears what the video decoder made of the last frame; a `result` of 0 is a decoded frame.
class DecoderStatusCallback {
 public:
  virtual ~DecoderStatusCallback() = default;
  virtual void OnDecodingResult(bool key_frame, int result) = 0;
};

enum CodingScheme : int32_t { kSingleStreamCoding = 0, kDualStreamCoding = 1 };

enum IntraRequest : int32_t {
  kNoIntraRequest = 0,
  kIntraRequestByTimeout = 1,  // the receiver has been silent
  kIntraRequestByReceiver = 2,
};

// One end of the back channel. It keeps what a receiver reports, turns that into rates, parity and requests
// for the encoders, and sends the reports of our own receiving side. There is one for the process, and in the
// FEC mode a copy of it for each remote user. Rates are in kbit/s. Callable from any thread.
//
// What one frame does, in this order, which is also that of the operations below:
//
//   1. Its encoder takes what was reported of earlier frames, and learns which of them it can build on,
//   2. whether it has to be a key frame,
//   3. and at which rate it may be sent, with how much parity.
//   4. Encoded, it is noted with its time, and the transport is told its parity.
//   5. At the receiver, the video decoder gives its verdict, and a report of that comes back to us.
//
// In the FEC mode ReceiverFeedback asks 1 to 3 of all receivers' managers and combines the answers. In a
// broadcast outside it, UpdateBweForBroadcast does them.
class BcManager : public UdpMessaging, public IMessageHandler, public DecoderStatusCallback {
 public:
  static constexpr uint32_t kProcessWideUid = 0xFFFFFFFF;
  // How many earlier frames a picture report repeats.
  static constexpr int kGoodBadInfoInterleave = 7;

  // Returns the process's own manager, which is never destroyed.
  static BcManager* Instance();
  // Sets the sender of all managers, or none with null. Once this returns, no thread is in the previous one.
  static void SetSender(IBcSender* sender);
  static void SetCodingScheme(CodingScheme scheme) { dual_stream_ = scheme == kDualStreamCoding; }
  static bool GetDualStreamEnabled() { return dual_stream_; }

  explicit BcManager(uint32_t uid);
  // Copies the other's state, but has the user id 0 and no decoder status handler.
  BcManager(const BcManager& other);
  BcManager& operator=(const BcManager&) = delete;

  // Keeps the maximum, the configured FEC level, the FEC mode and the last send rate (200 without one).
  void Reset();
  uint32_t uid() const { return uid_; }
  void set_uid(uint32_t uid) { uid_ = uid; }

  // --- 1. Earlier frames

  // Whether a picture report came since the flag was reset.
  bool GetGoodBadInfSend() const { return Read(state_.get_good_bad_inf_send); }
  void ResetGetGoodBadInfSend() { Write(state_.get_good_bad_inf_send, false); }
  // Reports move the store at any time: take its start and count from the copy.
  GoodBadInfo GoodBadInfoSend() const { return Read(state_.store.info()); }
  uint32_t StartFrameNumberSend() const { return Read(state_.store.info().start_frame_number); }
  uint32_t PositionInGoodBadInfoSend() const { return Read(state_.store.info().count); }
  // Removes the frames up to this one from the store.
  void ResetPositionInGoodBadInfoSend(uint32_t frame_number);
  // Takes a sample from the last of `good_frames`, if it is known when that left. Then `spike` says whether
  // the delay has jumped, and from the 16th sample on `delay_ms` gets the average. Both may be null.
  void UpdateRoundTripDelay(std::span<const uint32_t> good_frames, bool* spike, int32_t* delay_ms);
  void GetRttAndLoss(int32_t* delay_ms, int32_t* loss_percent) const;
  // Whether the receiver is merely far away, and not behind a full line. Known from its second good frame on.
  bool IsFar() const;
  // Whether the next picture had better be left out, as the line is still busy with earlier ones.
  bool HoldsPictureBack() const;
  // Whether there was a picture report since the last reset.
  bool HasReportedPictures() const { return Read(state_.good_bad_received); }
  // Returns the time of the last picture report or reset, in ms.
  int64_t GetLastGoodBadInfoMsgTime() const { return Read(state_.last_good_bad_info_msg_time); }
  // Stream type 0 is the high stream, 1 the low one.
  uint32_t GetRequestedStreamType() const { return Read(state_.requested_stream_type); }
  void SetRequestedStreamType(uint32_t type) { Write(state_.requested_stream_type, type); }

  // --- 2. Key frames

  // Returns how many pictures in a row were bad.
  uint32_t GetBadPictureCountSend() const { return Read(state_.bad_picture_count_send); }
  void ResetBadPictureCountSend() { Write(state_.bad_picture_count_send, 0); }
  void InreaseBadPictureCountSend();
  // The request is an IntraRequest.
  int32_t GetIntraRequestSend() const { return Read(state_.intra_request_send); }
  void SetIntraRequestSend(int32_t request) { Write(state_.intra_request_send, request); }
  // Asks for a key frame every 5 s for which a receiver that has reported is silent.
  void OnOutgoingMessage();

  // --- 3. Rates

  // Whether a network report came since the flag was reset.
  bool GetBandwidthSendFlag() const { return Read(state_.bandwidth_send_flag); }
  void ResetBandwidthSendFlag() { Write(state_.bandwidth_send_flag, false); }
  // Reset sets this flag.
  bool GetInitialBandwidthSendFlag() const { return Read(state_.initial_bandwidth_send_flag); }
  void ResetInitialBandwidthSendFlag() { Write(state_.initial_bandwidth_send_flag, false); }
  // Moves the rates below and the FEC level one step, for pictures of this many pixels. With `dual`, 50
  // kbit/s are left to the low stream while there is one.
  BandwidthDecision check_bandwidth(int32_t pixels, bool dual = false);
  // For an encoder that doesn't read reports itself: consumes them all, and calls check_bandwidth if they
  // give a reason. The outputs may be null; each is written only when there is news.
  void UpdateBweForBroadcast(int32_t pixels, int32_t* delay_ms = nullptr, int32_t* loss_percent = nullptr);

  // Returns the reported bandwidth, with the audio headroom.
  uint32_t GetBandwidth() const { return Read(rates_.network.bandwidth); }
  uint32_t GetEstMaxVideoBandwidth() const { return Read(rates_.estimate); }
  void SetEstMaxVideoBandwidth(uint32_t kbps) { Write(rates_.estimate, kbps); }
  // This rate is for video and its parity. A rate that is set also outlasts Reset.
  uint32_t GetTargetSendRate() const { return Read(rates_.target_send_rate); }
  void SetTargetSendRate(uint32_t kbps);
  // This rate is for video alone.
  uint32_t GetTargetBitrate() const { return Read(rates_.target_bitrate); }
  // With a maximum of 0, the picture's size decides.
  void SetMaxBandwidthSend(uint32_t kbps) { Write(rates_.settings.max_bandwidth_send, kbps); }
  void SetAudioBitRateHeadroom(int32_t bps) { Write(rates_.audio_bitrate_headroom, bps); }
  // Takes what the SDK sends afresh, and what it sends again. No decision needs it.
  void ActualSendBitrate(int32_t /*fresh_kbps*/, int32_t /*resent_kbps*/) {}
  // Both count from when they were last asked for. The time is in ms.
  int32_t GetUplinkFreezeTime();
  uint32_t GetUplinkFreezeCount();

  // --- 4. The encoded frame

  // Notes that the frame leaves now. Reports of this number or a later one are of an earlier encoder's
  // frames, and forgotten.
  void UpdateInfoAfterEncodeAFrame(uint32_t frame_number);
  uint32_t frame_number_enc() const { return Read(state_.frame_number_enc); }
  void set_frame_number_enc(uint32_t frame_number) { Write(state_.frame_number_enc, frame_number); }
  // The level of the packet FEC for the next frame.
  int32_t fec_ratio_level() const { return Read(state_.fec_ratio_level); }
  // In an FEC mode other than 0 and once `connected`, `level` doesn't count: one frame of the states 0 or 2
  // in each interval gets level 1, and all others none.
  void set_fec_ratio_level(int32_t level, bool connected, int32_t interval_ms);
  void set_encoder_frame_state(int32_t state) { Write(state_.encoder_frame_state, state); }
  // With level 0, the loss decides.
  void SetFecCfgLevel(int32_t level) { Write(rates_.settings.fec_cfg_level, level); }
  int SetFecMode(int32_t mode);

  // --- 5. Verdicts and reports

  // The video decoder's verdicts go on to the handler. Once it is replaced, no thread is in the previous one.
  void SetDecoderStatusHandler(DecoderStatusCallback* handler);
  void OnDecodingResult(bool key_frame, int result) override;
  int SendBcMessage(const BackChannelMessage& message);
  int Send(std::string_view address, int port, uint32_t uid, std::span<const uint8_t> datagram) override;
  // Returns false for a datagram that isn't of the back channel.
  bool OnIncomingMessage(std::span<const uint8_t> datagram);
  int StartReceive(IUdpMessagingCallback* receiver, UdpReceiverType type) override;
  int StopReceive(UdpReceiverType type) override;
  void OnMessage(const BackChannelMessage& message, uint32_t datagram_length) override;

 private:
  static constexpr int64_t kNever = -1;

  // The initial values are those that Reset leaves. Times are in ms.
  struct State {
    GoodBadStore store = {};
    bool get_good_bad_inf_send = false;
    bool good_bad_received = false;
    int64_t last_good_bad_time = 0;  // also moved by an intra request that the silence caused
    int64_t last_good_bad_info_msg_time = 0;
    int32_t intra_request_send = kNoIntraRequest;
    uint32_t bad_picture_count_send = 0;
    bool bandwidth_send_flag = false;
    bool initial_bandwidth_send_flag = true;
    int32_t fec_ratio_level = 0;
    int64_t last_fec_switch_time = kNever;
    int32_t encoder_frame_state = 0;
    uint32_t frame_number_enc = 0;
    uint32_t requested_stream_type = 0;
  };

  template <class T>
  T Read(const T& field) const {
    std::scoped_lock hold(lock_);
    return field;
  }
  template <class T>
  void Write(T& field, std::type_identity_t<T> value) {
    std::scoped_lock hold(lock_);
    field = value;
  }

  void OnPictureReport(const PictureReport& report);
  bool ConsumePictureReports(int32_t* delay_ms);

  static inline std::atomic<bool> dual_stream_ = false;

  std::atomic<uint32_t> uid_;

  // Guards the handler alone: the handler takes a lock of its own, under which it sends through this manager.
  CriticalSection handler_lock_;
  DecoderStatusCallback* decoder_status_handler_ = nullptr;

  mutable CriticalSection lock_;
  std::array<IUdpMessagingCallback*, kUdpReceiverTypes> receivers_ = {};
  std::unique_ptr<MessageDispatcher> dispatcher_;
  State state_;
  SendRateControl rates_;
};

}  // namespace VoctaRTC
