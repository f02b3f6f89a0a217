#include "voice_engine/shared_data.h"

#include <cstdarg>
#include <cstdio>
#include <utility>

#include "codecs/g7221c/file_codec.h"

namespace VoctaRTC {
namespace {

constexpr int kMaxTraceLine = 256;

DeviceReference CreateDevice(int32_t instance_id, AudioDeviceModule::AudioLayer layer) {
  AudioDeviceModule* const device = CreateAudioDeviceModule(instance_id, layer);
  if (device != nullptr) device->AddRef();
  return DeviceReference(device);
}

}  // namespace

VoiceModules VoiceModules::Create(int32_t instance_id) {
  return {.near_end = AudioProcessing::Create(instance_id),
          .far_end = AudioProcessing::Create(instance_id),
          .device = CreateDevice(instance_id, AudioDeviceModule::kPlatformDefaultAudio),
          .coding = AudioCodingModule::Create(instance_id),
          .intro_codec = &g7221c::kFileCodec};
}

SharedData::SharedData(int32_t instance_id, VoiceModules modules, EngineReferences& references)
    : instance_id(instance_id),
      references(references),
      statistics(instance_id),
      near_end(std::move(modules.near_end)),
      far_end(std::move(modules.far_end)),
      process_thread(ProcessThread::CreateProcessThread("AudioProcessThread")),
      device(std::move(modules.device)),
      coding(std::move(modules.coding)),
      intro_codec(modules.intro_codec),
      mixer(instance_id, *near_end, statistics) {
  Trace::CreateTrace();
  if (ICMFileObserver* const files = codingModuleFileObserver) coding_module_file = files->CreateFile(0);
  coding->RegisterAudioFileCallback(coding_module_file);
}

SharedData::~SharedData() {
  coding->RegisterAudioFileCallback(nullptr);
  if (coding_module_file != nullptr) coding_module_file->Release();
  Trace::ReturnTrace();
}

int SharedData::set_audio_device_layer(AudioDeviceModule::AudioLayer layer) {
  if (layer == audio_layer) return 0;
  DeviceReference replacement = CreateDevice(instance_id, layer);
  if (replacement == nullptr) return -1;
  device = std::move(replacement);
  audio_layer = layer;
  return 0;
}

void SharedData::NoteMicrophone() {
  char name[AudioDeviceModule::kMaxDeviceNameSize] = "";
  device->CurrentRecordingDevice(name);
  if (std::exchange(microphone_, name) != name) microphone_changed = true;
}

bool SharedData::RequireInit(const char* operation) {
  if (statistics.Initialized()) return true;
  Fail(kNotInitialized, operation);
  return false;
}

int SharedData::Fail(VoiceError error, const std::string& message, TraceLevel level) {
  statistics.SetLastError(error, level, message.c_str());
  return -1;
}

bool SharedData::Check(int result, VoiceError error, const std::string& message, TraceLevel level) {
  if (result != 0) Fail(error, message, level);
  return result == 0;
}

void SharedData::AddTrace(TraceLevel level, const char* format, ...) const {
  char line[kMaxTraceLine];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line, sizeof(line), format, arguments);
  va_end(arguments);
  Trace::Add(level, kTraceVoice, instance_id, "%s", line);
}

}  // namespace VoctaRTC
