#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "mediacore/i_chat_engine.h"
#include "voice_engine/audio_engine.h"
#include "voice_engine/interfaces/che_audio_processing.h"
#include "voice_engine/interfaces/che_base.h"
#include "voice_engine/interfaces/che_codec.h"
#include "voice_engine/interfaces/che_hardware.h"
#include "voice_engine/interfaces/che_network.h"
#include "voice_engine/interfaces/voe_video_sync.h"
#include "voice_engine/shared/voice_callbacks.h"

namespace vocta::media {

// The voice of a call for the SDK: drives the voice engine by the settings of the live profile, and joins its
// packets, statistics and events with who is registered here.
//
// Used from one thread. Packets come in on another one; the voice engine calls from its own threads. What is
// registered must stay until the call has stopped.
//
// Operations answer 0 or what the voice engine answers; -1 before `init`. Those of the interface are
// explained there.
class AudioEngineWrapper final : public IAudioEngine,
                                 private VoctaRTC::ChETransport,
                                 private VoctaRTC::ChENetEQ,
                                 private VoctaRTC::AudioEngineObserver {
 public:
  using VoiceEngineFactory = std::function<VoctaRTC::AudioEngine*()>;

  explicit AudioEngineWrapper(
      IChatEngineObserver* observer,
      VoiceEngineFactory createVoiceEngine = [] { return VoctaRTC::AudioEngine::Create(); });
  ~AudioEngineWrapper() override;

  // --- The engine and its call (audio_engine_wrapper.cc)
  int init() override;
  int terminate() override;
  bool isInited() const { return m_isInitialized; }
  int setListenOnly(bool listensOnly) override {
    m_listensOnly = listensOnly;
    return 0;
  }
  int startCall() override;
  int stopCall() override;
  bool isCalling() override { return m_isCalling; }
  // True also without a voice, which has failed to start or is switched off.
  bool isInCall() const { return m_isInCall; }
  bool isCallInterrupted() override { return m_isInterrupted; }
  // Lets a running call take over settings that only count from its start. When that fails, as without any
  // device, the next restart tries again.
  int restart();
  // Called before `init`, with the engine that this one replaces. A codec that stays once chosen isn't chosen
  // again.
  void takeChoicesOf(const AudioEngineWrapper& other) {
    m_hasDualMic = other.m_hasDualMic;
    m_sendCodec = other.m_sendCodec.load();
    m_listensOnly = other.m_listensOnly;
    m_isVideoOn = other.m_isVideoOn.load();
  }

  int registerTransport(IAudioTransport* transport) override;
  int deRegisterTransport() override { return registerTransport(nullptr); }
  int receiveNetPacket(uint32_t uid, const void* payload, uint16_t length, int payloadType,
                       uint32_t timestamp, uint16_t sequence) override;
  int registerNetEQStatistics(IJitterStatistics* statistics) override;
  int deRegisterNetEQStatistics() override { return registerNetEQStatistics(nullptr); }
  int registerChatEngineObserver(IChatEngineObserver* observer) override;
  int deRegisterChatEngineObserver() override { return registerChatEngineObserver(nullptr); }
  // Returns null before `init`.
  VoctaRTC::VoEVideoSync* getVoEVideoSync() { return m_voice ? m_voice->videoSync.get() : nullptr; }

  // --- How the voice is encoded (audio_engine_codec.cc)
  int numOfCodecs() override;
  int getCodecInfo(int index, char* text, int size) override;
  // What the application's mode asks for goes before the index. -1 leaves the choice to the mode.
  int setCodec(int index) override;
  // Returns -1 for an unknown name. Case matters.
  int setCodecByName(const char* name);
  int setMultiFrameInterleave(int frames, int interleave) override;
  int setREDStatus(bool enable) override;
  int setDTXStatus(DTX_MODE mode) override;

  // --- Modes, and what is done to the sound (audio_engine_modes.cc)
  // Turns what the application chose into the settings that the voice engine reads.
  void setAppModeForEngine();
  int setClientRole(IChatEngine::MEDIA_ENGINE_ROLE_TYPE role);
  int queryGameSoundStatus(bool& required) override;
  int setAudioOutputRouting(AUDIO_OUTPUT_ROUTING routing) override;
  AUDIO_OUTPUT_ROUTING outputRouting() const { return static_cast<AUDIO_OUTPUT_ROUTING>(m_routing.load()); }
  // Whether the sound comes out loud.
  int notifyAudioOutputRouting(int routing);
  enum ApmModule { kEchoCancellation = 1, kGainControl = 2, kNoiseSuppression = 3 };
  int enableAPMmodules(ApmModule module, bool enable);
  int setAecType(AEC_TYPE type) override;
  int setAgcStatus(bool enable) override;
  int setNsStatus(bool enable) override;
  int setBssStatus(bool enable);
  int setMuteStatus(bool mute) override;
  bool isMuted() const { return m_isMuted; }
  // `level` goes from 0 to 10, in steps of 2 dB.
  int setMicSensitivity(int level);
  // Lets users with headphones hear themselves.
  int setAudioEarsBack(bool enable);
  // Whether the device has two microphones. It counts for the next call, and the next choice of a device.
  int setDualMic(bool has) {
    m_hasDualMic = has;
    return 0;
  }
  // With video, two microphones may tell the talker from the room.
  void setEnableVideoInAudio() { m_isVideoOn = true; }

  // --- What the voice engine does as it's told (audio_engine_operations.cc)
  int setIntelligibilityEnable(bool enable) {
    return m_voice ? m_voice->processing->SetNearendIntelligibilityStatus(enable) : 0;
  }
  int setSpeakerCompressionStatus(bool enable) {
    return m_voice ? m_voice->processing->SetDownlinkCompressionStatus(enable) : 0;
  }
  int setTransientSuppressorEnable(bool enable) {
    return m_voice ? m_voice->processing->SetNearendTransSuppStatus(enable) : 0;
  }
  int setBweEnable(bool enable) { return m_voice ? m_voice->base->SetBweEnable(enable) : 0; }
  int setMuteOutput(bool mute);
  int setRecordSignalMultiplier(int percent) {
    return m_voice ? m_voice->processing->setRecordSignalMultiplier(percent) : -1;
  }
  int setPlayoutSignalMultiplier(int percent) {
    return m_voice ? m_voice->base->SetPlayoutSignalMultiplier(percent) : -1;
  }
  int setSpeakersReportStatus(int interval, int smoothing) override {
    return m_voice ? m_voice->base->SetVolumeReportEnable(interval, smoothing) : 0;
  }

  int getJitterBufferMaxMetric() override { return 15; }
  int setNetEQMaximumPlayoutDelay(int delayMs) override;
  int setNetEQMinimumPlayoutDelay(int delayMs) override;
  int setNetEQMaxPlayoutDelayWithUid(uint32_t uid, int delayMs) override;
  int setNetEQMinPlayoutDelayWithUid(uint32_t uid, int delayMs) override;
  int setExternalJitterInfo(uint32_t uid, int audioJitterMs, int videoJitterMs, bool hasVideo);
  int getPlayoutTS(uint32_t uid, int* timestamp) override;
  int startRecapPlaying() override { return m_voice ? m_voice->base->StartRecapPlaying() : 0; }
  int setRecapStatus(int interval) override {
    return m_voice ? m_voice->base->SetRecapFunctionEnable(interval) : 0;
  }

  int startPlayoutNearendAudioFile(const char* file, int cycles) override;
  int startPlayoutFarendAudioFile(const char* file, int cycles, bool send, bool replace);
  int stopRenderFarendAudioFile() { return m_voice ? m_voice->base->StopRenderFarendAudioFile() : -1; }
  int pauseRenderFarendAudioFile(bool pause) {
    return m_voice ? m_voice->base->PauseRenderFarendAudioFile(pause) : -1;
  }
  int setRenderFarendAudioFileMode(bool replace) {
    return m_voice ? m_voice->base->SetRenderFarendAudioFileMode(replace) : -1;
  }
  int setRenderFarendAudioFileVolume(int percent) {
    return m_voice ? m_voice->base->SetRenderFarendAudioFileVolume(percent) : -1;
  }
  int getRenderFarendAudioFileLengthMs() {
    return m_voice ? m_voice->base->GetRenderFarendAudioFileLengthMs() : -1;
  }
  int getRenderFarendAudioFilePlayedMs() {
    return m_voice ? m_voice->base->GetRenderFarendAudioFilePlayedMs() : -1;
  }

  int startCallRecording(const char* file) override {
    return m_voice ? m_voice->base->StartCallRecording(file) : -1;
  }
  int stopCallRecording() override { return m_voice ? m_voice->base->StopCallRecording() : -1; }
  int startNearEndRecording(const char* file) {
    return m_voice ? m_voice->base->StartNearEndRecording(file) : -1;
  }
  int stopNearEndRecording() { return m_voice ? m_voice->base->StopNearEndRecording() : -1; }
  int startFarEndRecording(const char* file) {
    return m_voice ? m_voice->base->StartFarEndRecording(file) : -1;
  }
  int stopFarEndRecording() { return m_voice ? m_voice->base->StopFarEndRecording() : -1; }
  int startDebugRecording(const char* file) override {
    return m_voice ? m_voice->processing->StartDebugRecording(file) : -1;
  }
  int stopDebugRecording() override { return m_voice ? m_voice->processing->StopDebugRecording() : -1; }
  int setCaptureRawDataFormat(int sampleRate, int channels, int mode) {
    return m_voice ? m_voice->base->SetCaptureRawDataFormat(sampleRate, channels, mode) : -1;
  }
  int setCaptureRawDataInterval(int samples) {
    return m_voice ? m_voice->base->SetCaptureRawDataInterval(samples) : -1;
  }
  int setRenderRawDataFormat(int sampleRate, int channels, int mode) {
    return m_voice ? m_voice->base->SetRenderRawDataFormat(sampleRate, channels, mode) : -1;
  }
  int setRenderRawDataInterval(int samples) {
    return m_voice ? m_voice->base->SetRenderRawDataInterval(samples) : -1;
  }

  // Tests of the devices, outside calls.
  int startMicrophoneTest(int reportInterval);
  int stopMicrophoneTest();
  int startSpeakerTest(const char* file);
  int stopSpeakerTest();
  int startRecordIntro(const char* file, int sampleRate, int interval);
  int stopRecordIntro();
  int startDecodeRecording(const char* file, int rate) override;
  int stopDecodeRecording() override;

  // --- Devices (audio_engine_operations.cc)
  int setAudioDeviceLayer(AUDIO_LAYERS layer) override {
    return m_voice ? m_voice->hardware->SetAudioDeviceLayer(layer) : -1;
  }
  // The application brings and takes the sound.
  int setAudioExternalDevice(bool enable);
  int getNumOfRecordingDevices(int& count) override {
    return m_voice ? m_voice->hardware->GetNumOfRecordingDevices(count) : -1;
  }
  int getNumOfPlayoutDevices(int& count) override {
    return m_voice ? m_voice->hardware->GetNumOfPlayoutDevices(count) : -1;
  }
  int getRecordingDeviceName(int index, char* name, char* id) override {
    return m_voice ? m_voice->hardware->GetRecordingDeviceName(index, name, id) : -1;
  }
  int getPlayoutDeviceName(int index, char* name, char* id) override {
    return m_voice ? m_voice->hardware->GetPlayoutDeviceName(index, name, id) : -1;
  }
  int getRecordingDeviceStatus(bool& available) override {
    return m_voice ? m_voice->hardware->GetRecordingDeviceStatus(available) : -1;
  }
  int getPlayoutDeviceStatus(bool& available) override {
    return m_voice ? m_voice->hardware->GetPlayoutDeviceStatus(available) : -1;
  }
  // By its index or by its id.
  struct DeviceChoice {
    int index = -1;
    std::string id = {};
  };
  int setRecordingDevice(int index) override;
  int setRecordingDevice(const char* id) override;
  int setPlayoutDevice(int index) override;
  int setPlayoutDevice(const char* id) override;
  // What was chosen last, if anything. The two below tell only a name, which devices may share.
  const DeviceChoice& chosenRecordingDevice() const { return m_chosenRecordingDevice; }
  const DeviceChoice& chosenPlayoutDevice() const { return m_chosenPlayoutDevice; }
  int getCurrentRecordingDevice(char* id) override {
    return m_voice ? m_voice->hardware->GetCurrentRecordingDevice(id) : -1;
  }
  int getCurrentPlayoutDevice(char* id) override {
    return m_voice ? m_voice->hardware->GetCurrentPlayoutDevice(id) : -1;
  }
  int getSpeakerDeviceVolume(unsigned& volume) {
    return m_voice ? m_voice->hardware->GetSpeakerVolume(volume) : -1;
  }
  int setSpeakerDeviceVolume(int volume) {
    return m_voice ? m_voice->hardware->SetSpeakerVolume(static_cast<unsigned>(volume)) : -1;
  }
  int getMicrophoneDeviceVolume(unsigned& volume) {
    return m_voice ? m_voice->hardware->GetMicrophoneVolume(volume) : -1;
  }
  int setMicrophoneDeviceVolume(int volume) {
    return m_voice ? m_voice->hardware->SetMicrophoneVolume(static_cast<unsigned>(volume)) : -1;
  }
  int setSpeakerStatus(bool enable) override;
  int backupAudioSessionCategory(const char* category) {
    return m_voice ? m_voice->hardware->BackupAudioSessionCategory(category) : -1;
  }
  int backupAudioSessionMode(const char* mode) {
    return m_voice ? m_voice->hardware->BackupAudioSessionMode(mode) : -1;
  }

 private:
  // A voice engine with its interfaces.
  struct VoiceEngine {
    explicit VoiceEngine(VoctaRTC::AudioEngine* created) : engine(created) {}

    struct Deleter {
      void operator()(VoctaRTC::AudioEngine* engine) const { VoctaRTC::AudioEngine::Delete(engine); }
    };
    template <class Interface>
    VoctaRTC::InterfacePtr<Interface> take() {
      return VoctaRTC::InterfacePtr<Interface>(Interface::GetInterface(engine.get()));
    }

    std::unique_ptr<VoctaRTC::AudioEngine, Deleter> engine;
    VoctaRTC::InterfacePtr<VoctaRTC::ChEBase> base = take<VoctaRTC::ChEBase>();
    VoctaRTC::InterfacePtr<VoctaRTC::ChECodec> codec = take<VoctaRTC::ChECodec>();
    VoctaRTC::InterfacePtr<VoctaRTC::ChEAudioProcessing> processing = take<VoctaRTC::ChEAudioProcessing>();
    VoctaRTC::InterfacePtr<VoctaRTC::ChEHardware> hardware = take<VoctaRTC::ChEHardware>();
    VoctaRTC::InterfacePtr<VoctaRTC::ChENetwork> network = take<VoctaRTC::ChENetwork>();
    VoctaRTC::InterfacePtr<VoctaRTC::VoEVideoSync> videoSync = take<VoctaRTC::VoEVideoSync>();
  };

  bool lacksDevice();
  int beginCall();
  bool startStreams();
  int beginDeviceTest(bool playout);
  int stopPlayoutTest(bool decoding);
  // "tovu_app" on a slow network has a codec and packets of its own.
  bool savesBandwidth();
  int findCodecByName(std::string_view name);
  void setLiveProcessing();
  void setEchoCanceller(AEC_TYPE type);
  void configureEchoCancellation(int delayOffsetMs);
  void configureGainControl(int gainDb);
  void configureTwoMicrophones(bool enable);

  // --- What the voice engine calls
  int SendPacket(const void* packet, uint16_t length, uint32_t payloadType, SpeechFlag speech,
                 uint32_t timestamp) override;
  int GetJitterStatistics(uint32_t uid, const JitterStatistics& statistics) override;
  int GetJitterStatisticsByPkt(uint32_t uid, const int64_t* times, const uint16_t* sequences) override;
  int GetRecapStatistics(const uint8_t* available, int length) override;
  int GetSpeakersReport(std::span<const SpeakerVolume> speakers, int totalVolume) override;
  void OnEvent(int code) override;
  void OnError(int code) override;
  void OnWarning(int code) override;
  void OnDeviceStateChange(const char* deviceId, int deviceType, int state) override;
  void OnCallInterrupted(bool interrupted) override;
  void OnStatus(int kind, int code) override;
  void OnSourceChange(VoctaRTC::RoutingMode mode) override;

  const VoiceEngineFactory m_createVoiceEngine;
  std::unique_ptr<VoiceEngine> m_voice;
  std::atomic<IAudioTransport*> m_transport = nullptr;
  std::atomic<IJitterStatistics*> m_statistics = nullptr;
  std::atomic<IChatEngineObserver*> m_observer;
  bool m_isInitialized = false;
  std::atomic<bool> m_isCalling = false;
  bool m_hasStreams = false;  // also after a call that failed to start
  bool m_isInCall = false;
  bool m_listensOnly = false;
  bool m_hasDeviceTest = false;  // or had one since the last call
  std::atomic<bool> m_isInterrupted = false;
  std::atomic<bool> m_isMuted = false;

  std::atomic<int> m_sendCodec = 0;  // index in the voice engine's list
  std::atomic<int> m_framesPerPacket = 1;
  std::atomic<int> m_interleave = 0;
  std::atomic<int> m_dtxMode = kDtxOff;
  bool m_isRedOn = false;
  std::atomic<int> m_lastNetworkType = 2;

  std::atomic<int> m_clientRole = IChatEngine::kRoleCommunication;
  std::atomic<bool> m_isAudience = false;  // the profile may tell another engine's role by now
  std::atomic<int> m_routing = kRoutingEarpiece;
  DeviceChoice m_chosenRecordingDevice;
  DeviceChoice m_chosenPlayoutDevice;
  bool m_hasDualMic = false;
  std::atomic<bool> m_isVideoOn = false;
  std::atomic<bool> m_isEarsBackWanted = false;
  std::atomic<bool> m_isExceptionDetectionOn = true;
  std::atomic<AEC_TYPE> m_aecType = kAecNone;
  int m_agcGainDb = 0;
  std::atomic<bool> m_isAecOn = false;
  std::atomic<bool> m_isAgcOn = false;
  std::atomic<bool> m_isNsOn = false;

  // Each belongs to the thread of its packets.
  uint16_t m_sequence = 0;
  int m_sentPackets = 0;
  int m_receivedPackets = 0;
};

}  // namespace vocta::media
