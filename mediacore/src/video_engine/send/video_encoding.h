#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "modules/video_processing/video_processing.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "video_engine/capture/capture_device.h"
#include "video_engine/coding_file.h"
#include "video_engine/send/send_transport.h"
#include "video_engine/video_context.h"

namespace vocta::media {

struct SendFormat {
  PictureSize size;
  int bitrate = 0;  // bit/s
};
// Chooses the format for a screen or window of that size.
SendFormat chooseSharingSize(PictureSize desktop);

// The sending coding module, the pre-processor before it and the transport behind it, and their settings:
// codec, size, frame rate and bitrate.
//
// Callable from any thread, but for `init`, `applyInitialSettings` and `stopEncoder`. Results are those of
// IVideoEngine.
class VideoEncoding final : public VoctaRTC::ViEUnpackerBcManager,
                            public VoctaRTC::VCMSendStatisticsCallback {
 public:
  // The sizes of a picture on its way out.
  struct Sizes {
    PictureSize target = {};   // what is to be sent: the application's choice, or what suits a shared desktop
    PictureSize encoder = {};  // what the encoder was made for. Not set without one
    PictureSize scaled = {};   // what the encoder is given: the target, or less where it has asked for that
    int frameRate = 0;         // for the encoder: m_sentFrameRate, or less if the coding module chose so
  };

  // All are lent. `unpacker` is the one that all users share.
  VideoEncoding(const VideoContext& context, VoctaRTC::ProcessThread& processThread,
                VoctaRTC::ViEUnpacker& unpacker, CaptureDevice& device,
                VoctaRTC::VideoQualityListener& qualityListener);
  // Stop the encoder first.
  ~VideoEncoding() override;

  VoctaRTC::VideoCodingModule& coding() { return *m_coding; }
  VoctaRTC::VideoProcessingModule& processing() { return *m_processing; }
  SendTransport& transport() { return m_transport; }

  // Makes an encoder for the profile's codec, whose frames go to `output`. No frame may be on its way to the
  // encoder.
  int init(VoctaRTC::VCMPacketizationCallback& output);
  // Called once the engine counts as initialised.
  void applyInitialSettings();
  // Ends the encoder: nothing goes to the output afterwards.
  void stopEncoder();

  int codecIndex() const { return m_codecIndex; }
  bool isH264() const { return m_codecIndex == VoctaRTC::kVideoCodecH264; }
  bool usesHardware() const { return m_usesHardware; }
  Sizes sizes() const;
  // The frame rate of the source.
  int frameRate() const { return m_frameRate; }
  int bitrate() const;

  // --- The application's choice. The size waits while a desktop is shared, which has its own.
  int setCodec(int index);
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

  // --- The source
  // These are called before the source starts. `desktop` is a screen's or window's size; the result is false
  // when nothing of that size can be sent.
  void prepareCamera();
  bool prepareDesktop(int index, PictureSize desktop);
  // Called for each picture of a desktop. Returns false for those that aren't sent, because its size is
  // changing.
  bool followDesktop(PictureSize size);
  // Called when the source has started and when it has ended.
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
    explicit QMVideoSettingsCallback(VideoEncoding& encoding) : m_encoding(encoding) {}
    int32_t SetVideoQMSettings(uint32_t frameRate, uint32_t width, uint32_t height) override;

   private:
    VideoEncoding& m_encoding;
  };

  static constexpr PictureSize kDefaultSize = {640, 360};

  struct Share {
    PictureSize desktop = {};
    PictureSize nextDesktop = {};  // once it comes a second time
    SendFormat format = {};
  };

  int registerInitialCodec();
  int registerCallbacks(const char* operation);
  const SendFormat& format() const { return m_share ? m_share->format : m_choice; }
  void applyFormat();
  bool share(PictureSize desktop);
  int applyCodec();
  PictureSize chooseTarget() const;
  int sendAs(PictureSize target);
  int replaceSendCodec(VoctaRTC::VideoCodec codec, PictureSize target, bool isOtherType);
  int registerSendCodec(const VoctaRTC::VideoCodec& codec);
  int setSourceRate(int frameRate);
  int setSentRate(int frameRate);
  void tellEncoderRate();
  int limitBitrate(int bitsPerSecond);
  // This is the only place where the sizes change.
  int changeSizes(const std::function<void(Sizes&)>& change);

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

  // Never taken by the encoding thread, for which a change of the codec waits.
  mutable VoctaRTC::CriticalSection m_settingsLock;
  SendFormat m_choice = {kDefaultSize};
  std::optional<Share> m_share;    // while a desktop is sent
  int m_maxFrameRate = 15;         // for which the codec is registered
  int m_sentFrameRate = 15;        // up to that one: by the video profile, or the tactics
  int m_maxSupportedBitrate = -1;  // none unless positive

  mutable VoctaRTC::CriticalSection m_sizesLock;
  Sizes m_sizes = {.target = kDefaultSize, .scaled = kDefaultSize, .frameRate = 15};

  std::atomic<int> m_codecIndex = -1;
  std::atomic<bool> m_usesHardware = false;
  std::atomic<int> m_frameRate = 15;  // as last set by the video profile, whatever the tactics make of it
  std::atomic<bool> m_resizesAutomatically = true;
  int m_fecMode = 0;
};

}  // namespace vocta::media
