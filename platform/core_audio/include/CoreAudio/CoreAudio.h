// The audio hardware's interface, as far as the audio device uses it. The devices behind it are simulated:
// platform/simulated_audio.h.
#pragma once

#include <MacTypes.h>

#include <cstdint>

enum : OSStatus {
  kAudioHardwareNoError = 0,
  kAudioHardwareBadDeviceError = 1000,
  kAudioHardwareUnknownPropertyError,
};

// Formats and buffers

enum : UInt32 { kAudioFormatLinearPCM = 1 };
enum : UInt32 {
  kAudioFormatFlagIsFloat = 1 << 0,
  kAudioFormatFlagIsSignedInteger = 1 << 1,
  kAudioFormatFlagIsPacked = 1 << 2,
  kAudioFormatFlagIsNonInterleaved = 1 << 3,
};

struct AudioStreamBasicDescription {
  Float64 mSampleRate;
  UInt32 mFormatID;
  UInt32 mFormatFlags;
  UInt32 mBytesPerPacket;
  UInt32 mFramesPerPacket;
  UInt32 mBytesPerFrame;
  UInt32 mChannelsPerFrame;
  UInt32 mBitsPerChannel;
  UInt32 mReserved;
};

struct AudioStreamPacketDescription;

struct AudioBuffer {
  UInt32 mNumberChannels;
  UInt32 mDataByteSize;
  void* mData;
};

struct AudioBufferList {
  UInt32 mNumberBuffers;
  AudioBuffer mBuffers[1];
};

struct AudioValueRange {
  Float64 mMinimum;
  Float64 mMaximum;
};

// Objects and their properties

using AudioObjectID = UInt32;
using AudioDeviceID = AudioObjectID;
using AudioStreamID = AudioObjectID;

enum : AudioObjectID { kAudioObjectUnknown = 0, kAudioObjectSystemObject = 1 };

enum : UInt32 {
  kAudioObjectPropertyScopeGlobal,
  kAudioDevicePropertyScopeInput,
  kAudioDevicePropertyScopeOutput,
};
enum : UInt32 { kAudioObjectPropertyElementMaster = 0 };

enum : UInt32 {
  // of the system object
  kAudioHardwarePropertyRunLoop,  // CFRunLoopRef
  kAudioHardwarePropertyDevices,  // AudioDeviceID[]
  kAudioHardwarePropertyDefaultInputDevice,
  kAudioHardwarePropertyDefaultOutputDevice,
  // of a device
  kAudioDevicePropertyDeviceName,           // text
  kAudioDevicePropertyDeviceManufacturer,   // text
  kAudioDevicePropertyDeviceIsAlive,        // UInt32
  kAudioDevicePropertyHogMode,              // pid_t, or -1
  kAudioDevicePropertyStreams,              // AudioStreamID[]
  kAudioDevicePropertyStreamConfiguration,  // AudioBufferList
  kAudioDevicePropertyStreamFormat,         // AudioStreamBasicDescription
  kAudioDevicePropertyBufferSize,           // UInt32, in bytes
  kAudioDeviceProcessorOverload,            // has no value: only listeners hear of it
  kAudioDevicePropertyBufferSizeRange,      // AudioValueRange, in bytes
  kAudioDevicePropertyLatency,              // UInt32, in frames
  kAudioDevicePropertyDataSource,           // UInt32
  kAudioDevicePropertyVolumeScalar,         // Float32, 0 to 1
  kAudioDevicePropertyMute,                 // UInt32
  // of a stream
  kAudioStreamPropertyLatency,  // UInt32, in frames
};

struct AudioObjectPropertyAddress {
  UInt32 mSelector;
  UInt32 mScope;
  UInt32 mElement;
};

using CFRunLoopRef = struct __CFRunLoop*;

using AudioObjectPropertyListenerProc = OSStatus (*)(AudioObjectID object, UInt32 count,
                                                     const AudioObjectPropertyAddress* addresses,
                                                     void* client);

Boolean AudioObjectHasProperty(AudioObjectID object, const AudioObjectPropertyAddress* address);
OSStatus AudioObjectIsPropertySettable(AudioObjectID object, const AudioObjectPropertyAddress* address,
                                       Boolean* settable);
OSStatus AudioObjectGetPropertyDataSize(AudioObjectID object, const AudioObjectPropertyAddress* address,
                                        UInt32 qualifier_size, const void* qualifier, UInt32* size);
// `size` is the room at `data`, and then the bytes written.
OSStatus AudioObjectGetPropertyData(AudioObjectID object, const AudioObjectPropertyAddress* address,
                                    UInt32 qualifier_size, const void* qualifier, UInt32* size, void* data);
OSStatus AudioObjectSetPropertyData(AudioObjectID object, const AudioObjectPropertyAddress* address,
                                    UInt32 qualifier_size, const void* qualifier, UInt32 size,
                                    const void* data);
OSStatus AudioObjectAddPropertyListener(AudioObjectID object, const AudioObjectPropertyAddress* address,
                                        AudioObjectPropertyListenerProc listener, void* client);
// Waits while this listener runs on another thread, and for no other.
OSStatus AudioObjectRemovePropertyListener(AudioObjectID object, const AudioObjectPropertyAddress* address,
                                           AudioObjectPropertyListenerProc listener, void* client);
OSStatus AudioHardwareUnload();

// Running a device

struct AudioTimeStamp {
  UInt64 mHostTime;
};

UInt64 AudioGetCurrentHostTime();
UInt64 AudioConvertHostTimeToNanos(UInt64 host_time);

using AudioDeviceIOProc = OSStatus (*)(AudioObjectID device, const AudioTimeStamp* now,
                                       const AudioBufferList* input, const AudioTimeStamp* input_time,
                                       AudioBufferList* output, const AudioTimeStamp* output_time,
                                       void* client);
using AudioDeviceIOProcID = struct AudioDeviceIOProcObject*;

OSStatus AudioDeviceCreateIOProcID(AudioObjectID device, AudioDeviceIOProc proc, void* client,
                                   AudioDeviceIOProcID* id);
OSStatus AudioDeviceStart(AudioObjectID device, AudioDeviceIOProcID id);
// These two may be called by the procedure itself. From elsewhere they wait until it has returned.
OSStatus AudioDeviceStop(AudioObjectID device, AudioDeviceIOProcID id);
OSStatus AudioDeviceDestroyIOProcID(AudioObjectID device, AudioDeviceIOProcID id);
