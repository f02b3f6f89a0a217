#include "video_engine/statistics/statistics_reporter.h"

#include <algorithm>
#include <utility>

#include "common_video/video_mode.h"
#include "modules/rtp_rtcp/back_channel/bc_manager.h"

namespace vocta::media {

using namespace VoctaRTC;

namespace {

constexpr int kReportSeconds = 2;  // the usual interval
constexpr int kToleratedExcessKbps = 500;

}  // namespace

void StatisticsReporter::report(int64_t nowMs, PictureSize captureSize) {
  if (const int64_t lastMs = std::exchange(m_lastReportMs, nowMs)) {
    return onLocalVideoSendStat(nowMs, static_cast<int32_t>(nowMs - lastMs), captureSize);
  }
  m_statistics.clear(nowMs);
  EncoderStats discarded;
  m_sendCoding.GetEncoderStatistics(&discarded);
}

void StatisticsReporter::endCall() {
  m_lastReportMs = 0;
  m_statistics.setBitrateInControl(true);
}

void StatisticsReporter::onLocalVideoSendStat(int64_t nowMs, int32_t intervalMs, PictureSize captureSize) {
  VideoStatistics::Report report = m_statistics.takeReport(nowMs, intervalMs);
  VideoStatistics::Local& local = report.local;
  local.captureWidth = std::max(captureSize.width, 0);
  local.captureHeight = std::max(captureSize.height, 0);
  addEncoderFigures(local);
  if (IsLiveBroadcasting()) {
    local.uplinkFreezes = static_cast<int32_t>(BcManager::Instance()->GetUplinkFreezeCount());
    local.uplinkFreezeMs = BcManager::Instance()->GetUplinkFreezeTime();
  }

  if (IVideoListener* const listener = m_context.listener()) {
    listener->onVideoStat(local, report.remotes.empty() ? nullptr : report.remotes.data(),
                          static_cast<int>(report.remotes.size()));
  }
  logQos(report);
  m_selector.remoteUserNetAnalyze(report.remotes, nowMs);
  guardBitrate(local);
}

void StatisticsReporter::addEncoderFigures(VideoStatistics::Local& local) {
  EncoderStats encoder;
  if (m_sendCoding.GetEncoderStatistics(&encoder) != kVcmOk) return;
  local.high.frames = local.encodedFrames = encoder.encoded_frames;
  local.high.quantizer = local.low.quantizer = encoder.average_qp;
  local.rttMs = encoder.max_rtt_ms;
  local.lossPercent = encoder.max_loss_percent;
  local.targetKbps = encoder.average_target_kbps;
  local.encodeMs = encoder.encode_time_ms;
  local.encoderInputFrames = encoder.input_frames;
  local.failedEncodes = encoder.failed_encodes;
  local.skippedFrames = encoder.skipped_frames;
  local.minFecLevel = encoder.min_fec_level;
  local.maxBandwidthKbps = encoder.average_max_bandwidth_kbps;
  local.longestFrameGapMs = encoder.max_frame_interval_ms;
  if (const int status = encoder.error_status) {
    m_context.reportError(kErrorVideoEncoder + (status >= 1 && status <= 3 ? status : 0));
  }
}

int StatisticsReporter::SetVideoQosInterval(int seconds) {
  m_qosPeriod = seconds > 0 ? (seconds - 1) / kReportSeconds + 1 : 0;
  m_reportsSinceQos = 0;
  return 0;
}

void StatisticsReporter::logQos(const VideoStatistics::Report& report) {
  if (m_qosPeriod == 0) return;
  if (std::exchange(m_reportsSinceQos, (m_reportsSinceQos + 1) % m_qosPeriod) != 0) return;
  const VideoStatistics::Local& local = report.local;
  pipelineTrace(kTraceInfo, "Sender Side :: Bytes = %d, Frames = %d, Rtt = %d, Loss = %d, QP = %d\n",
                local.high.bytes / kReportSeconds, local.high.frames / kReportSeconds, local.rttMs,
                local.lossPercent, local.high.quantizer);
  for (const VideoStatistics::Remote& remote : report.remotes) {
    pipelineTrace(kTraceInfo, "Receiver Side :: UID = %u, Bytes = %d, Frames = %d, Delay = %d\n", remote.uid,
                  remote.bytes / kReportSeconds, remote.renderedFrames / kReportSeconds, remote.delayMs);
  }
}

void StatisticsReporter::guardBitrate(const VideoStatistics::Local& local) {
  // A late report covers more than the usual interval. The next one covers less, in which a key frame alone
  // would seem too much: it counts as a whole one.
  const int sentKbps = local.high.bytes / (std::max(local.intervalMs, kReportSeconds * 1000) / 8);
  const bool isInControl = sentKbps <= local.targetKbps + kToleratedExcessKbps;
  if (!isInControl) {
    videoTrace(kTraceWarning, "%s: bit rate out of control: target=%d, actual=%d", "onLocalVideoSendStat",
               local.targetKbps, sentKbps);
  }
  m_statistics.setBitrateInControl(isInControl);
}

}  // namespace vocta::media
