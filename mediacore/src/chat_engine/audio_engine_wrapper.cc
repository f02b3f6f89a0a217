// The voice engine's life and its call, and what passes between it and those registered.
#include "chat_engine/audio_engine_wrapper.h"

#include <algorithm>
#include <utility>

#include "chat_engine/application_mode.h"
#include "chat_engine/log.h"
#include "common_video/video_mode.h"
#include "profile/device_profile.h"
#include "voice_engine/engine_event_data.h"
#include "voice_engine/shared/application_hooks.h"

namespace vocta::media {

using namespace VoctaRTC;
using profile::get;

namespace {

const char* aecTypeName(unsigned type) {
  // The value of the canceller type is the index here, so the names must keep the order of those
  // values. Being unsigned, a negative value turns into a huge one and ends as "Unknown", like 6
  // and above.
  constexpr const char* kNames[] = {"Unchanged", "Default", "Conference", "C", "S", "N"};
  return type < std::size(kNames) ? kNames[type] : "Unknown";
}

}  // namespace

// Only keeps the factory. The voice engine is made in `init`, and again by an `init` that follows
// `terminate`.
AudioEngineWrapper::AudioEngineWrapper(IChatEngineObserver* observer, VoiceEngineFactory createVoiceEngine)
    : m_createVoiceEngine(std::move(createVoiceEngine)), m_observer(observer) {}

AudioEngineWrapper::~AudioEngineWrapper() { terminate(); }

int AudioEngineWrapper::init() {
  if (m_voice) return 0;
  AudioEngine* const engine = m_createVoiceEngine();
  if (!engine) return -1;
  m_voice = std::make_unique<VoiceEngine>(engine);

  const bool isLive = get(profile::kApplicationMode) == kLiveBroadcasting;
  m_clientRole = isLive ? IChatEngine::kRoleSingleBroadcaster : IChatEngine::kRoleCommunication;
  setAppModeForEngine();
  const std::string codec = get(profile::kCodec);
  setCodecByName(codec.c_str());

  // Both are registered before `Init`, so that what the engine reports while it starts already
  // finds a receiver.
  m_voice->base->registerJitterStatisticsCallBack(*this);
  m_voice->base->RegisterAudioEngineObserver(*this);
  if (m_voice->base->Init(m_hasDualMic) != 0) return -1;

  m_isAgcOn = m_isNsOn = true;
  m_aecType = kAecFull;
  m_agcGainDb = get(profile::kAgcGain);
  log(kTraceDebugInfo, "Init module: codec %s, NS %s, AEC %s, AGC %s", codec.c_str(), m_isNsOn ? "on" : "off",
      aecTypeName(m_aecType), m_isAgcOn ? "on" : "off");
  m_isInitialized = true;
  return 0;
}

// The call and the recordings end while the engine still works; only then is it shut down and
// deleted. May be called repeatedly, and `init` can follow.
int AudioEngineWrapper::terminate() {
  if (!m_voice) return 0;
  stopCall();  // else the flag would outlive the call, and refuse the next
  m_voice->base->StopCallRecording();
  m_voice->base->StopNearEndRecording();
  m_voice->base->StopFarEndRecording();
  m_voice->base->Terminate();
  m_voice.reset();
  m_isInitialized = false;
  return 0;
}

// --- The call

int AudioEngineWrapper::startCall() {
  if (!m_voice || m_isCalling) return -1;
  // A device may have come since the voice engine looked for it, even just now. A call that failed to start
  // has also left its streams.
  int result = m_hasStreams || lacksDevice() ? -1 : beginCall();
  // The first attempt is skipped or has failed. `stopCall` removes leftover streams, `Terminate`
  // makes the engine forget its devices, and `beginCall` initialises it afresh. There is one such
  // retry, and its result is the answer.
  if (result != 0) {
    stopCall();
    m_voice->base->Terminate();
    result = beginCall();
  }
  // Set even after a failure, so that a later `restart` tries again. Mute is lifted only if the
  // voice really runs; `restart` goes to `beginCall` directly and so leaves it alone.
  m_isInCall = true;
  if (m_isCalling) m_isMuted = false;
  return result;
}

bool AudioEngineWrapper::lacksDevice() {
  // Both start as false, so a query that fails without writing its answer counts as a missing
  // device and leads to the fresh start in `startCall`.
  bool hasSpeaker = false, hasMicrophone = false;
  m_voice->hardware->GetPlayoutDeviceStatus(hasSpeaker);
  m_voice->hardware->GetRecordingDeviceStatus(hasMicrophone);
  return !hasSpeaker || !hasMicrophone;
}

// The common part of `startCall` and `restart`. An answer of 0 doesn't prove that there is sound:
// with audio disabled it comes before any stream starts, and `m_isCalling` stays false.
int AudioEngineWrapper::beginCall() {
  // A test that still runs, or failed to start, has taken the devices' sound.
  if (std::exchange(m_hasDeviceTest, false)) m_voice->base->TerminateTest();
  if (m_voice->base->Init(m_hasDualMic) != 0) return -1;
  // `Init` may have switched on what the user had switched off.
  if (get(profile::kOverrideApm) && !get(profile::kAgcOn)) {
    m_voice->processing->SetNearendAgcStatus(false, kAgcFixedDigital);
  }
  if (get(profile::kDisableAudio)) {
    log(kTraceInfo, "Audio is manually disabled");
    return 0;
  }
  m_voice->hardware->SetAudioMode(m_isAudience ? 0 : get(profile::kAudioMode));

  CodecInst codec;
  m_voice->codec->GetCodec(m_sendCodec, codec);
  m_voice->codec->SetSendCodec(codec);
  m_voice->codec->SetREDStatus(m_isRedOn);
  if (get(profile::kApplicationMode) == kLiveBroadcasting) {
    // With DTX off, `SendPacket` passes no packet on as silence.
    setDTXStatus(kDtxOff);
    setMultiFrameInterleave(1, 0);
  }

  // On failure the streams that did start keep running and `m_hasStreams` stays true; `stopCall`
  // clears them away. `m_isCalling` turns true only after this point.
  if (!startStreams()) return -1;
  m_isCalling = true;

  int routing = 0;
  // If the query fails, the routing known from before is applied again.
  if (m_voice->base->QueryLoudspeakerStatus(&routing) >= 0) m_routing = routing;
  setAudioOutputRouting(static_cast<AUDIO_OUTPUT_ROUTING>(m_routing.load()));
  log(kTraceDebugInfo, "HardwareSolution: %s", get(profile::kHwApm) ? "true" : "false");
  m_voice->codec->StartAudioFileRecord();
  return 0;
}

bool AudioEngineWrapper::startStreams() {
  // Set before anything starts, so that `stopCall` also cleans up when, say, receiving works and
  // playout fails. The transport is registered next because packets may come as soon as sending
  // starts.
  m_hasStreams = true;
  m_voice->network->RegisterChETransport(*this);
  if (m_voice->base->StartReceive() != 0 || m_voice->base->StartPlayout() != 0) return false;
  // Those who only listen, and the audience, succeed here without sending.
  return m_listensOnly || m_isAudience || m_voice->base->StartSend() == 0;
}

// Also ends what a call that failed to start has left running.
int AudioEngineWrapper::stopCall() {
  // Cleared before the checks, so a call without a voice also ends and `restart` no longer revives
  // it.
  m_isInCall = false;
  if (!m_voice || !std::exchange(m_hasStreams, false)) return -1;
  m_voice->codec->StopAudioFileRecord();
  m_voice->base->StopRenderFarendAudioFile();
  m_voice->base->StopRecapPlaying();
  m_voice->processing->StopDebugRecording();
  m_voice->base->StopSend();
  m_voice->base->StopReceive();
  m_voice->base->StopPlayout();
  // The transport goes after `StopSend`, so packets made until then still have somewhere to go.
  m_voice->network->DeRegisterChETransport();
  m_voice->hardware->SetAudioMode(0);
  // 0 is only for a call that was running. Cleaning up after a failed start answers -1, as does a
  // second stop, which returns earlier without touching the engine.
  return m_isCalling.exchange(false) ? 0 : -1;
}

int AudioEngineWrapper::restart() {
  if (!isInCall()) return 0;
  // Must come before `stopCall`, which stops the file being played. The state is put back once the
  // new call has begun.
  m_voice->base->StoreFarendAudioFileState();
  stopCall();
  m_voice->base->Terminate();
  m_voice->base->Init(m_hasDualMic);
  m_voice->hardware->SetAudioMode(get(profile::kAudioMode));
  setCodec(-1);
  // `stopCall` has just cleared this. It is set before the attempt and stays set if that fails,
  // which lets the next restart try again.
  m_isInCall = true;
  const int result = beginCall();  // who is muted stays so
  log(kTraceDebugInfo, "Audio Engine restarted");
  m_voice->base->RestoreFarendAudioFileState();
  return result;
}

// --- Packets

int AudioEngineWrapper::registerTransport(IAudioTransport* transport) {
  // Atomic, because `SendPacket` reads it on a thread of the voice engine.
  m_transport = transport;
  return 0;
}

int AudioEngineWrapper::receiveNetPacket(uint32_t uid, const void* payload, uint16_t length, int payloadType,
                                         uint32_t timestamp, uint16_t sequence) {
  ICMFileObserver* const files = codingModuleFileObserver;
  // Raw streaming bypasses the voice engine: these packets aren't counted, and they are taken even
  // before `init`.
  if (files && get(profile::kStreamRawAudio)) {
    return files->ReceivePacket(uid, payload, length, payloadType, timestamp, sequence);
  }
  // Stores the count before this packet, so the first one stores 0. Packets that arrive without a
  // voice engine are counted too.
  StoreEvent(GetEngineEventData().receivedPackets, m_receivedPackets++);
  if (!m_voice) return -1;
  return m_voice->network->ReceivedRawPacket(uid, payload, length, payloadType, timestamp, sequence);
}

int AudioEngineWrapper::SendPacket(const void* packet, uint16_t length, uint32_t payloadType,
                                   SpeechFlag speech, uint32_t timestamp) {
  constexpr uint32_t kSecondEncoder = 0x80;
  if (m_voice->videoSync->TakeFileRestartRequest()) m_voice->base->ReStartFileAsInput();
  // One copy serves the check and the use, so deregistering in between can't turn it into null.
  // The object itself must still live until the call has stopped.
  IAudioTransport* const transport = m_transport;
  if (!transport) return -1;
  // The codec is looked at only when the network type differs from that of the last packet, so one
  // change switches at most once. Without a transport the type isn't noted, and the change is
  // noticed later.
  if (VoctaRTC::gLocalNetworkType != m_lastNetworkType && savesBandwidth()) {
    setCodecByName("OQTA");
    setMultiFrameInterleave(8, 0);
  }
  m_lastNetworkType = VoctaRTC::gLocalNetworkType.load();
  StoreEvent(GetEngineEventData().sentPackets, m_sentPackets++);
  // A muted packet is counted and reported as sent, but it leaves `m_sequence` as it is, so the
  // receiver sees no gap in the numbers after unmuting.
  if (m_isMuted) return 0;

  const bool hasSilencePackets = m_dtxMode == kDtxEmptyPackets;
  // Silence goes out as an empty packet and a marker with its payload. Both repeat the last
  // number: after speech numbered 7, they also carry 7.
  if (hasSilencePackets && speech == kSilence) {
    return transport->sendPacket(nullptr, 0, payloadType, kSilence, timestamp, m_sequence);
  }
  if (hasSilencePackets && speech == kSilenceMarker) {
    return transport->sendPacket(packet, length, payloadType, kSilence, timestamp, m_sequence);
  }
  // A packet of the second encoder shares the number of the one before it. From 7, a packet
  // without the bit gets 8, and one with the bit that follows also gets 8. After 65535 comes 0.
  if (!(payloadType & kSecondEncoder)) ++m_sequence;
  return transport->sendPacket(packet, length, payloadType, hasSilencePackets ? speech : kSpeech, timestamp,
                               m_sequence);
}

// --- Statistics and events

int AudioEngineWrapper::registerNetEQStatistics(IJitterStatistics* statistics) {
  m_statistics = statistics;
  return 0;
}

int AudioEngineWrapper::registerChatEngineObserver(IChatEngineObserver* observer) {
  m_observer = observer;
  return 0;
}

int AudioEngineWrapper::GetJitterStatistics(uint32_t uid, const JitterStatistics& statistics) {
  // As with the transport, a single read keeps the pointer the same for the check and the call,
  // even if it is deregistered meanwhile.
  IJitterStatistics* const sink = m_statistics;
  return sink ? sink->onJitterStatistics(static_cast<int32_t>(uid), statistics) : -1;
}

int AudioEngineWrapper::GetJitterStatisticsByPkt(uint32_t uid, const int64_t* times,
                                                 const uint16_t* sequences) {
  IJitterStatistics* const sink = m_statistics;
  return sink ? sink->onPacketStatistics(static_cast<int32_t>(uid), times, sequences) : -1;
}

int AudioEngineWrapper::GetRecapStatistics(const uint8_t* available, int length) {
  IJitterStatistics* const sink = m_statistics;
  return sink ? sink->onRecapStatistics(available, length) : 0;
}

int AudioEngineWrapper::GetSpeakersReport(std::span<const SpeakerVolume> speakers, int totalVolume) {
  constexpr size_t kMaxSpeakers = 10;
  IJitterStatistics* const sink = m_statistics;
  if (!sink) return 0;
  // With 14 speakers the first 10 are passed on, in the order given, while `totalVolume` stays as
  // the engine reported it.
  const size_t count = std::min(speakers.size(), kMaxSpeakers);
  return sink->onSpeakersReport(speakers.data(), static_cast<int>(count), totalVolume);
}

void AudioEngineWrapper::OnEvent(int code) {
  if (IChatEngineObserver* const observer = m_observer) observer->onEvent(code);
}

void AudioEngineWrapper::OnError(int code) {
  if (IChatEngineObserver* const observer = m_observer) observer->onError(code);
}

void AudioEngineWrapper::OnWarning(int code) {
  if (IChatEngineObserver* const observer = m_observer) observer->onWarning(code);
}

void AudioEngineWrapper::OnDeviceStateChange(const char* deviceId, int deviceType, int state) {
  if (IChatEngineObserver* const observer = m_observer) {
    observer->onDeviceStateChange(deviceId, deviceType, state);
  }
}

void AudioEngineWrapper::OnCallInterrupted(bool interrupted) {
  log(kTraceInfo, "call is %s", interrupted ? "interrupted" : "uninterrupted");
  // Only noted for `isCallInterrupted`; the streams and `m_isCalling` are left as they are.
  m_isInterrupted = interrupted;
}

void AudioEngineWrapper::OnStatus(int kind, int code) {
  // The kind takes the top 8 bits and the code the lower 24: kind 2 with code 5 gives 0x02000005.
  // The mask keeps a negative code out of the kind, so kind 1 with code -1 gives 0x01FFFFFF.
  const uint32_t status = static_cast<uint32_t>(kind) << 24 | (static_cast<uint32_t>(code) & 0xFFFFFF);
  if (IChatEngineObserver* const observer = m_observer) observer->onStatus(status);
}

void AudioEngineWrapper::OnSourceChange(RoutingMode mode) {
  // The value is taken over as it is, so both enums must number their routes alike.
  setAudioOutputRouting(static_cast<AUDIO_OUTPUT_ROUTING>(mode));
}

}  // namespace vocta::media
