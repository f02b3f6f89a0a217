/*
 * Keeps the simulated audio objects in one table, where each maps property addresses to raw bytes,
 * and answers the AudioObject and AudioDevice calls from it. Property access holds the hardware
 * lock, while sound calls use the lock to find the device's DeviceIo and then go on without it.
 * plugIn and unplug change the table, after which updateDeviceList rebuilds the device list and
 * the defaults and tells the list's listeners. Listeners are called from a copy of the
 * registrations with the hardware lock released.
 */
#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "device_io.h"
#include "platform/simulated_audio.h"

using simulated_audio::DeviceIo;

// Orders the keys of the property maps. Both operators stay outside the unnamed namespace, since
// std::map finds them through the global namespace of the address type.
auto operator<=>(const AudioObjectPropertyAddress& a, const AudioObjectPropertyAddress& b) {
  return std::tie(a.mSelector, a.mScope, a.mElement) <=> std::tie(b.mSelector, b.mScope, b.mElement);
}
// A hand-written <=> doesn't bring == along, and the defaulted comparison of Listener needs it.
bool operator==(const AudioObjectPropertyAddress& a, const AudioObjectPropertyAddress& b) {
  return (a <=> b) == 0;
}

namespace {

using Address = AudioObjectPropertyAddress;
using Bytes = std::vector<std::byte>;

constexpr uint32_t kInput = kAudioDevicePropertyScopeInput;
constexpr uint32_t kOutput = kAudioDevicePropertyScopeOutput;
constexpr Address kDevices = {kAudioHardwarePropertyDevices, kAudioObjectPropertyScopeGlobal, 0};

// Any scope other than kInput means output.
constexpr Address defaultDevice(uint32_t scope) {
  return {
      scope == kInput ? kAudioHardwarePropertyDefaultInputDevice : kAudioHardwarePropertyDefaultOutputDevice,
      kAudioObjectPropertyScopeGlobal, 0};
}

struct Object {
  std::map<Address, Bytes> properties;
  // Null for the system object, which is how devices are told apart from it. Shared, so a call in
  // progress keeps the DeviceIo alive after unplug has erased the object.
  std::shared_ptr<DeviceIo> io;
};

// The four fields together identify a listener, so removal must repeat what was passed when it was
// added.
struct Listener {
  AudioObjectID object;
  Address address;
  AudioObjectPropertyListenerProc proc;
  void* client;

  bool operator==(const Listener&) const = default;
};

struct Registration {
  explicit Registration(const Listener& listener) : listener(listener) {}

