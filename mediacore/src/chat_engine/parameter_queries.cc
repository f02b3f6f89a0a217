// The parameters that are read.
#include <cjson/cJSON.h>

#include <bit>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "chat_engine/chat_engine_parameter_helper.h"
#include "chat_engine/log.h"
#include "chat_engine/parameter_results.h"
#include "profile/json_wrapper.h"
#include "system_wrappers/logging/jtag.h"

namespace vocta::media {

using VoctaRTC::JsonWrapper;

namespace {

using Audio = AudioEngineWrapper;
using Video = VideoEngine;

constexpr size_t kDeviceText = VideoEngine::kMaxDeviceName;
constexpr size_t kCodecText = 256;

// The devices of one direction.
struct DeviceList {
  int (Audio::*count)(int&);
  int (Audio::*name)(int, char*, char*);
  int (Audio::*current)(char*);
  int (Audio::*volume)(unsigned&);
  const Audio::DeviceChoice& (Audio::*chosen)() const;
};
constexpr DeviceList kPlayout = {&Audio::getNumOfPlayoutDevices, &Audio::getPlayoutDeviceName,
                                 &Audio::getCurrentPlayoutDevice, &Audio::getSpeakerDeviceVolume,
                                 &Audio::chosenPlayoutDevice};
constexpr DeviceList kRecording = {&Audio::getNumOfRecordingDevices, &Audio::getRecordingDeviceName,
                                   &Audio::getCurrentRecordingDevice, &Audio::getMicrophoneDeviceVolume,
                                   &Audio::chosenRecordingDevice};

// A device's text may have been cut to its buffer inside a character, and JSON has only whole ones. In UTF-8
// a first byte begins with as many ones as its character has bytes, and the others with one.
cJSON* createText(std::string text) {
  for (size_t length = 1; length <= text.size(); ++length) {
    const size_t ones = std::countl_one(static_cast<uint8_t>(text[text.size() - length]));
    if (ones == 1) continue;
    if (ones > length) text.resize(text.size() - length);
    break;
  }
  return cJSON_CreateString(text.c_str());
}

cJSON* describe(int index, const char* id, const char* name) {
  cJSON* const description = cJSON_CreateArray();
  cJSON_AddItemToArray(description, cJSON_CreateNumber(index));
  cJSON_AddItemToArray(description, createText(id));
  cJSON_AddItemToArray(description, createText(name));
  return description;
}

// Everything below answers null when there is nothing to tell.

cJSON* describeDevice(Audio& audio, const DeviceList& list, int index) {
  char name[kDeviceText] = "", id[kDeviceText] = "";
  return index >= 0 && (audio.*list.name)(index, name, id) == 0 ? describe(index, id, name) : nullptr;
}

cJSON* describeCamera(Video& video, int index) {
  char name[kDeviceText] = "", id[kDeviceText] = "";
  const bool found = index >= 0 && video.getCaptureDevice(static_cast<uint32_t>(index), name, kDeviceText, id,
                                                          kDeviceText) == 0;
  return found ? describe(index, id, name) : nullptr;
}

cJSON* listAll(int count, auto describeOne) {
  cJSON* const list = cJSON_CreateArray();
  for (int i = 0; i < count; ++i) {
    if (cJSON* const item = describeOne(i)) cJSON_AddItemToArray(list, item);
  }
  if (list->child) return list;
  cJSON_Delete(list);
  return nullptr;
}

int countDevices(Audio& audio, const DeviceList& list) {
  int count = 0;
  return (audio.*list.count)(count) == 0 ? count : -1;
}

cJSON* listDevices(Audio& audio, const DeviceList& list) {
  return listAll(countDevices(audio, list), [&](int i) { return describeDevice(audio, list, i); });
}

cJSON* numberFrom0(int value) { return value < 0 ? nullptr : cJSON_CreateNumber(value); }
cJSON* textOrNull(const char* text) { return text ? cJSON_CreateString(text) : nullptr; }

// The arguments are a list that begins with an index.
int indexFrom(const char* arguments) { return JsonWrapper(arguments).getIntValue(0, -1); }

template <const DeviceList& kList>
cJSON* enumerate(Audio& audio, const char*) {
  return listDevices(audio, kList);
}

template <const DeviceList& kList>
cJSON* countAll(Audio& audio, const char*) {
  return numberFrom0(countDevices(audio, kList));
}

template <const DeviceList& kList>
cJSON* nameOne(Audio& audio, const char* arguments) {
  return describeDevice(audio, kList, indexFrom(arguments));
}

// Answers the device's id, as it was listed and can be chosen. The device itself tells its name: of several
// with that name it is the chosen one, or else the first.
template <const DeviceList& kList>
cJSON* currentDevice(Audio& audio, const char*) {
  char current[kDeviceText] = "";
  if ((audio.*kList.current)(current) != 0) return nullptr;
  const Audio::DeviceChoice& chosen = (audio.*kList.chosen)();
  std::optional<std::string> found;
  for (int i = 0, count = countDevices(audio, kList); i < count; ++i) {
    char name[kDeviceText] = "", id[kDeviceText] = "";
    if ((audio.*kList.name)(i, name, id) != 0 || std::strcmp(name, current) != 0) continue;
    if (!found || chosen.index == i || chosen.id == id) found = id;
  }
  return createText(found.value_or(current));
}

template <const DeviceList& kList>
cJSON* volume(Audio& audio, const char*) {
  unsigned volume = 0;
  return cJSON_CreateNumber((audio.*kList.volume)(volume) == 0 ? volume : 0);
}

cJSON* needsGameSound(Audio& audio, const char*) {
  bool required = false;
  audio.queryGameSoundStatus(required);
  return cJSON_CreateBool(required);
}

template <class Engine>
struct Query {
  std::string_view key;
  cJSON* (*ask)(Engine&, const char* arguments);
};

constexpr Query<Audio> kAudioQueries[] = {
    {"che.audio.enum_playback", enumerate<kPlayout>},
    {"che.audio.enum_recording", enumerate<kRecording>},
    {"che.audio.get_playback_device_count", countAll<kPlayout>},
    {"che.audio.get_recording_device_count", countAll<kRecording>},
    {"che.audio.get_playback_device_name", nameOne<kPlayout>},
    {"che.audio.get_recording_device_name", nameOne<kRecording>},
    {"che.audio.get_playback_device", currentDevice<kPlayout>},
    {"che.audio.get_recording_device", currentDevice<kRecording>},
    {"che.audio.output.volume", volume<kPlayout>},
    {"che.audio.input.volume", volume<kRecording>},
    {"che.audio.game.sound.cancellation", needsGameSound},
    {"che.audio.get_mixing_file_length_ms",
     [](Audio& audio, const char*) { return numberFrom0(audio.getRenderFarendAudioFileLengthMs()); }},
    {"che.audio.get_mixing_file_played_ms",
     [](Audio& audio, const char*) { return numberFrom0(audio.getRenderFarendAudioFilePlayedMs()); }},
};

constexpr Query<Video> kVideoQueries[] = {
    {"che.video.local.enum_camera",
     [](Video& video, const char*) {
       return listAll(video.numberOfCaptureDevices(), [&](int i) { return describeCamera(video, i); });
     }},
    {"che.video.local.get_camera_count",
     [](Video& video, const char*) { return cJSON_CreateNumber(video.numberOfCaptureDevices()); }},
    {"che.video.local.get_camera_id",
     [](Video& video, const char*) { return textOrNull(video.getCaptureDeviceId()); }},
    {"che.video.local.get_camera_name",
     [](Video& video, const char* arguments) { return describeCamera(video, indexFrom(arguments)); }},
    {"che.video.user.params",
     [](Video& video, const char* uid) {
       return uid ? textOrNull(video.getUserParams(static_cast<uint32_t>(std::atoi(uid)))) : nullptr;
     }},
};

template <class Engine>
cJSON* ask(const auto& queries, std::string_view key, const char* arguments, Engine* engine) {
  for (const Query<Engine>& query : queries) {
    if (query.key == key) return engine ? query.ask(*engine, arguments) : nullptr;
  }
  return nullptr;
}

// --- Several at once

cJSON* listCodecs(Audio& audio) {
  return listAll(audio.numOfCodecs(), [&](int i) {
    char text[kCodecText];
    return audio.getCodecInfo(i, text, sizeof(text)) == 0 ? cJSON_CreateString(text) : nullptr;
  });
}

struct Member {
  std::string_view name;
  cJSON* (*ask)(Audio&);
};

constexpr Member kMembers[] = {
    {"jitterBufferMaxMetric",
     [](Audio& audio) { return cJSON_CreateNumber(audio.getJitterBufferMaxMetric()); }},
    {"codecCount", [](Audio& audio) { return cJSON_CreateNumber(audio.numOfCodecs()); }},
    {"codecs", listCodecs},
    {"muteStatus", [](Audio& audio) { return cJSON_CreateBool(audio.isMuted()); }},
    {"playoutDeviceCount", [](Audio& audio) { return numberFrom0(countDevices(audio, kPlayout)); }},
    {"recordingDeviceCount", [](Audio& audio) { return numberFrom0(countDevices(audio, kRecording)); }},
    {"playoutDevices", [](Audio& audio) { return listDevices(audio, kPlayout); }},
    {"recordingDevices", [](Audio& audio) { return listDevices(audio, kRecording); }},
};

// A wish is the name of a member, or a list of a name and an index.
void addMember(cJSON* answer, const JsonWrapper& wish, Audio& audio) {
  const char* name = cJSON_GetStringValue(wish.node());
  cJSON* value = nullptr;
  if (name) {
    for (const Member& member : kMembers) {
      if (member.name == name) value = member.ask(audio);
    }
  } else if (wish.isArray() && wish.isString(0)) {
    name = wish.getStringValue(0, "");
    const int index = wish.getIntValue(1, -1);
    if (name == std::string_view("playoutDeviceName")) value = describeDevice(audio, kPlayout, index);
    if (name == std::string_view("recordingDeviceName")) value = describeDevice(audio, kRecording, index);
  }
  if (value) cJSON_AddItemToObject(answer, name, value);
}

}  // namespace

int ChatEngineParameterHelper::getParameter(const char* key, const char* arguments, std::string& answer) {
  if (!key) return kInvalidParameter;
  JsonWrapper value(ask(kAudioQueries, key, arguments, m_audio), true);
  if (!value.isValid()) value.assign(ask(kVideoQueries, key, arguments, m_video));
  if (key == std::string_view("che.jtag.data"))
    value.assign(cJSON_CreateString(VoctaRTC::jtagScan().c_str()));
  if (!value.isValid()) return kInvalidParameter;
  answer = value.toString();
  return 0;
}

int ChatEngineParameterHelper::getParameters(const char* query, char* out, size_t* length) {
  if (!query || !length) return -1;
  JsonWrapper document(query);
  const JsonWrapper wishes = document.getArray("audioEngine");
  if (!wishes.isValid()) {
    *length = 0;
    log(VoctaRTC::kTraceError, "getParameters(): Invalid parameters");
    return -1;
  }
  JsonWrapper camera = wishes.getChild().getObject("video");
  if (camera.isValid()) return getCameraParameter(camera.getObject("getCameraParameter"), out, length);
  if (!m_audio) return kNoAudioEngine;

  JsonWrapper answer;
  answer.setObjectType();
  cJSON* const members = cJSON_AddObjectToObject(answer.node(), "audioEngine");
  for (JsonWrapper wish = wishes.getChild(); wish.isValid(); wish = wish.getNext()) {
    addMember(members, wish, *m_audio);
  }
  const std::string text = answer.toString();
  if (text.empty()) return -1;
  const size_t size = text.size() + 1;
  if (out && *length >= size) std::memcpy(out, text.c_str(), size);
  *length = size;
  return 0;
}

int ChatEngineParameterHelper::getCameraParameter(const JsonWrapper& query, char* out, size_t* length) {
  if (!m_video) return kNoVideoEngine;
  const char* const name = query.getChild().getName();
  if (!name) return 0;
  std::string answer;
  m_video->getCameraParameter(name, answer);
  if (out && *length >= answer.size()) std::memcpy(out, answer.data(), answer.size());
  *length = answer.size();
  return 0;
}

}  // namespace vocta::media
