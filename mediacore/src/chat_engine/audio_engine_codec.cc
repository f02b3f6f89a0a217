// How the voice is encoded and packed. Most modes have a say in it.
#include <algorithm>
#include <cstdio>

#include "chat_engine/application_mode.h"
#include "chat_engine/audio_engine_wrapper.h"
#include "chat_engine/log.h"
#include "common_video/video_mode.h"
#include "modules/audio_coding/neteq/neteq.h"
#include "profile/device_profile.h"
#include "voice_engine/packets/voice_packet.h"

namespace vocta::media {

using namespace VoctaRTC;
using profile::get;

namespace {

// In some modes the frames go out as they are: one in a packet, silence included.
bool sendsEveryFrameAlone(int appMode) {
  return appMode == kAppModeCommunicationExtended || appMode >= kAppModeLive;
}

// Once chosen by name, these stay whatever the mode.
bool staysOnceChosen(std::string_view codec) {
  constexpr std::string_view kCodecs[] = {"OQTA", "OPUS", "OPUSSWB", "OPUSFB"};
  return std::ranges::find(kCodecs, codec) != std::end(kCodecs);
}

bool isFullbandLive() {
  return get(profile::kApplicationMode) == kLiveBroadcasting && get(profile::kFullbandAudioCodec) &&
         !get(profile::kSoloMode) && !get(profile::kAudienceMode);
}

std::string_view liveCodec() {
  const int bitrate = get(profile::kAudioCodecBitrate);
  if (get(profile::kStereoAudioCodec)) return bitrate < 64000 ? "HEAAC_2ch" : "AACLC_2ch";
  if (bitrate < 48000) return "HEAAC";
  return get(profile::kFullbandAudioCodec) ? "AACLC" : "HWAAC";
}

std::string_view codecOfMode(int appMode) {
  switch (appMode) {
    case kAppModeCommunicationExtended:
      return "HWAAC";
    case kAppModeGame:
      return "SILKWB";
    case kAppModeGameExtended:
      return "OQTA";
    case kAppModeLive:
      return liveCodec();
    default:
      return "RYXA";
  }
}

}  // namespace

// Notes the slow network, so that the next packet doesn't switch the codec once more.
bool AudioEngineWrapper::savesBandwidth() {
  if (gLocalNetworkType != kNetwork2G || !get(profile::kTovuApp)) return false;
  m_lastNetworkType = kNetwork2G;
  return true;
}

int AudioEngineWrapper::numOfCodecs() { return m_voice ? m_voice->codec->NumOfCodecs() : -1; }

int AudioEngineWrapper::findCodecByName(std::string_view name) {
  CodecInst codec;
  for (int i = 0, count = numOfCodecs(); i < count; ++i) {
    if (m_voice->codec->GetCodec(i, codec) == 0 && codec.name == name) return i;
  }
  return -1;
}

int AudioEngineWrapper::getCodecInfo(int index, char* text, int size) {
  if (!m_voice) return -1;
  if (savesBandwidth()) {
    if (const int found = findCodecByName("OQTA"); found >= 0) index = found;
  }
  CodecInst codec;
  if (m_voice->codec->GetCodec(index, codec) != 0) return -1;
  std::snprintf(text, static_cast<size_t>(size), "%s Freq:%d Rate:%d", codec.name, codec.frequency,
                codec.rate);
  return 0;
}

int AudioEngineWrapper::setCodecByName(const char* name) {
  if (!name || !*name) return -1;
  if (savesBandwidth()) name = "OQTA";
  const int index = findCodecByName(name);
  if (index < 0) return -1;
  const int result = setCodec(index);
  log(kTraceDebugInfo, "set codec to '%s' %s", name, result == 0 ? "succeeded" : "failed");
  return result;
}

int AudioEngineWrapper::setCodec(int index) {
  if (!m_voice) return -1;
  const int appMode = get(profile::kAppMode);
  if (m_isAudience) {
    log(kTraceInfo, "bypass SetCodec in audience mode");
    return 0;
  }
  if (get(profile::kOverrideCodec)) {
    log(kTraceInfo, "bypass SetCodec if it is already specified");
    return 0;
  }

  CodecInst codec;
  if (index >= 0) m_voice->codec->GetCodec(index, codec);
  const std::string_view wanted = codec.name;
  const bool isMusic =
      get(profile::kApplicationMode) == kLiveBroadcasting || appMode == kAppModeCommunicationExtended;
  if (wanted == "OQTA" && isMusic) {
    log(kTraceInfo, "bypass SetCodec (OQTA) in music mode");
    return 0;
  }

  const bool isSpecified = index >= 0 && get(profile::kSpecifyCodec) && !isFullbandLive();
  if (staysOnceChosen(wanted) || isSpecified) {
    set(profile::kOverrideCodec, true);
  } else {
    const int found = findCodecByName(isFullbandLive() ? "HWAAC" : codecOfMode(appMode));
    if (found >= 0) index = found;
  }
  m_sendCodec = index;
  const int result = m_voice->codec->GetCodec(index, codec);
  if (result < 0) {
    log(kTraceError, "SetCodec error : index %d not found", index);
  } else {
    log(kTraceInfo, "SetCodec by type : No. %d", codec.payload_type);
    m_voice->codec->SetSendCodec(codec);
  }
  return result;
}

int AudioEngineWrapper::setREDStatus(bool enable) {
  m_isRedOn = enable;
  log(kTraceInfo, "Codec RED status is set to: %d", enable);
  return m_voice ? m_voice->codec->SetREDStatus(enable) : -1;
}

int AudioEngineWrapper::setMultiFrameInterleave(int frames, int interleave) {
  const int appMode = get(profile::kAppMode);
  if (appMode == kAppModeGameExtended) {
    frames = 3, interleave = 0;
  } else if (sendsEveryFrameAlone(appMode) || get(profile::kApplicationMode) == kLiveBroadcasting) {
    frames = 1, interleave = 0;
  } else if (savesBandwidth()) {
    frames = 8, interleave = 0;
  }
  if (frames < 1 || frames > voice_packet::kMaxFrames) frames = m_framesPerPacket;
  if (interleave < 0 || interleave > voice_packet::kMaxInterleave) interleave = m_interleave;
  if (interleave >= frames) return -1;
  m_framesPerPacket = frames;
  m_interleave = interleave;
  log(kTraceDebugInfo, "Codec FrameNum : %d, FrameInterleave : %d", frames, interleave);
  return m_voice ? m_voice->base->SetMultiFrameInterleave(frames, interleave) : -1;
}

int AudioEngineWrapper::setDTXStatus(DTX_MODE mode) {
  const int appMode = get(profile::kAppMode);
  if (appMode == kAppModeGameExtended) mode = kDtxEmptyPackets;
  if (sendsEveryFrameAlone(appMode)) mode = kDtxOff;
  log(kTraceInfo, "Codec DTX mode is set to: %d", mode);
  if (!m_voice) return -1;
  if (mode < kDtxOff || mode > kDtxEmptyPackets) {
    log(kTraceError, "Setting invalid dtx mode: %d", mode);
    return -1;
  }
  log(kTraceInfo, "Setting dtx mode to %d", mode);
  const auto voiceMode = static_cast<DtxModes>(mode);
  const int failures = m_voice->codec->SetVADStatus(mode != kDtxOff, 2, mode == kDtxOff) +
                       m_voice->base->SetDtxMode(voiceMode) + m_voice->codec->SetDtxMode(voiceMode);
  if (failures != 0) return failures;
  m_dtxMode = mode;
  return 0;
}

}  // namespace vocta::media