  const Listener listener;
  // Tells a notify that still holds an older copy of the list to skip this listener.
  std::atomic<bool> isRemoved = false;
  std::recursive_mutex running;  // a listener may remove itself
};
using Registrations = std::vector<std::shared_ptr<Registration>>;

struct Hardware {
  // Recursive because helpers that lock, such as setProperty, are also called with the lock held.
  std::recursive_mutex lock;
  std::map<AudioObjectID, Object> objects = {{kAudioObjectSystemObject, {{{kDevices, {}}}, nullptr}}};
  // Counts up and isn't set back, so the ID of an unplugged device doesn't come to mean another
  // one.
  AudioObjectID lastId = kAudioObjectSystemObject;
  Registrations registrations;
};

// Never destroyed: devices may run until the process ends.
Hardware& hardware() {
  static Hardware& hardware = *new Hardware;
  return hardware;
}

// Copies the object's own bytes, so T must hold its value directly. Vectors and strings have
// overloads for their contents.
template <typename T>
Bytes toBytes(const T& value) {
  const auto bytes = std::as_bytes(std::span(&value, 1));
  return {bytes.begin(), bytes.end()};
}

template <typename T>
Bytes toBytes(const std::vector<T>& values) {
  const auto bytes = std::as_bytes(std::span(values));
  return {bytes.begin(), bytes.end()};
}

// Includes the terminating zero: "Mic" takes 4 bytes.
Bytes toBytes(const std::string& text) {
  const auto bytes = std::as_bytes(std::span(text.c_str(), text.size() + 1));
  return {bytes.begin(), bytes.end()};
}

// Calls `use` with the property, or tells what is missing.
template <typename Use>
OSStatus withProperty(AudioObjectID id, const Address& address, Use use) {
  std::lock_guard hold(hardware().lock);
  const auto object = hardware().objects.find(id);
  if (object == hardware().objects.end()) return kAudioHardwareBadDeviceError;
  const auto property = object->second.properties.find(address);
  if (property == object->second.properties.end()) return kAudioHardwareUnknownPropertyError;
  // Runs under the lock, as the reference to the bytes is good just that long. It should be short
  // and must not wait for another thread.
  use(property->second);
  return kAudioHardwareNoError;
}

// Null for an unknown ID and for the system object.
std::shared_ptr<DeviceIo> ioOf(AudioObjectID id) {
  std::lock_guard hold(hardware().lock);
  const auto object = hardware().objects.find(id);
  return object == hardware().objects.end() ? nullptr : object->second.io;
}

void setProperty(AudioObjectID id, const Address& address, Bytes value) {
  std::lock_guard hold(hardware().lock);
  const auto object = hardware().objects.find(id);
  // Adds the property where it is missing, but ignores an unknown object.
  if (object != hardware().objects.end()) object->second.properties[address] = std::move(value);
}

Registrations registrations() {
  std::lock_guard hold(hardware().lock);
  return hardware().registrations;
}

// No lock spans two listeners: one may wait for a thread that adds or removes another.
void notify(AudioObjectID object, const Address& address) {
  // Goes through a copy, so listeners may add and remove others. One added meanwhile isn't called
  // this time.
  for (const auto& registration : registrations()) {
    const Listener& listener = registration->listener;
    if (listener.object != object || listener.address != address) continue;
    // Held during the call, so that a removal on another thread waits for its end. The flag is
    // read after the lock is taken, because a removal may have finished in between.
    std::lock_guard hold(registration->running);
    if (!registration->isRemoved) listener.proc(object, 1, &address, listener.client);
  }
}

uint32_t channels(const DeviceIo::Format& format, uint32_t scope) {
  return scope == kInput ? format.inputChannels : format.outputChannels;
}

Bytes streamConfiguration(uint32_t channels) {
  const AudioBufferList list = {channels > 0 ? 1u : 0u, {{channels, 0, nullptr}}};
  Bytes bytes = toBytes(list);
  // Without channels only the count of buffers, 0, is left, so the size tells callers the same as
  // the contents.
  if (channels == 0) bytes.resize(offsetof(AudioBufferList, mBuffers));
  return bytes;
}

AudioStreamBasicDescription floatFormat(double sampleRate, uint32_t channels) {
  const UInt32 bytesPerFrame = channels * sizeof(float);
  return {.mSampleRate = sampleRate,
          .mFormatID = kAudioFormatLinearPCM,
          .mFormatFlags = kAudioFormatFlagIsFloat | kAudioFormatFlagIsPacked,
          .mBytesPerPacket = bytesPerFrame,
          .mFramesPerPacket = 1,
          .mBytesPerFrame = bytesPerFrame,
          .mChannelsPerFrame = channels,
          .mBitsPerChannel = 32,
          .mReserved = 0};
}

void setFormatProperties(AudioDeviceID id, const DeviceIo::Format& format) {
  constexpr double kMinFrames = 16;
  constexpr double kMaxFrames = 8192;
  // Sizes are in bytes of that direction's frames. For 512 frames of stereo floats the buffer size
  // is 4096, with a range from 128 to 65536. A direction without channels gets zeros.
  for (const uint32_t scope : {kInput, kOutput}) {
    const AudioStreamBasicDescription stream = floatFormat(format.sampleRate, channels(format, scope));
    const double frameSize = stream.mBytesPerFrame;
    setProperty(id, {kAudioDevicePropertyStreamConfiguration, scope, 0},
                streamConfiguration(stream.mChannelsPerFrame));
    setProperty(id, {kAudioDevicePropertyStreamFormat, scope, 0}, toBytes(stream));
    setProperty(id, {kAudioDevicePropertyBufferSize, scope, 0},
                toBytes(format.frames * stream.mBytesPerFrame));
    setProperty(id, {kAudioDevicePropertyBufferSizeRange, scope, 0},
                toBytes(AudioValueRange{kMinFrames * frameSize, kMaxFrames * frameSize}));
  }
}

void setDeviceProperties(AudioDeviceID id, const simulated_audio::Device& device) {
  // Each direction has its own copy, so input can be muted while output plays.
  for (const uint32_t scope : {kInput, kOutput}) {
    setProperty(id, {kAudioDevicePropertyDeviceName, scope, 0}, toBytes(device.name));
    setProperty(id, {kAudioDevicePropertyDeviceManufacturer, scope, 0}, toBytes(device.manufacturer));
    setProperty(id, {kAudioDevicePropertyDeviceIsAlive, scope, 0}, toBytes(UInt32{1}));
    setProperty(id, {kAudioDevicePropertyHogMode, scope, 0}, toBytes(pid_t{-1}));
    setProperty(id, {kAudioDevicePropertyLatency, scope, 0}, toBytes(UInt32{device.latencyFrames}));
    setProperty(id, {kAudioDevicePropertyVolumeScalar, scope, 0}, toBytes(Float32{1}));
    setProperty(id, {kAudioDevicePropertyMute, scope, 0}, toBytes(UInt32{0}));
  }
}

// The default device stays the same while it can serve the direction.
AudioDeviceID pickDefault(uint32_t scope) {
  // Stays unknown when no default has been set yet, as before the first device.
  AudioDeviceID current = kAudioObjectUnknown;
  withProperty(kAudioObjectSystemObject, defaultDevice(scope),
               [&](const Bytes& value) { std::memcpy(&current, value.data(), sizeof current); });
  AudioDeviceID first = kAudioObjectUnknown;
  for (const auto& [id, object] : hardware().objects) {
    // Takes the DeviceIo's lock under the hardware lock, so code that holds the former must not
    // ask for the latter.
    if (!object.io || channels(object.io->format(), scope) == 0) continue;
    if (id == current) return current;
    // The map is sorted, so this is the lowest ID. With devices 5 and 7 that both have inputs and
    // 7 as the default, 7 stays; once it is gone, 5 follows.
    if (first == kAudioObjectUnknown) first = id;
  }
  return first;
}

void updateDeviceList() {
  {
    // The lock ends with this block, before the listeners are called.
    std::lock_guard hold(hardware().lock);
    std::vector<AudioDeviceID> devices;
    for (const auto& [id, object] : hardware().objects) {
      if (object.io) devices.push_back(id);
    }
    setProperty(kAudioObjectSystemObject, kDevices, toBytes(devices));
    for (const uint32_t scope : {kInput, kOutput}) {
      setProperty(kAudioObjectSystemObject, defaultDevice(scope), toBytes(pickDefault(scope)));
    }
  }
  notify(kAudioObjectSystemObject, kDevices);
}

// The buffer has one length for both directions, whichever of them it is set for.
void setBufferSize(AudioObjectID id, uint32_t scope, UInt32 bytes) {
  const std::shared_ptr<DeviceIo> io = ioOf(id);
  if (!io) return;
  DeviceIo::Format format = io->format();
  // Also keeps the division below from dividing by zero.
  if (channels(format, scope) == 0) return;
  // 1920 bytes are 480 frames for one channel and 240 for two.
  format.frames = bytes / sizeof(float) / channels(format, scope);
  io->setFormat(format);
  // Rewrites the sizes of both directions, as the other one has changed too.
  setFormatProperties(id, format);
}

}  // namespace

