#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "modules/video_processing/video_processing.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "video_engine/capture/capture_device.h"
#include "video_engine/coding_file.h"
#include "video_engine/send/send_transport.h"
#include "video_engine/video_context.h"

namespace vocta::media {

// The sending coding module, the pre-processor before it and the transport behind it, and their settings:
// codec, size, frame rate and bitrate.
//
// Settings change from one thread at a time; the media threads may read them, and call
// onRequestVideoFrameResize. Results are those of IVideoEngine.
class VideoEncoding final : public VoctaRTC::ViEUnpackerBcManager,
                            public VoctaRTC::VCMSendStatisticsCallback {
 public:
  // All are lent. `unpacker` is the one that all users share.
  VideoEncoding(const VideoContext& context, VoctaRTC::ProcessThread& processThread,
                VoctaRTC::ViEUnpacker& unpacker, CaptureDevice& device,
                VoctaRTC::VideoQualityListener& qualityListener);
  // Stop the encoder first.
  ~VideoEncoding() override;

  VoctaRTC::VideoCodingModule& coding() { return *m_coding; }
  VoctaRTC::VideoProcessingModule& processing() { return *m_processing; }
  SendTransport& transport() { return m_transport; }

  // With the profile's codec, whose frames go to `output`. No frame may be on its way to the encoder.
  int init(VoctaRTC::VCMPacketizationCallback& output);
  // Once the engine counts as initialised.
  void applyInitialSettings();
  // Ends the encoder: nothing goes to the output afterwards.
  void stopEncoder() { m_coding->InitializeSender(); }

  int codecIndex() const { return m_codecIndex; }
  bool isH264() const { return m_codecIndex == VoctaRTC::kVideoCodecH264; }
  bool usesHardware() const { return m_usesHardware; }
  // Not set without a send codec.
  PictureSize sendCodecSize() const;
  PictureSize targetSize() const { return m_targetSize; }
  int frameRate() const { return m_frameRate; }
  int bitrate() const { return m_bitrate; }

  int setCodec(int index, PictureSize size);
  // No remote user may have a pipeline.
  int changeTransport(bool evp, int index);
  int setCodecResolution(PictureSize size);
  int setCodecRates(int frameRate);
  int adjustCodecFrameRates(int frameRate);
  int setMaxVideoBitrate(int bitsPerSecond);
  int setFecMode(int mode, int parameter);
  int RequestEncodeKeyFrame();
  int notifyNetworkType(uint32_t uid, int network);
  int EnableAutoVideoResize(bool enable);
  int onRequestVideoFrameResize(PictureSize size);

  // The first counts from the second, which a source calls before it starts.
  void setTarget(PictureSize size, int bitrate);
  void applyTarget(int applicationMode);
  // Around the time in which a source runs.
  void beginSending();
  void endSending();

  void RegisterBcManager2Encoder(uint32_t uid, VoctaRTC::BcManager* manager) override {
    m_coding->RegisterEncoderBcManager(uid, manager);
  }
  int32_t SendStatistics(uint32_t, uint32_t, double*) override { return 0; }

 private:
  // Lets the coding module's choice of size and rate reach the pre-processor.
  class QMVideoSettingsCallback final : public VoctaRTC::VCMQMSettingsCallback {
   public:
    explicit QMVideoSettingsCallback(VoctaRTC::VideoProcessingModule& processing)
        : m_processing(processing) {}
    int32_t SetVideoQMSettings(uint32_t frameRate, uint32_t width, uint32_t height) override {
      return m_processing.SetTargetResolution(width, height, frameRate);
    }

   private:
    VoctaRTC::VideoProcessingModule& m_processing;
  };

  static constexpr PictureSize kDefaultSize = {640, 360};

  int registerInitialCodec();
  int registerCallbacks(const char* operation);
  PictureSize applyNetworkLimits(PictureSize size);
  int replaceSendCodec(VoctaRTC::VideoCodec codec, bool isOtherType);
  int registerSendCodec(const VoctaRTC::VideoCodec& codec);
  int preprocessTo(PictureSize size, int frameRate);
  int preprocessAt(int frameRate);
  bool hasEncoderResized();

  const VideoContext& m_context;
  VoctaRTC::ViEUnpacker& m_unpacker;
  CaptureDevice& m_device;
  VoctaRTC::VideoQualityListener& m_qualityListener;
  VoctaRTC::VCMPacketizationCallback* m_output = nullptr;

  CodingFile m_file;
  const std::unique_ptr<VoctaRTC::VideoProcessingModule> m_processing;
  QMVideoSettingsCallback m_qmCallback;
  const CodingModulePtr m_coding;
  SendTransport m_transport;

  // An H.264 encoder that has asked for another size takes no picture of the target's.
  VoctaRTC::CriticalSection m_preprocessedSizeLock;
  PictureSize m_preprocessedSize;

  std::atomic<int> m_codecIndex = -1;
  std::atomic<bool> m_usesHardware = false;
  std::atomic<PictureSize> m_targetSize = kDefaultSize;
  std::atomic<int> m_frameRate = 15;
  std::atomic<bool> m_resizesAutomatically = true;
  int m_maxFrameRate = 15;
  int m_bitrate = 0;
  int m_maxSupportedBitrate = -1;  // none unless positive
  int m_fecMode = 0;
};

}  // namespace vocta::media
