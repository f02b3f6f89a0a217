// Tests of the devices, in which ChEBaseTestImpl takes the place of the call.
#include <mutex>

#include "voice_engine/interfaces/che_base_impl.h"

namespace VoctaRTC {

int ChEBaseImpl::NotifyPlayoutDevice(const char* id) {
  std::scoped_lock hold(shared_.api_lock);
  playout_device_ = id != nullptr ? id : "";
  return 0;
}

int ChEBaseImpl::NotifyRecordingDevice(const char* id) {
  std::scoped_lock hold(shared_.api_lock);
  recording_device_ = id != nullptr ? id : "";
  return 0;
}

int ChEBaseImpl::InitHWTest(bool playout) {
  std::scoped_lock hold(shared_.api_lock);
  AudioDeviceModule& device = *shared_.device;
  if (test_transport_ == nullptr) test_transport_ = std::make_unique<ChEBaseTestImpl>(shared_);
  shared_.Check(device.RegisterAudioCallback(test_transport_.get()), kDeviceModuleError,
                "ChEBaseImpl::InitTestADM() failed to register audio callback for the ADM", kTraceWarning);
  if (device.Init() != 0) {
    return shared_.Fail(kDeviceModuleError, "ChEBaseImpl::InitTestADM() failed to initialize the ADM");
  }
  constexpr DevicePurpose kTest{
      .caller = "ChEBaseImpl::InitADM()", .device = "testing", .level = kTraceDebugInfo};
  if (playout) {
    InitSpeaker(kTest, playout_device_);
  } else {
    InitMicrophone(kTest, recording_device_);
  }
  shared_.statistics.SetInitialized();
  return 0;
}

int ChEBaseImpl::TerminateTest() {
  shared_.AddTrace(kTraceApiCall, "TerminateTest()");
  TerminateInternal();
  return 0;
}

int ChEBaseImpl::StartTestSend(int report_interval_ms) {
  shared_.AddTrace(kTraceApiCall, "StartTestSend");
  std::scoped_lock hold(shared_.api_lock);
  if (test_transport_ == nullptr) return -1;
  AudioDeviceModule& device = *shared_.device;
  test_transport_->StartLevelReport(report_interval_ms);
  if (device.Recording()) return 0;
  if (device.InitRecording() != 0) {
    shared_.AddTrace(kTraceError, "StartSend() failed to initialize recording");
    return -1;
  }
  if (device.StartRecording() != 0) {
    shared_.AddTrace(kTraceError, "StartSend() failed to start recording");
    return -1;
  }
  return 0;
}

int ChEBaseImpl::StopTestSend() {
  shared_.AddTrace(kTraceApiCall, "StopTestSend");
  std::scoped_lock hold(shared_.api_lock);
  if (shared_.device->StopRecording() != 0) {
    return shared_.Fail(kCannotStopRecording, "StopTestSend() failed to stop recording");
  }
  if (test_transport_ != nullptr) test_transport_->StopLevelReport();
  return 0;
}

int ChEBaseImpl::StartTestPlayout(const char* path, int decode_rate) {
  std::scoped_lock hold(shared_.api_lock);
  if (test_transport_ == nullptr) return -1;
  const int opened = decode_rate == -1 ? test_transport_->OpenPlayoutFile(path)
                                       : test_transport_->StartMeetingDecode(path, decode_rate);
  if (opened != 0) return opened;
  AudioDeviceModule& device = *shared_.device;
  if (!playing_ && !device.Playing()) {
    if (device.InitPlayout() != 0) {
      shared_.AddTrace(kTraceError, "StartTestPlayout() failed to initialize playout");
      return -1;
    }
    if (device.StartPlayout() != 0) {
      shared_.AddTrace(kTraceError, "StartTestPlayout() failed to start playout");
      return -1;
    }
  }
  playing_ = true;
  return 0;
}

int ChEBaseImpl::StopTestPlayout(bool decoding) {
  std::scoped_lock hold(shared_.api_lock);
  if (test_transport_ != nullptr) {
    decoding ? test_transport_->StopMeetingDecode() : test_transport_->ClosePlayoutFile();
  }
  if (!playing_) return 0;
  playing_ = false;
  capture_.ClearLevel();
  return shared_.Answer(shared_.device->StopPlayout(), kCannotStopPlayout,
                        "StopPlayout() failed to stop playout");
}

int ChEBaseImpl::StartRecordIntro(const char* path, int sample_rate_hz, int interval_ms) {
  return test_transport_ != nullptr ? test_transport_->StartRecordIntro(path) : -1;
}

int ChEBaseImpl::StopRecordIntro() {
  return test_transport_ != nullptr ? test_transport_->StopRecordIntro() : -1;
}

}  // namespace VoctaRTC