Boolean AudioObjectHasProperty(AudioObjectID object, const AudioObjectPropertyAddress* address) {
  return withProperty(object, *address, [](const Bytes&) {}) == kAudioHardwareNoError;
}

OSStatus AudioObjectIsPropertySettable(AudioObjectID object, const AudioObjectPropertyAddress* address,
                                       Boolean* settable) {
  // Each property that exists can be set. On an error the caller's flag stays as it was.
  return withProperty(object, *address, [&](const Bytes&) { *settable = true; });
}

OSStatus AudioObjectGetPropertyDataSize(AudioObjectID object, const AudioObjectPropertyAddress* address,
                                        UInt32, const void*, UInt32* size) {
  return withProperty(object, *address,
                      [&](const Bytes& value) { *size = static_cast<UInt32>(value.size()); });
}

OSStatus AudioObjectGetPropertyData(AudioObjectID object, const AudioObjectPropertyAddress* address, UInt32,
                                    const void*, UInt32* size, void* data) {
  return withProperty(object, *address, [&](const Bytes& value) {
    *size = std::min(*size, static_cast<UInt32>(value.size()));
    std::memcpy(data, value.data(), *size);
  });
}

OSStatus AudioObjectSetPropertyData(AudioObjectID object, const AudioObjectPropertyAddress* address, UInt32,
                                    const void*, UInt32 size, const void* data) {
  // Accepted without being stored, so it works on an object that lacks the property.
  if (address->mSelector == kAudioHardwarePropertyRunLoop) return kAudioHardwareNoError;
  const auto* bytes = static_cast<const std::byte*>(data);
  // The new value may have another length than the old one. Listeners aren't called for it.
  const OSStatus status =
      withProperty(object, *address, [&](Bytes& value) { value.assign(bytes, bytes + size); });
  // The stored bytes alone don't reach the DeviceIo, so a new buffer size is passed on, once the
  // property is known to exist.
  if (status == kAudioHardwareNoError && address->mSelector == kAudioDevicePropertyBufferSize) {
    UInt32 bufferSize;
    std::memcpy(&bufferSize, data, sizeof bufferSize);
    setBufferSize(object, address->mScope, bufferSize);
  }
  return status;
}

