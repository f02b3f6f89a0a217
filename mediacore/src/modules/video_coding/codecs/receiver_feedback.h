#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "modules/rtp_rtcp/back_channel/bc_manager.h"

namespace VoctaRTC {

// What all receivers of a stream report over their back channels, combined into the one answer that an
// encoder needs. The managers belong to the video engine. Rates are in kbit/s. Not thread-safe.
class ReceiverFeedback {
 public:
  // Where the encoders differ.
  struct Rules {
    size_t good_frame_capacity;
    bool consumes_empty_reports;  // also when the receivers' reports have no frame in common
  };
  static constexpr Rules kH264Rules = {.good_frame_capacity = 32, .consumes_empty_reports = false};
  static constexpr Rules kVp8Rules = {.good_frame_capacity = 16, .consumes_empty_reports = true};

  struct PictureReports {
    int32_t frames = 0;  // that every active receiver has reported on
    uint32_t first_frame = 0;
    int32_t good_frames = 0;
    bool delay_spike = false;
    std::optional<int32_t> round_trip_ms;  // the shortest, once a receiver has enough samples
  };

  struct Bandwidth {
    int32_t video_rate = 0;  // for the encoder
    int32_t send_rate = 0;   // with parity
    int32_t fec_level = 0;
    int32_t loss_class = kLossNone;
    int32_t loss_percent = 0;
  };

  explicit ReceiverFeedback(Rules rules) : rules_(rules) {}

  // A receiver is active until CheckBcmActiveStatus sets it aside.
  void Register(uint32_t uid, BcManager* manager);
  void DeRegister(uint32_t uid) { receivers_.erase(uid); }
  void DeRegisterAll() { receivers_.clear(); }
  bool empty() const { return receivers_.empty(); }

  // Calls `action` with the BcManager& of each receiver, in the order of their uids.
  void ForEach(auto action) const {
    for (const auto& [uid, receiver] : receivers_) action(*receiver.manager);
  }
  void ForEachActive(auto action) const {
    for (const auto& [uid, receiver] : receivers_) {
      if (receiver.active) action(*receiver.manager);
    }
  }

  // Sets aside whoever reports no pictures: they may be hidden there, or the receiver gone, and the others
  // must not wait for that. Less patient while there is no connection, for then they see nothing. Returns how
  // many do report; when none does, all remain active.
  int32_t CheckBcmActiveStatus(int64_t now_ms, bool connected);

  // The three steps before each picture, in this order.
  // Consumes the picture reports once every active receiver has one. A frame is good when all decoded it;
  // good frames join good_frames(), bad ones count towards an intra request.
  PictureReports TakePictureReports();
  // An IntraRequest. Two seconds' worth of bad pictures in a row are one too.
  int32_t TakeIntraRequest(double frame_rate);
  // Returns nothing unless there is a new network report or a `delay_spike`. Only a receiver that gave the
  // reason decides anew: with each of the others' reports its rate would grow on an old one.
  std::optional<Bandwidth> TakeBandwidth(int32_t pixels, bool delay_spike);

  // Whether the receivers are all merely far away, and not behind a full line.
  bool AreFar() const;
  // Whether the next picture had better be left out, as the only receiver's line is still busy with earlier
  // ones. In a group the reports may be late for good, behind the others' pictures.
  bool HoldsPictureBack() const;

  // The frames confirmed since ClearGoodFrames.
  std::span<const uint32_t> good_frames() const { return good_frames_; }
  void ClearGoodFrames() { good_frames_.clear(); }
  bool Confirms(uint32_t frame) const { return std::ranges::find(good_frames_, frame) != good_frames_.end(); }
  // Whether a good frame shows that the receivers have begun to decode. `first_key_frame` is -1 without one.
  bool ConfirmsConnection(int32_t first_key_frame, int32_t last_key_frame, int32_t last_frame) const;

  // These three also reach the process-wide manager.
  void SetFecCfgLevel(int32_t level);
  void SetFecMode(int32_t mode, int32_t interval_ms);
  void UpdateInfoAfterEncodeAFrame(uint32_t frame_number);

  int32_t fec_mode() const { return fec_mode_; }
  int32_t fec_interval_ms() const { return fec_interval_ms_; }
  void SetMaxBandwidthSend(uint32_t rate);
  // The largest value of the active receivers.
  uint32_t GetEstMaxVideoBandwidth() const { return Largest(&BcManager::GetEstMaxVideoBandwidth); }

 private:
  struct Receiver {
    BcManager* manager;
    bool active = true;
    bool delay_spike = false;  // in its last picture reports
    BandwidthDecision decision = {};
  };

  uint32_t Largest(uint32_t (BcManager::*value)() const) const;
  bool CopyPendingReports();
  void MeasureRoundTrip(std::span<const uint32_t> good, PictureReports* result);
  void AppendGoodFrames(std::span<const uint32_t> good);
  Bandwidth CheckBandwidth(int32_t pixels, bool delay_spike);

  const Rules rules_;
  std::map<uint32_t, Receiver> receivers_;
  std::vector<GoodBadInfo> reports_;  // of the active receivers, while they are combined
  std::vector<uint32_t> good_frames_;
  int32_t fec_mode_ = 0;
  int32_t fec_interval_ms_ = 1000;
  float fec_rate_factor_ = 1;
};

}  // namespace VoctaRTC
