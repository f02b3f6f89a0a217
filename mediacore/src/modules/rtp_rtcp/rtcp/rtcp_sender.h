#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "modules/rtp_rtcp/rtcp/rtcp_defines.h"
#include "modules/rtp_rtcp/rtp_rtcp_defines.h"

namespace VoctaRTC {

class Clock;

// Keeps what RTCP reports would be made of, and when one is due; it sends none. Results are 0 or -1. Callable
// from any thread.
class RTCPSender {
 public:
  // The module's state at the time of a report.
  struct FeedbackState {
    int8_t send_payload_type = -1;
    int32_t frequency_hz = 0;
    uint32_t packet_count_sent = 0;
    uint32_t byte_count_sent = 0;
    uint32_t send_bitrate = 0;
    uint32_t last_sr_arrival_seconds = 0;
    uint32_t last_sr_arrival_fraction = 0;
    uint32_t remote_sr = 0;
  };

  RTCPSender(int32_t id, bool audio, Clock& clock);
  ~RTCPSender();

  void ChangeUniqueId(int32_t id) { Set(id_, id); }
  int32_t RegisterSendTransport(Transport* transport) { return Set(transport_, transport); }

  RTCPMethod Status() const { return Get(method_); }
  int32_t SetRTCPStatus(RTCPMethod method);
  bool Sending() const { return Get(sending_); }
  int32_t SetSendingStatus(const FeedbackState& state, bool sending) { return Set(sending_, sending); }

  // A report that is nearly due goes before a key frame.
  bool TimeToSendRTCPReport(bool before_key_frame = false) const;
  int32_t SendRTCP(const FeedbackState& state, uint32_t packet_types,
                   std::span<const uint16_t> nack_list = {}, bool repeat = false, uint64_t picture_id = 0) {
    return 0;
  }
  // No sender report has left.
  uint32_t LastSendReport(uint32_t& time_of_last_report) const { return time_of_last_report = 0; }
  uint32_t SendTimeOfSendReport(uint32_t compact_ntp) const { return 0; }

  void SetSSRC(uint32_t ssrc);
  void SetRemoteSSRC(uint32_t ssrc) { Set(remote_ssrc_, ssrc); }
  int32_t SetCSRCs(std::span<const uint32_t> csrcs);
  int32_t SetCSRCStatus(bool include) { return Set(include_csrcs_, include); }
  void SetStartTimestamp(uint32_t timestamp) { Set(start_timestamp_, timestamp); }
  // A negative capture time means now.
  void SetLastRtpTime(uint32_t timestamp, int64_t capture_time_ms);
  // The delay is at most a second, either way.
  int32_t SetCameraDelay(int32_t delay_ms);

  // Names are cut to 255 characters.
  std::string CNAME() const { return Get(cname_); }
  int32_t SetCNAME(const char* cname);
  // There can be at most 15.
  int32_t AddMixedCNAME(uint32_t ssrc, const char* cname);
  int32_t RemoveMixedCNAME(uint32_t ssrc);
  // There can be at most 31.
  int32_t AddExternalReportBlock(uint32_t ssrc, const RTCPReportBlock* block);
  int32_t RemoveExternalReportBlock(uint32_t ssrc);
  // The data has to be whole words.
  int32_t SetApplicationSpecificData(uint8_t sub_type, uint32_t name, std::span<const uint8_t> data);
  int32_t SetRTCPVoIPMetrics(const RTCPVoIPMetric& metric) { return Set(voip_metric_, metric); }

  bool REMB() const { return Get(remb_on_); }
  int32_t SetREMBStatus(bool enable) { return Set(remb_on_, enable); }
  int32_t SetREMBData(uint32_t bitrate_bps, std::span<const uint32_t> ssrcs) {
    return Set(remb_, Remb{bitrate_bps, {ssrcs.begin(), ssrcs.end()}});
  }
  bool IJ() const { return Get(ij_on_); }
  int32_t SetIJStatus(bool enable) { return Set(ij_on_, enable); }
  bool TMMBR() const { return Get(tmmbr_on_); }
  int32_t SetTMMBRStatus(bool enable) { return Set(tmmbr_on_, enable); }
  void SetTargetBitrate(uint32_t bitrate_bps) { Set(tmmbr_target_kbps_, bitrate_bps / 1000); }
  int32_t SetTMMBN(const TMMBRSet& bounding_set, uint32_t max_bitrate_kbps) {
    return Set(tmmbn_, Tmmbn{bounding_set, max_bitrate_kbps});
  }

 private:
  struct Remb {
    uint32_t bitrate_bps;
    std::vector<uint32_t> ssrcs;
  };
  struct Tmmbn {
    TMMBRSet bounding_set;
    uint32_t max_bitrate_kbps;
  };
  struct ApplicationData {
    uint8_t sub_type;
    uint32_t name;
    std::vector<uint8_t> data;
  };

  template <class T>
  T Get(const T& field) const {
    std::scoped_lock hold(lock_);
    return field;
  }
  template <class T>
  int32_t Set(T& field, std::type_identity_t<T> value) {
    std::scoped_lock hold(lock_);
    field = std::move(value);
    return 0;
  }
  int32_t InvalidArgument(const char* operation) const;

  const bool audio_;
  Clock& clock_;
  mutable std::recursive_mutex lock_;
  int32_t id_;
  Transport* transport_ = nullptr;
  RTCPMethod method_ = kRtcpOff;
  bool sending_ = false;
  int64_t next_report_ms_ = 0;

  uint32_t ssrc_ = 0;
  uint32_t remote_ssrc_ = 0;
  std::vector<uint32_t> csrcs_;
  bool include_csrcs_ = true;
  uint32_t start_timestamp_ = 0;
  uint32_t last_rtp_timestamp_ = 0;
  int64_t last_capture_time_ms_ = -1;
  int32_t camera_delay_ms_ = 0;
  std::string cname_;
  std::map<uint32_t, std::string> mixed_cnames_;
  std::map<uint32_t, RTCPReportBlock> external_report_blocks_;

  bool remb_on_ = false;
  bool ij_on_ = false;
  bool tmmbr_on_ = false;
  uint32_t tmmbr_target_kbps_ = 0;
  // Set once there is something to send.
  std::optional<Remb> remb_;
  std::optional<Tmmbn> tmmbn_;
  std::optional<ApplicationData> application_data_;
  std::optional<RTCPVoIPMetric> voip_metric_;
};

}  // namespace VoctaRTC