OSStatus AudioObjectAddPropertyListener(AudioObjectID object, const AudioObjectPropertyAddress* address,
                                        AudioObjectPropertyListenerProc listener, void* client) {
  std::lock_guard hold(hardware().lock);
  // Adding the same listener twice makes two registrations. Both are called, and one removal takes
  // away both.
  hardware().registrations.push_back(
      std::make_shared<Registration>(Listener{object, *address, listener, client}));
  return kAudioHardwareNoError;
}

OSStatus AudioObjectRemovePropertyListener(AudioObjectID object, const AudioObjectPropertyAddress* address,
                                           AudioObjectPropertyListenerProc listener, void* client) {
  for (const auto& registration : registrations()) {
    if (registration->listener != Listener{object, *address, listener, client}) continue;
    // Set before the wait, so no new run begins after the current one.
    registration->isRemoved = true;
    // Waits for a run on another thread, after which the client may be freed. A listener that
    // removes itself passes, as the mutex is recursive.
    std::lock_guard afterItsRun(registration->running);
    // Taken last: a running listener may need this lock to finish, and holding it during the wait
    // would block both.
    std::lock_guard hold(hardware().lock);
    std::erase(hardware().registrations, registration);
  }
  return kAudioHardwareNoError;
}

OSStatus AudioHardwareUnload() { return kAudioHardwareNoError; }

