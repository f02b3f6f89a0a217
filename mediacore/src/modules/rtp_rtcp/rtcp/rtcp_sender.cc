/*
 * Stores the ingredients of RTCP reports and works out when one is due. Setters that check their
 * input do so before storing, so a refused value leaves the old one in place. SetRTCPStatus and
 * SetSSRC move next_report_ms_, which TimeToSendRTCPReport compares with the clock. lock_ has to
 * be recursive, because AddExternalReportBlock calls InvalidArgument while holding it, and that
 * takes it again to read id_.
 */
#include "modules/rtp_rtcp/rtcp/rtcp_sender.h"

#include <cstring>

#include "system_wrappers/clock.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr size_t kMaxReportBlocks = 31;
constexpr int64_t kSoonMs = 100;

// strnlen stops at the limit, so a longer name needs no terminator within its first 255
// characters.
std::string Cname(const char* text) { return {text, strnlen(text, kMaxCnameLength)}; }

}  // namespace

RTCPSender::RTCPSender(int32_t id, bool audio, Clock& clock) : audio_(audio), clock_(clock), id_(id) {
  Trace::Add(kTraceMemory, kTraceRtpRtcp, id_, "%s created", __func__);
}

RTCPSender::~RTCPSender() { Trace::Add(kTraceMemory, kTraceRtpRtcp, id_, "%s deleted", __func__); }

int32_t RTCPSender::InvalidArgument(const char* operation) const {
  Trace::Add(kTraceError, kTraceRtpRtcp, Get(id_), "%s invalid argument", operation);
  return -1;
}

int32_t RTCPSender::SetRTCPStatus(RTCPMethod method) {
  std::scoped_lock hold(lock_);
  method_ = method;
  // The first report waits half an interval: 2500 ms for audio, 500 ms for video. Setting an
  // active method again restarts the wait.
  if (method != kRtcpOff) next_report_ms_ = clock_.TimeInMilliseconds() + RtcpIntervalMs(audio_) / 2;
  return 0;
}

bool RTCPSender::TimeToSendRTCPReport(bool before_key_frame) const {
  // Before a key frame, video looks 100 ms ahead: a report set for 5000 counts as due from 4901
  // on, as the comparison is strict.
  const int64_t time = clock_.TimeInMilliseconds() + (before_key_frame && !audio_ ? kSoonMs : 0);
  std::scoped_lock hold(lock_);
  // Covers a millisecond clock that starts again after 32 bits, when the time is small but the due
  // time still lies near the top.
  const bool clock_wrapped = time < 0xFFFF && next_report_ms_ > 0xFFFF0000;
  return method_ != kRtcpOff && (time > next_report_ms_ || clock_wrapped);
}

void RTCPSender::SetSSRC(uint32_t ssrc) {
  std::scoped_lock hold(lock_);
  // Only a later SSRC hurries the report; the first leaves the due time alone. The test has to
  // come before ssrc_ is overwritten.
  if (ssrc_ != 0) next_report_ms_ = clock_.TimeInMilliseconds() + kSoonMs;
  ssrc_ = ssrc;
}

int32_t RTCPSender::SetCSRCs(std::span<const uint32_t> csrcs) {
  return csrcs.size() > kRtpCsrcSize ? InvalidArgument(__func__) : Set(csrcs_, {csrcs.begin(), csrcs.end()});
}

void RTCPSender::SetLastRtpTime(uint32_t timestamp, int64_t capture_time_ms) {
  // One lock for both fields keeps the timestamp and its capture time a pair.
  std::scoped_lock hold(lock_);
  last_rtp_timestamp_ = timestamp;
  last_capture_time_ms_ = capture_time_ms < 0 ? clock_.TimeInMilliseconds() : capture_time_ms;
}

int32_t RTCPSender::SetCameraDelay(int32_t delay_ms) {
  if (delay_ms >= -1000 && delay_ms <= 1000) return Set(camera_delay_ms_, delay_ms);
  Trace::Add(kTraceError, kTraceRtpRtcp, Get(id_), "%s invalid argument, delay can't be larger than 1 sec",
             __func__);
  return -1;
}

int32_t RTCPSender::SetCNAME(const char* cname) { return cname ? Set(cname_, Cname(cname)) : -1; }

int32_t RTCPSender::AddMixedCNAME(uint32_t ssrc, const char* cname) {
  std::scoped_lock hold(lock_);
  // A full map refuses even a new name for an SSRC it already holds.
  if (!cname || mixed_cnames_.size() >= kRtpCsrcSize) return -1;
  mixed_cnames_[ssrc] = Cname(cname);
  return 0;
}

int32_t RTCPSender::RemoveMixedCNAME(uint32_t ssrc) {
  std::scoped_lock hold(lock_);
  return mixed_cnames_.erase(ssrc) > 0 ? 0 : -1;
}

int32_t RTCPSender::AddExternalReportBlock(uint32_t ssrc, const RTCPReportBlock* block) {
  std::scoped_lock hold(lock_);
  if (!block || external_report_blocks_.size() >= kMaxReportBlocks) return InvalidArgument("AddReportBlock");
  external_report_blocks_[ssrc] = *block;
  return 0;
}

int32_t RTCPSender::RemoveExternalReportBlock(uint32_t ssrc) {
  std::scoped_lock hold(lock_);
  return external_report_blocks_.erase(ssrc) > 0 ? 0 : -1;
}

int32_t RTCPSender::SetApplicationSpecificData(uint8_t sub_type, uint32_t name,
                                               std::span<const uint8_t> data) {
  // Empty data passes, as do 8 bytes; 6 are refused.
  if (data.size() % 4 != 0) return InvalidArgument(__func__);
  return Set(application_data_, ApplicationData{sub_type, name, {data.begin(), data.end()}});
}

}  // namespace VoctaRTC
