#pragma once

#include <cstdint>

namespace vocta::media {

class IChatEngineObserver;

// Takes the encoded voice on its way to the network. Called on the voice engine's thread.
class IAudioTransport {
 public:
  virtual ~IAudioTransport() = default;
  // `payloadType` has its highest bit set for packets of the second encoder. `kind` 0 is silence. A packet
  // without bytes only says that the engine still lives.
  virtual int sendPacket(const void* payload, uint16_t length, uint32_t payloadType, int kind,
                         uint32_t timestamp, uint16_t sequence) = 0;
};

// How one remote user's voice was received and played in the last two seconds. Concealed sound is counted in
// units of 20 ms, of which there are a hundred: `lostFrames` is a percentage.
struct JitterStatistics {
  uint16_t baseDelayMs = 130;
  uint16_t lostFrames = 0;
  uint32_t maxBufferMs = 0;  // 0 when nothing was received
  uint32_t longestLossBurst = 0;
  uint32_t firstSequence = 0;  // of the packets in the jitter buffer; all bits set when unknown
  uint32_t lastSequence = 0;
  uint16_t missingRedundantFrames = 0;  // that the sender had repeated
  uint16_t periodMs = 2000;
  uint16_t distinctPackets = 0;
  uint16_t insertedPackets = 0;
  uint16_t latePackets = 0;
  uint16_t decodeCalls = 0;
  uint16_t decodeCallsWithOutput = 0;
  uint16_t longLossBursts = 0;  // of at least 200 ms
  uint16_t longLossBurstsMs = 0;
};

struct SpeakerVolume {
  int32_t uid;
  int32_t volume;
};

// Hears how remote voices arrive, and who speaks. Called on the voice engine's threads.
class IJitterStatistics {
 public:
  virtual ~IJitterStatistics() = default;
  virtual int onJitterStatistics(int32_t uid, const JitterStatistics& statistics) = 0;
  virtual int onRecapStatistics(const uint8_t* data, int length) = 0;
  virtual int onPacketStatistics(int32_t uid, const int64_t* times, const uint16_t* sequences) = 0;
  virtual int onSpeakersReport(const SpeakerVolume* speakers, int count, int totalVolume) = 0;
};

// The voice of a call. Operations answer 0, or -1 when they fail or make no sense now. What is set between
// calls holds for the next one.
class IAudioEngine {
 public:
  enum AEC_TYPE : int { kAecUnchanged, kAecDefault, kAecConference, kAecFull, kAecMobile, kAecNone };
  enum AUDIO_OUTPUT_ROUTING : int {
    kRoutingHeadset = 0,
    kRoutingEarpiece = 1,
    kRoutingHeadsetNoMic = 2,
    kRoutingSpeakerphone = 3,
    kRoutingLoudspeaker = 4,
  };
  enum DTX_MODE : int { kDtxOff = 0, kDtxOn = 1, kDtxEmptyPackets = 2 };
  enum AUDIO_LAYERS : int { kLayerPlatformDefault = 0, kLayerExternal = 5 };

  virtual ~IAudioEngine() = default;

  virtual int init() = 0;
  virtual int terminate() = 0;

  virtual int registerTransport(IAudioTransport* transport) = 0;
  virtual int deRegisterTransport() = 0;
  // Takes a packet of a remote user, as `IAudioTransport::sendPacket` got it there.
  virtual int receiveNetPacket(uint32_t uid, const void* payload, uint16_t length, int payloadType,
                               uint32_t timestamp, uint16_t sequence) = 0;
  virtual int registerNetEQStatistics(IJitterStatistics* statistics) = 0;
  virtual int deRegisterNetEQStatistics() = 0;
  virtual int registerChatEngineObserver(IChatEngineObserver* observer) = 0;
  virtual int deRegisterChatEngineObserver() = 0;

  // Whether the microphone stays closed in the next call.
  virtual int setListenOnly(bool listensOnly) = 0;
  virtual int startCall() = 0;
  virtual int stopCall() = 0;
  virtual bool isCalling() = 0;
  virtual bool isCallInterrupted() = 0;

  virtual int startPlayoutNearendAudioFile(const char* file, int cycles) = 0;

  virtual int numOfCodecs() = 0;
  virtual int getCodecInfo(int index, char* text, int size) = 0;
  virtual int setCodec(int index) = 0;
  // A number outside 1..15 frames, or 0..7 interleaves, keeps what was set.
  virtual int setMultiFrameInterleave(int frames, int interleave) = 0;
  virtual int setREDStatus(bool enable) = 0;
  virtual int setDTXStatus(DTX_MODE mode) = 0;

  virtual int setAecType(AEC_TYPE type) = 0;
  virtual int setAudioOutputRouting(AUDIO_OUTPUT_ROUTING routing) = 0;
  virtual int setAgcStatus(bool enable) = 0;
  virtual int setNsStatus(bool enable) = 0;
  virtual int getJitterBufferMaxMetric() = 0;
  virtual int startDebugRecording(const char* file) = 0;
  virtual int stopDebugRecording() = 0;
  virtual int startRecapPlaying() = 0;
  virtual int setRecapStatus(int interval) = 0;

  // Delays are in milliseconds. The first two functions set them for all users.
  virtual int setNetEQMaximumPlayoutDelay(int delayMs) = 0;
  virtual int setNetEQMinimumPlayoutDelay(int delayMs) = 0;
  virtual int setNetEQMaxPlayoutDelayWithUid(uint32_t uid, int delayMs) = 0;
  virtual int setNetEQMinPlayoutDelayWithUid(uint32_t uid, int delayMs) = 0;
  virtual int setSpeakerStatus(bool enable) = 0;
  virtual int getPlayoutTS(uint32_t uid, int* timestamp) = 0;
  virtual int queryGameSoundStatus(bool& enabled) = 0;
  virtual int setSpeakersReportStatus(int interval, int smoothing) = 0;

  virtual int startCallRecording(const char* file) = 0;
  virtual int stopCallRecording() = 0;
  virtual int startDecodeRecording(const char* file, int rate) = 0;
  virtual int stopDecodeRecording() = 0;
  virtual int setMuteStatus(bool mute) = 0;

  virtual int setAudioDeviceLayer(AUDIO_LAYERS layer) = 0;
  virtual int getNumOfRecordingDevices(int& count) = 0;
  virtual int getNumOfPlayoutDevices(int& count) = 0;
  // Names and ids have room for 128 bytes.
  virtual int getRecordingDeviceName(int index, char* name, char* id) = 0;
  virtual int getPlayoutDeviceName(int index, char* name, char* id) = 0;
  virtual int getRecordingDeviceStatus(bool& available) = 0;
  virtual int getPlayoutDeviceStatus(bool& available) = 0;
  virtual int setRecordingDevice(int index) = 0;
  virtual int setRecordingDevice(const char* id) = 0;
  virtual int setPlayoutDevice(int index) = 0;
  virtual int setPlayoutDevice(const char* id) = 0;
  virtual int getCurrentRecordingDevice(char* id) = 0;
  virtual int getCurrentPlayoutDevice(char* id) = 0;
};

}  // namespace vocta::media
