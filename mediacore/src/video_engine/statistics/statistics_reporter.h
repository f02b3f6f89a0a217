#pragma once

#include <cstdint>

#include "video_engine/statistics/stream_selector.h"
#include "video_engine/statistics/video_statistics.h"
#include "video_engine/video_context.h"

namespace vocta::media {

// Closes each interval of the statistics: it tells the listener, and draws the consequences for the streams
// that are received and for the bitrate that is sent. For one thread at a time.
class StatisticsReporter {
 public:
  StatisticsReporter(const VideoContext& context, VideoStatistics& statistics,
                     VoctaRTC::VideoCodingModule& sendCoding, StreamSelector& selector)
      : m_context(context), m_statistics(statistics), m_sendCoding(sendCoding), m_selector(selector) {}

  // The first call only begins an interval.
  void report(int64_t nowMs, PictureSize captureSize);
  // Between two calls nothing counts: the next report is a first one again.
  void endCall();
  // Writes the main figures to the trace so often; 0 for never.
  int SetVideoQosInterval(int seconds);

 private:
  void onLocalVideoSendStat(int64_t nowMs, int32_t intervalMs, PictureSize captureSize);
  void addEncoderFigures(VideoStatistics::Local& local);
  void logQos(const VideoStatistics::Report& report);
  void guardBitrate(const VideoStatistics::Local& local);

  const VideoContext& m_context;
  VideoStatistics& m_statistics;
  VoctaRTC::VideoCodingModule& m_sendCoding;
  StreamSelector& m_selector;

  int64_t m_lastReportMs = 0;
  int m_qosPeriod = 0;  // in reports
  int m_reportsSinceQos = 0;
};

}  // namespace vocta::media
