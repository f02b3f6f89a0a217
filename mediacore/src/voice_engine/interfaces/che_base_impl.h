#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "modules/rtp_rtcp/rtp_rtcp_defines.h"
#include "voice_engine/capture_path.h"
#include "voice_engine/files/call_recorder.h"
#include "voice_engine/interfaces/che_base.h"
#include "voice_engine/interfaces/che_base_test_impl.h"
#include "voice_engine/packets/voice_packet.h"
#include "voice_engine/shared_data.h"

namespace VoctaRTC {

// The core of the engine: starts and stops it, and stands between the device's threads and the two ways of
// the sound.
class ChEBaseImpl final : public EngineInterface<ChEBase>,
                          public AudioTransport,
                          public AudioDeviceObserver,
                          public Transport {
 public:
  explicit ChEBaseImpl(SharedData& shared);
  ~ChEBaseImpl() override;

  VoicePacketWriter& packet_writer() { return packet_writer_; }
  VoicePacketReader& packet_reader() { return packet_reader_; }
  Registration<Transport>& external_transport() { return external_transport_; }

  int RegisterAudioEngineObserver(AudioEngineObserver& observer) override;
  int DeRegisterAudioEngineObserver() override;
  int registerJitterStatisticsCallBack(ChENetEQ& statistics) override;
  int deRegisterJitterStatisticsCallBack() override;

  int Init(bool dual_microphone = false) override;
  int Terminate() override;
  int StartReceive() override;
  int StopReceive() override;
  int StartPlayout() override;
  int StopPlayout() override;
  int StartSend() override;
  int StopSend() override;
  int QueryLoudspeakerStatus(int* route) override;
  int SetDualChannelProcessing(bool enable) override;

  int InitHWTest(bool playout) override;
  int TerminateTest() override;
  int StartTestSend(int report_interval_ms) override;
  int StopTestSend() override;
  int StartTestPlayout(const char* path, int decode_rate) override;
  int StopTestPlayout(bool decoding) override;

  int GetVersion(char* text) override;
  int LastError() override;
  int SetOnHoldStatus(bool enable, int mode) override;
  int GetOnHoldStatus(bool& enabled, int& mode) override;

  int StartRecapPlaying() override;
  int StopRecapPlaying() override;
  int SetBweEnable(bool enable) override;
  int SetRecapFunctionEnable(int interval_ms) override;
  int SetVolumeReportEnable(int interval_ms, int smoothing) override;

  int StartFileAsInput(const char* path) override { return capture_.StartFileAsInput(path); }
  int ReStartFileAsInput() override;
  int StartRecordIntro(const char* path, int sample_rate_hz, int interval_ms) override;
  int StopRecordIntro() override;

  int StartRenderFarendAudioFile(const char* path, int cycles, bool send, bool replace) override;
  int StopRenderFarendAudioFile() override;
  int PauseRenderFarendAudioFile(bool pause) override;
  int SetRenderFarendAudioFileMode(bool replace) override;
  int SetRenderFarendAudioFileVolume(int percent) override;
  int GetRenderFarendAudioFileLengthMs() override { return shared_.mixer.GetRenderFarendAudioFileLengthMs(); }
  int GetRenderFarendAudioFilePlayedMs() override { return shared_.mixer.GetRenderFarendAudioFilePlayedMs(); }
  int StoreFarendAudioFileState() override { return shared_.mixer.StoreFarendAudioFileState(); }
  int RestoreFarendAudioFileState() override { return shared_.mixer.RestoreFarendAudioFileState(); }

  int StartCallRecording(const char* path) override { return recorder_.Start(CallRecorder::kCall, path); }
  int StopCallRecording() override { return StopRecording(CallRecorder::kCall); }
  int StartNearEndRecording(const char* path) override {
    return recorder_.Start(CallRecorder::kNearEnd, path);
  }
  int StopNearEndRecording() override { return StopRecording(CallRecorder::kNearEnd); }
  int StartFarEndRecording(const char* path) override { return recorder_.Start(CallRecorder::kFarEnd, path); }
  int StopFarEndRecording() override { return StopRecording(CallRecorder::kFarEnd); }

  int SetPlayoutSignalMultiplier(int percent) override;
  int SetCaptureRawDataFormat(int sample_rate_hz, int channels, int mode) override;
  int SetCaptureRawDataInterval(int samples) override;
  int SetRenderRawDataFormat(int sample_rate_hz, int channels, int mode) override;
  int SetRenderRawDataInterval(int samples) override;
  int EnableStereoPlayout(bool enable) override;

  int SetMultiFrameInterleave(int frames, int interleave) override;
  int SetNetEQPlayoutMode(int mode) override;
  int GetNetEQPlayoutMode(int& mode) override;
  int SetNetEQMaximumPlayoutDelay(uint32_t uid, int delay_ms) override;
  int SetNetEQMinimumPlayoutDelay(uint32_t uid, int delay_ms) override;
  int SetAudioRouting(int routing) override;
  int SetExternalJitterInfo(uint32_t uid, int delay_ms, bool flagged) override;
  int SetDtxMode(DtxModes mode) override;

  int setMuteStatus(bool mute) override;
  int SetMuteOutput(bool mute) override;
  int NotifyPlayoutDevice(const char* id) override;
  int NotifyRecordingDevice(const char* id) override;
  int GetPlayoutTimestampNir(uint32_t uid, uint32_t& timestamp) override;

  // These are called on the device's threads.
  int32_t RecordedDataIsAvailable(const int16_t* samples, uint32_t frames, uint8_t bytes_per_frame,
                                  uint8_t channels, uint32_t sample_rate_hz, uint32_t total_delay_ms,
                                  int32_t clock_drift, uint32_t current_mic_level, bool key_pressed,
                                  uint32_t& new_mic_level) override;
  int32_t NeedMorePlayData(uint32_t frames, uint8_t bytes_per_frame, uint8_t channels,
                           uint32_t sample_rate_hz, int16_t* samples, uint32_t& frames_written) override;
  int32_t LoopbackDataIsAvailable(const int16_t* samples, uint32_t frames, uint8_t bytes_per_frame,
                                  uint8_t channels, uint32_t sample_rate_hz) override;

  void OnErrorIsReported(EventCode error) override;
  void OnWarningIsReported(EventCode warning) override;
  void OnDeviceChange() override {}

  // Hands RTP on to the external transport; returns -1 without one.
  int32_t SendPacket(int32_t channel, std::span<const uint8_t> packet, const PacketPlace& place) override;
  int32_t SendRTCPPacket(int32_t channel, std::span<const uint8_t> packet) override;
  void OnDataSourceChange(RoutingMode mode) override;

 private:
  // What a device is wanted for, as the trace tells it.
  struct DevicePurpose {
    const char* caller;
    const char* device;
    TraceLevel level;  // of what is missing
  };

  bool InitDevice();
  // Selects a device, the default one without an `id`, and gets it ready.
  void InitSpeaker(const DevicePurpose& purpose, const std::string& id);
  void InitMicrophone(const DevicePurpose& purpose, const std::string& id);
  void InitStereo();
  bool InitProcessing();
  bool InitNearEndProcessing();
  void InitFarEndProcessing();
  bool InitCoding();
  bool RegisterFirstCodecs();
  // Ends whatever runs.
  void TerminateInternal();
  // Undoes Init, as far as it came.
  void ReleaseModules();

  // Passes a device's failure on to the observer. Returns true when there was none.
  bool CheckDevice(int result, const char* message);

  int StopRecording(CallRecorder::Track track);
  // Returns true for what an application may ask for; else the trace tells why.
  bool CheckRawDataFormat(int sample_rate_hz, int channels, int mode) const;
  bool CheckRawDataInterval(int samples) const;
  // Tells the observer why the device warns of its recording.
  void ReportRecordingWarning(AudioEngineObserver& observer);

  std::atomic<bool> playing_ = false;
  std::atomic<bool> sending_ = false;
  std::atomic<bool> mute_output_ = false;
  bool hold_send_ = false;
  bool hold_play_ = false;

  Registration<Transport> external_transport_;
  CallRecorder recorder_;
  CapturePath capture_;
  VoicePacketWriter packet_writer_;
  VoicePacketReader packet_reader_;
  int playout_calls_ = 0;
  int playout_ms_ = 0;

  std::unique_ptr<ChEBaseTestImpl> test_transport_;
  std::string playout_device_;  // its id; empty for the default one
  std::string recording_device_;
};

}  // namespace VoctaRTC
