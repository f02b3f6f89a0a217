#pragma once

#include "platform/cf_object.h"
#include "simulation.h"

namespace platform::video_toolbox {

// A session's properties; 0 is one that isn't set.
struct EncoderProperties {
  int64_t bitsPerSecond = 0;
  int64_t limitBytes = 0;
  int64_t limitSeconds = 0;
  int64_t keyFrameSeconds = 0;
};

struct FrameToEncode {
  Retained<CVImageBufferRef> image;
  CMTime time;
  EncoderProperties properties;
  bool forceKeyFrame;
  bool splitSample;
};

// What stands in for the hardware: the stock x264 behind libavcodec, without delay.
class SoftwareEncoder {
 public:
  SoftwareEncoder(int width, int height);

  // Returns null on failure.
  Retained<CMSampleBufferRef> encode(const FrameToEncode& frame);

 private:
  void setRate(const EncoderProperties& properties, double secondsPerFrame);
  bool open();
  bool code(CVImageBufferRef image, bool keyFrame);
  Retained<CMSampleBufferRef> makeSample(const FrameToEncode& frame);

  AvOwned<AVCodecContext> m_context;
  AvOwned<AVFrame> m_frame;
  AvOwned<AVPacket> m_packet;
  Retained<CMFormatDescriptionRef> m_format;
  std::optional<double> m_previousTime;  // seconds
  double m_keyFrameTime = 0;
};

}  // namespace platform::video_toolbox
