#pragma once

#include <cstdint>

namespace VoctaRTC {

enum DtxModes : int32_t;
class AudioEngine;
class AudioEngineObserver;
class ChENetEQ;

// Starts and stops the voice engine and what belongs to the call itself.
//
// Operations return 0, or -1 when they fail, which `LastError` explains; exceptions are noted. Those that
// need Init fail before it with 8026. Register the observer and the statistics first, then Init; for a call
// register the transport (ChENetwork), then StartReceive, StartPlayout, StartSend.
class ChEBase {
 public:
  // Returns null for null.
  static ChEBase* GetInterface(AudioEngine* engine);
  virtual int Release() = 0;

  // There can be one observer at a time: a second one is refused.
  virtual int RegisterAudioEngineObserver(AudioEngineObserver& observer) = 0;
  virtual int DeRegisterAudioEngineObserver() = 0;
  virtual int registerJitterStatisticsCallBack(ChENetEQ& statistics) = 0;
  virtual int deRegisterJitterStatisticsCallBack() = 0;

  // Does nothing when done already. Devices with two microphones are treated as all others are.
  virtual int Init(bool dual_microphone = false) = 0;
  // Ends whatever runs. Init may follow.
  virtual int Terminate() = 0;

  virtual int StartReceive() = 0;
  virtual int StopReceive() = 0;
  virtual int StartPlayout() = 0;
  virtual int StopPlayout() = 0;
  virtual int StartSend() = 0;
  virtual int StopSend() = 0;

  // Tells where the device plays, as a `RoutingMode`.
  virtual int QueryLoudspeakerStatus(int* route) = 0;
  virtual int SetDualChannelProcessing(bool enable) = 0;

  // Tests of the devices, outside calls: InitHWTest, then what is to be tested, then TerminateTest.
  virtual int InitHWTest(bool playout) = 0;
  virtual int TerminateTest() = 0;
  // Reports the microphone's level as user 0xFFFFFFFF.
  virtual int StartTestSend(int report_interval_ms) = 0;
  virtual int StopTestSend() = 0;
  // Plays a file in a loop; with a `decode_rate` other than -1 a G.722.1 Annex C recording of that bit rate.
  virtual int StartTestPlayout(const char* path, int decode_rate) = 0;
  virtual int StopTestPlayout(bool decoding) = 0;

  // Writes three lines of text, 93 characters and a zero.
  virtual int GetVersion(char* text) = 0;
  // The code of the last failure; success doesn't clear it.
  virtual int LastError() = 0;

  // Only keeps flags for GetOnHoldStatus: mode 0 sets both, 1 that of sending, 2 that of playing.
  virtual int SetOnHoldStatus(bool enable, int mode) = 0;
  virtual int GetOnHoldStatus(bool& enabled, int& mode) = 0;

  virtual int StartRecapPlaying() = 0;
  virtual int StopRecapPlaying() = 0;
  virtual int SetBweEnable(bool enable) = 0;
  virtual int SetRecapFunctionEnable(int interval_ms) = 0;
  // Reports who speaks, through ChENetEQ. 0 ms is off.
  virtual int SetVolumeReportEnable(int interval_ms, int smoothing) = 0;

  // Replaces the microphone by a file, in a loop; no name ends it. Returns 1 when the file can't be opened.
  virtual int StartFileAsInput(const char* path) = 0;
  virtual int ReStartFileAsInput() = 0;

  // Records the microphone, levelled, as G.722.1 Annex C at 32 kHz whatever the rate: up to 10 s. Part of the
  // device tests.
  virtual int StartRecordIntro(const char* path, int sample_rate_hz, int interval_ms) = 0;
  virtual int StopRecordIntro() = 0;

  // Plays a file along with the remote voices; `send` also lets the remote users hear it, with `replace` in
  // place of the microphone. `cycles` -1 is for ever. Returns the file's length in ms.
  virtual int StartRenderFarendAudioFile(const char* path, int cycles, bool send, bool replace) = 0;
  virtual int StopRenderFarendAudioFile() = 0;
  virtual int PauseRenderFarendAudioFile(bool pause) = 0;
  virtual int SetRenderFarendAudioFileMode(bool replace) = 0;
  virtual int SetRenderFarendAudioFileVolume(int percent) = 0;
  virtual int GetRenderFarendAudioFileLengthMs() = 0;
  virtual int GetRenderFarendAudioFilePlayedMs() = 0;
  // These keep the file's place while the engine is restarted, or replaced by another.
  virtual int StoreFarendAudioFileState() = 0;
  virtual int RestoreFarendAudioFileState() = 0;

  // These record both sides together, the local one or the remote ones, at 32 kHz: AAC for a path that ends
  // in "aac", else WAV.
  virtual int StartCallRecording(const char* path) = 0;
  virtual int StopCallRecording() = 0;
  virtual int StartNearEndRecording(const char* path) = 0;
  virtual int StopNearEndRecording() = 0;
  virtual int StartFarEndRecording(const char* path) = 0;
  virtual int StopFarEndRecording() = 0;

  virtual int SetPlayoutSignalMultiplier(int percent) = 0;

  // These set in what form the application's IAudioFrameObserver gets the sound. Modes: 0 read, 1 write, 2
  // both.
  virtual int SetCaptureRawDataFormat(int sample_rate_hz, int channels, int mode) = 0;
  virtual int SetCaptureRawDataInterval(int samples) = 0;
  virtual int SetRenderRawDataFormat(int sample_rate_hz, int channels, int mode) = 0;
  virtual int SetRenderRawDataInterval(int samples) = 0;

  // Places the remote users left, right and in the middle.
  virtual int EnableStereoPlayout(bool enable) = 0;

  // `frames` (1 to 15) go into a packet; the first `interleave` of them (0 to 7, fewer than `frames`) repeat
  // the end of the packet before.
  virtual int SetMultiFrameInterleave(int frames, int interleave) = 0;

  // The modes are 0 for voice, 1 for streaming, 2 for fax and 3 for off.
  virtual int SetNetEQPlayoutMode(int mode) = 0;
  virtual int GetNetEQPlayoutMode(int& mode) = 0;
  // User 0 is everyone.
  virtual int SetNetEQMaximumPlayoutDelay(uint32_t uid, int delay_ms) = 0;
  virtual int SetNetEQMinimumPlayoutDelay(uint32_t uid, int delay_ms) = 0;
  virtual int SetAudioRouting(int routing) = 0;
  virtual int SetExternalJitterInfo(uint32_t uid, int delay_ms, bool flagged) = 0;
  virtual int SetDtxMode(DtxModes mode) = 0;

  // A muted user's own volume is reported once more, as 0.
  virtual int setMuteStatus(bool mute) = 0;
  // Silences the loudspeaker; recordings keep the sound.
  virtual int SetMuteOutput(bool mute) = 0;

  // These name the devices that calls and tests begin with, by id; null is the default one.
  virtual int NotifyPlayoutDevice(const char* id) = 0;
  virtual int NotifyRecordingDevice(const char* id) = 0;

  // Always returns 0.
  virtual int GetPlayoutTimestampNir(uint32_t uid, uint32_t& timestamp) = 0;

 protected:
  ~ChEBase() = default;
};

}  // namespace VoctaRTC
