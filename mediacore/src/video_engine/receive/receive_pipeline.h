#pragma once

#include <cstdint>
#include <memory>

#include "system_wrappers/threads/thread_wrapper.h"
#include "video_engine/coding_file.h"
#include "video_engine/receive/vie_unpacker.h"
#include "video_engine/video_context.h"

namespace vocta::media {

// Decodes the video of one remote user. In the evp mode it is a coding module alone, which the user's FEC
// decoder feeds; in the standard mode it has its own unpacker and decoding thread.
class ReceivePipeline {
 public:
  // Gets what all pipelines produce, on their threads.
  class Sink : public VoctaRTC::VCMReceiveCallback,
               public VoctaRTC::VCMFrameTypeCallback,
               public VoctaRTC::VCMReceiveStatisticsCallback,
               public VoctaRTC::VCMDecoderTimingCallback,
               public VoctaRTC::ViEUnpackerReceiver {
   public:
    int32_t ReceivedDecodedReferenceFrame(uint64_t) override { return 0; }
    int32_t SliceLossIndicationRequest(uint64_t) override { return 0; }
    int32_t OnReceiveStatisticsUpdate(uint32_t, uint32_t) override { return 0; }
    void OnDecoderTiming(int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t) override {}
  };

  struct Settings {
    uint32_t uid = 0;
    int cores = 1;
    int audienceDelayMs = 0;
  };

  // Returns null on failure.
  static std::shared_ptr<ReceivePipeline> create(const Settings& settings, Sink& sink);
  ~ReceivePipeline() { stop(); }

  VoctaRTC::VideoCodingModule& coding() { return *m_coding; }
  // Both may return null.
  VoctaRTC::ViEUnpacker* unpacker() { return m_unpacker.get(); }
  VoctaRTC::ICMFile* file() { return m_file.get(); }

  // Lets several pipelines wind down side by side before each is stopped.
  void beginToStop() {
    if (m_thread) m_thread->SetNotAlive();
  }
  // Waits for the decoding thread, and lets go of the back channel.
  void stop();

 private:
  ReceivePipeline() = default;

  int InitVideoDecodeModule(const Settings& settings, Sink& sink);
  void registerOptionalCallbacks(Sink& sink);
  int startStandardDecoding(const Settings& settings, Sink& sink);
  bool decodeNext();
  bool pumpNext();

  CodingFile m_file;
  CodingModulePtr m_coding;
  std::unique_ptr<VoctaRTC::ViEUnpacker> m_unpacker;
  std::unique_ptr<VoctaRTC::ThreadWrapper> m_thread;
};

}  // namespace vocta::media
