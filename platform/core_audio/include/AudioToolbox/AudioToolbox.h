#pragma once

#include <CoreAudio/CoreAudio.h>

using AudioConverterRef = struct OpaqueAudioConverter*;

enum : OSStatus { kAudioConverterErr_FormatNotSupported = 2000 };

// Points the buffers at up to `*packets` packets, which stay there until the next call, and sets their
// number.
using AudioConverterComplexInputDataProc = OSStatus (*)(AudioConverterRef converter, UInt32* packets,
                                                        AudioBufferList* data,
                                                        AudioStreamPacketDescription** descriptions,
                                                        void* client);

// Converts between interleaved 16-bit integers and 32-bit floats, of any rate and channel count. One channel
// becomes the first two; two that must become one are mixed.
OSStatus AudioConverterNew(const AudioStreamBasicDescription* source,
                           const AudioStreamBasicDescription* destination, AudioConverterRef* converter);
OSStatus AudioConverterDispose(AudioConverterRef converter);
// Pulls as much input as `*packets` packets of output need, in several calls where one brings less. Without
// any input, or with an error of the input procedure, which is returned, it ends with 0 packets.
OSStatus AudioConverterFillComplexBuffer(AudioConverterRef converter,
                                         AudioConverterComplexInputDataProc input, void* client,
                                         UInt32* packets, AudioBufferList* output,
                                         AudioStreamPacketDescription* descriptions);