OSStatus AudioDeviceCreateIOProcID(AudioObjectID device, AudioDeviceIOProc proc, void* client,
                                   AudioDeviceIOProcID* id) {
  const std::shared_ptr<DeviceIo> io = ioOf(device);
  if (!io) return kAudioHardwareBadDeviceError;
  *id = io->add(proc, client);
  return kAudioHardwareNoError;
}

OSStatus AudioDeviceStart(AudioObjectID device, AudioDeviceIOProcID id) {
  const std::shared_ptr<DeviceIo> io = ioOf(device);
  if (!io) return kAudioHardwareBadDeviceError;
  io->start(id);
  return kAudioHardwareNoError;
}

OSStatus AudioDeviceStop(AudioObjectID device, AudioDeviceIOProcID id) {
  const std::shared_ptr<DeviceIo> io = ioOf(device);
  if (!io) return kAudioHardwareBadDeviceError;
  // May wait for a cycle to end. The hardware lock is free by now, so the cycle's procedures can
  // still read properties.
  io->stop(id);
  return kAudioHardwareNoError;
}

OSStatus AudioDeviceDestroyIOProcID(AudioObjectID device, AudioDeviceIOProcID id) {
  const std::shared_ptr<DeviceIo> io = ioOf(device);
  if (!io) return kAudioHardwareBadDeviceError;
  io->remove(id);
  return kAudioHardwareNoError;
}

namespace simulated_audio {

AudioDeviceID plugIn(Device device) {
  AudioDeviceID id;
  {
    std::lock_guard hold(hardware().lock);
    id = ++hardware().lastId;
    // The entry has to exist first, because setProperty ignores unknown objects.
    hardware().objects[id];
    // Reads the device before the move below takes its contents.
    setDeviceProperties(id, device);
    const auto io = std::make_shared<DeviceIo>(id, std::move(device));
    setFormatProperties(id, io->format());
    // Still under the same lock, so other threads see the device with its properties and DeviceIo
    // or not at all.
    hardware().objects[id].io = io;
  }
  updateDeviceList();
  return id;
}

void unplug(AudioDeviceID device) {
  // Joins the device's thread with the hardware lock free, as a last cycle may need that lock to
  // read the volume. So a procedure must not unplug its own device.
  if (const std::shared_ptr<DeviceIo> io = ioOf(device)) io->end();
  {
    std::lock_guard hold(hardware().lock);
    hardware().objects.erase(device);
  }
  updateDeviceList();
}

void change(AudioObjectID object, const AudioObjectPropertyAddress& address,
            std::span<const std::byte> value) {
  // Changes the stored bytes alone. A DeviceIo keeps its format, for which there is changeFormat.
  setProperty(object, address, Bytes(value.begin(), value.end()));
  notify(object, address);
}

void remove(AudioObjectID object, const AudioObjectPropertyAddress& address) {
  std::lock_guard hold(hardware().lock);
  // Later queries report an unknown property, and a device that loses its volume plays at full
  // level.
  hardware().objects[object].properties.erase(address);
}

void runCycle(AudioDeviceID device) {
  if (const std::shared_ptr<DeviceIo> io = ioOf(device)) io->runCycle(std::chrono::steady_clock::now());
}

void changeFormat(AudioDeviceID device, double sampleRate, uint32_t inputChannels, uint32_t outputChannels) {
  const std::shared_ptr<DeviceIo> io = ioOf(device);
  if (!io) return;
  DeviceIo::Format format = io->format();
  // Keeps the frames in a buffer, so its size in bytes follows the channels: 512 frames grow from
  // 2048 to 4096 bytes from mono to stereo.
  format = {sampleRate, inputChannels, outputChannels, format.frames};
  io->setFormat(format);
  setFormatProperties(device, format);
  // Comes last, so listeners that query the device find the new format. Both directions are told,
  // even if one is unchanged.
  for (const uint32_t scope : {kInput, kOutput}) notify(device, {kAudioDevicePropertyStreamFormat, scope, 0});
}

}  // namespace simulated_audio
