// How the streams begin and end, and what happens to their devices meanwhile.
#include <algorithm>
#include <mutex>

#include "modules/audio_device/mac/audio_device_mac.h"
#include "modules/audio_device/mac/audio_property_mac.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr UInt32 kMaxDeviceChannels = 64;
constexpr uint32_t kCaptureBufferMs = 20;
// This bounds the wait in LeaveIoProc. Once it has passed, EndIoProc must stop the procedure
// itself.
constexpr uint32_t kMaxStopMs = 2000;
constexpr int64_t kMinRoutingIntervalMs = 200;
constexpr UInt32 kInternalSpeakers = 'ispk';

AudioPropertyMac OverloadOf(AudioDeviceID device, UInt32 scope) {
  return {device, kAudioDeviceProcessorOverload, scope};
}

AudioPropertyMac FormatOf(AudioDeviceID device, UInt32 scope) {
  return {device, kAudioDevicePropertyStreamFormat, scope};
}

AudioPropertyMac DataSourceOf(AudioDeviceID device) {
  return {device, kAudioDevicePropertyDataSource, kAudioDevicePropertyScopeOutput};
}

// Samples are interleaved, with one frame to a packet, so in stereo a frame and a packet are both
// 4 bytes. Playing converts from this format and recording converts to it.
AudioStreamBasicDescription EngineFormat(uint32_t channels) {
  const UInt32 bytes = sizeof(int16_t) * channels;
  return {.mSampleRate = kEngineSampleRateHz,
          .mFormatID = kAudioFormatLinearPCM,
          .mFormatFlags = kAudioFormatFlagIsSignedInteger | kAudioFormatFlagIsPacked,
          .mBytesPerPacket = bytes,
          .mFramesPerPacket = 1,
          .mBytesPerFrame = bytes,
          .mChannelsPerFrame = channels,
          .mBitsPerChannel = 16,
          .mReserved = 0};
}

}  // namespace

// Neither direction begins while its worker still hangs in the stream before.

int32_t AudioDeviceMac::InitPlayout() {
  std::scoped_lock hold(lock_);
  // The test of running comes first, so that Stop() never reaches the worker of a stream that is
  // still running. If Stop() returns false, the worker hasn't ended, and the ring and conversion
  // it may be using must stay untouched.
  if (playout_.running || !playout_.selected || !playout_.worker->Stop()) return -1;
  if (playout_.initialized) return 0;
  // A failure here is only traced; the stream opens all the same.
  if (InitSpeaker() == -1) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "  InitSpeaker() failed");
  }
  render_ring_.reset();
  // Rounds up to whole blocks of 10 ms: 20 ms gives 2, 25 ms gives 3.
  hardware_blocks_ = (playout_buffer_ms_ + 9) / 10;
  if (!OpenStream(playout_, playout_buffer_ms_)) return -1;
  pan_right_ = false;  // it was for the device before
  // A source that can't be read counts as a headset. The flag goes up although nothing has changed
  // yet, so that the first mode is reported like any later one.
  if (HasDataSource()) {
    routing_mode_ = ReadDataSource().value_or(kRoutingHeadset);
    data_source_changed_ = true;
    if (const OSStatus error = DataSourceOf(playout_.device).AddListener(objectListenerProc, this)) {
      Fail("Error in AudioObjectAddPropertyListener()", error);
    }
  }
  // This is what the ring has free when it holds the hardware's blocks and one more, counted over
  // all channels: 2 blocks in stereo take off 3 * kEngineBlockFrames * 2. Only the trace below
  // uses it.
  const size_t kept_free =
      kRenderRingSamples - (hardware_blocks_ + 1) * kEngineBlockFrames * playout_.channels;
  Trace::Add(kTraceDebug, kTraceAudioDevice, id_,
             "  initial playout status: _renderDelayOffsetSamples=%d, _renderDelayUs=%d, _renderLatencyUs=%d",
             static_cast<int>(kept_free), playout_.delay_us.load(), playout_.latency_us.load());
  return 0;
}

int32_t AudioDeviceMac::InitRecording() {
  std::scoped_lock hold(lock_);
  if (recording_.running || !recording_.selected || !recording_.worker->Stop()) return -1;
  if (recording_.initialized) return 0;
  if (InitMicrophone() == -1) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "  InitMicrophone() failed");
  }
  capture_ring_.reset();
  capture_conversion_ = nullptr;
  blocks_until_mic_level_ = 0;  // the last level may be another microphone's
  return OpenStream(recording_, kCaptureBufferMs) ? 0 : -1;
}

// Needs lock_, which both callers hold. It leaves the stream either ready for StartStream or
// closed again, without listeners or conversion.
bool AudioDeviceMac::OpenStream(Stream& stream, uint32_t buffer_ms) {
  stream.delay_us = 0;
  stream.buffer_ms = buffer_ms;
  // The listener comes first of all, so that no change of the format is missed.
  const OSStatus error = FormatOf(stream.device, stream.scope).AddListener(objectListenerProc, this);
  if (error) Fail("Error in AudioObjectAddPropertyListener()", error);
  // An overload has no case in objectListenerProc and is merely traced there, so the stream can
  // open without this listener. Without the one for the format it can't.
  if (const OSStatus unheard =
          OverloadOf(stream.device, stream.scope).AddListener(objectListenerProc, this)) {
    Fail("Error in AudioObjectAddPropertyListener()", unheard);
  }
  // The first step that fails ends the chain. FollowFormat has to come before ReadLatency, which
  // divides by the sample rate kept in the conversion.
  stream.initialized =
      error == kAudioHardwareNoError && FollowFormat(stream) && ReadLatency(stream) && CreateIoProc(stream);
  // The worker for this stream hasn't started and the one before has ended, so the conversion can
  // go at once.
  if (!stream.initialized) CloseStream(stream, /*has_worker_ended=*/true);
  return stream.initialized;
}

// A worker that hangs, perhaps in the application, will use its conversion once more: that stays until the
// next stream ends.
void AudioDeviceMac::CloseStream(Stream& stream, bool has_worker_ended) {
  // The listeners go before format_lock is taken, because a notification under way takes the same
  // lock in FollowFormat.
  OverloadOf(stream.device, stream.scope).RemoveListener(objectListenerProc, this);
  FormatOf(stream.device, stream.scope).RemoveListener(objectListenerProc, this);
  std::scoped_lock hold(stream.format_lock);
  if (has_worker_ended) stream.conversion.Clear();
  stream.initialized = false;
}

// The hardware's buffer keeps its frames: at a lower rate it would take more at once than the ring holds.
bool AudioDeviceMac::FollowFormat(Stream& stream) {
  // The lock keeps a format notification apart from the opening and closing of the stream, which
  // change the same conversion. The conversion comes first because SetHardwareBuffer calculates
  // from the format stored in it. If the buffer weren't set anew, 960 frames that last 20 ms at
  // 48000 Hz would last 60 ms at 16000 Hz.
  std::scoped_lock hold(stream.format_lock);
  return UpdateConversion(stream) && SetHardwareBuffer(stream);
}

// Every return of false comes before Replace(), so a format that can't be used leaves the previous
// conversion in place. The caller holds format_lock.
bool AudioDeviceMac::UpdateConversion(Stream& stream) {
  AudioStreamBasicDescription format;
  if (const OSStatus error = FormatOf(stream.device, stream.scope).Get(format)) {
    Fail("Error in AudioObjectGetPropertyData(kAudioDevicePropertyStreamFormat)", error);
    return false;
  }
  if (!IsUsable(stream, format)) return false;

  // In this method the count only goes down: a device that later offers two channels again is
  // still fed from mono.
  if (stream.channels == 2 && format.mChannelsPerFrame == 1) {
    Trace::Add(kTraceInfo, kTraceAudioDevice, id_, "%s", stream.texts.no_stereo);
    stream.channels = 1;
  }
  auto conversion = std::make_unique<ConversionMac>(format, stream.channels);
  const AudioStreamBasicDescription engine = EngineFormat(stream.channels);
  const bool plays = &stream == &playout_;
  // AudioConverterNew() takes the source first and the destination second, so the two directions
  // swap the formats.
  const OSStatus error = plays ? AudioConverterNew(&engine, &format, &conversion->converter)
                               : AudioConverterNew(&format, &engine, &conversion->converter);
  if (error) {
    Fail(stream.texts.no_converter, error);
    return false;
  }
  stream.conversion.Replace(std::move(conversion));
  // The engine's side keeps its rate whatever the device does, but it must learn of a channel
  // count that has just fallen to 1.
  if (plays) {
    buffer_->SetPlayoutSampleRate(kEngineSampleRateHz);
    buffer_->SetPlayoutChannels(stream.channels);
  } else {
    buffer_->SetRecordingSampleRate(kEngineSampleRateHz);
    buffer_->SetRecordingChannels(stream.channels);
  }
  return true;
}

// The format is traced before it is judged, so that a refused one can be read in the trace too.
bool AudioDeviceMac::IsUsable(const Stream& stream, const AudioStreamBasicDescription& format) const {
  Trace::Add(kTraceDebug, kTraceAudioDevice, id_,
             "%s mSampleRate = %f, mChannelsPerFrame = %u, mBytesPerFrame = %u, "
             "mBitsPerChannel = %u, mFormatFlags = %u",
             stream.texts.format, format.mSampleRate, format.mChannelsPerFrame, format.mBytesPerFrame,
             format.mBitsPerChannel, format.mFormatFlags);
  if (format.mFormatID != kAudioFormatLinearPCM) {
    Trace::Add(kTraceError, kTraceAudioDevice, id_, "Unacceptable %s stream format -> mFormatID",
               stream.direction);
    return false;
  }
  if (format.mChannelsPerFrame > kMaxDeviceChannels) {
    Trace::Add(kTraceError, kTraceAudioDevice, id_, "Too many channels on %s device (mChannelsPerFrame = %u)",
               stream.direction, format.mChannelsPerFrame);
    return false;
  }
  if (format.mFormatFlags & kAudioFormatFlagIsNonInterleaved) {
    Trace::Add(kTraceError, kTraceAudioDevice, id_, "Non-interleaved audio data is not supported.");
    Trace::Add(kTraceError, kTraceAudioDevice, id_, "AudioHardware streams should not have this format.");
    return false;
  }
  // This is 20 ms of samples: 2 channels at 48000 Hz make 2 * 48000 / 100 * 2 = 1920. Only
  // recording is measured against the capture ring.
  const double block_samples = format.mChannelsPerFrame * format.mSampleRate / 100 * 2;
  if (&stream == &recording_ && block_samples > kCaptureRingSamples) {
    Trace::Add(kTraceError, kTraceAudioDevice, id_,
               "Input IO block size (%d) is larger than ring buffer (%u)", static_cast<int>(block_samples),
               static_cast<unsigned>(kCaptureRingSamples));
    return false;
  }
  return true;
}

bool AudioDeviceMac::SetHardwareBuffer(const Stream& stream) const {
  const AudioStreamBasicDescription& format = stream.conversion->device;
  // For 20 ms of mono at 48000 Hz this is 48 * 20 * 1 * 4 = 3840 bytes.
  UInt32 bytes = static_cast<UInt32>(format.mSampleRate / 1000 * stream.buffer_ms * format.mChannelsPerFrame *
                                     sizeof(Float32));
  // The test avoids a division by zero. With one frame to a packet the rounding changes nothing.
  if (format.mFramesPerPacket != 0) {
    bytes = (bytes + format.mFramesPerPacket - 1) / format.mFramesPerPacket * format.mFramesPerPacket;
  }
  AudioValueRange range;
  if (const OSStatus error =
          AudioPropertyMac(stream.device, kAudioDevicePropertyBufferSizeRange, stream.scope).Get(range)) {
    Fail("Error in AudioObjectGetPropertyData(kAudioDevicePropertyBufferSizeRange)", error);
    return false;
  }
  // The device's limits win over the wanted length: 3840 bytes become 16384 where the range is
  // 16384 to 32768. The buffer is then longer than buffer_ms says.
  bytes = std::clamp(bytes, static_cast<UInt32>(range.mMinimum), static_cast<UInt32>(range.mMaximum));
  if (const OSStatus error =
          AudioPropertyMac(stream.device, kAudioDevicePropertyBufferSize, stream.scope).Set(bytes)) {
    Fail("Error in AudioObjectSetPropertyData(kAudioDevicePropertyBufferSize)", error);
    return false;
  }
  return true;
}

bool AudioDeviceMac::ReadLatency(Stream& stream) {
  UInt32 frames = 0;
  if (const OSStatus error =
          AudioPropertyMac(stream.device, kAudioDevicePropertyLatency, stream.scope).Get(frames)) {
    Fail("Error in AudioObjectGetPropertyData(kAudioDevicePropertyLatency)", error);
    return false;
  }
  // The sound goes through the device's first stream, which adds its own.
  AudioStreamID first = kAudioObjectUnknown;
  // Stays 0 if the stream or its latency can't be read. Only the device's own latency is required
  // for opening.
  UInt32 stream_frames = 0;
  if (AudioPropertyMac(stream.device, kAudioDevicePropertyStreams, stream.scope).Get(first) ==
      kAudioHardwareNoError) {
    AudioPropertyMac(first, kAudioStreamPropertyLatency).Get(stream_frames);
  }
  // Turns frames into microseconds: 4800 + 480 frames at 48000 Hz give 110000.
  stream.latency_us =
      static_cast<int>(1e6 * (frames + stream_frames) / stream.conversion->device.mSampleRate);
  return true;
}

// Looks at the other direction alone, so the answer holds both before this stream is initialized,
// in CreateIoProc, and while it ends, in EndIoProc. The callers hold lock_, under which
// initialized changes.
bool AudioDeviceMac::SharesIoProc(const Stream& stream) {
  const Stream& other = Other(stream);
  return other.initialized && other.device == stream.device;
}

// The procedure is given the whole object and not one stream, so a single one serves both
// directions of a device. The direction that opens second takes over the ID of the first.
bool AudioDeviceMac::CreateIoProc(Stream& stream) {
  if (SharesIoProc(stream)) {
    stream.io_proc = Other(stream).io_proc;
    return true;
  }
  const OSStatus error = AudioDeviceCreateIOProcID(stream.device, deviceIOProc, this, &stream.io_proc);
  if (error) Fail(stream.texts.no_io_proc, error);
  return error == kAudioHardwareNoError;
}

int32_t AudioDeviceMac::StartStream(Stream& stream) {
  std::scoped_lock hold(lock_);
  if (!stream.initialized) return -1;
  // A second start succeeds without doing anything. The flag is up before AudioDeviceStart(), so
  // the procedure finds the stream running from its first call.
  if (stream.running.exchange(true)) return 0;
  stream.worker->Start();
  if (SharesIoProc(stream) && Other(stream).running) return 0;
  const OSStatus error = AudioDeviceStart(stream.device, stream.io_proc);
  if (error == kAudioHardwareNoError) return 0;
  // StopStream stops the worker whether or not the stream was running, so the one started above
  // can still be ended there.
  stream.running = false;
  return Fail(stream.texts.not_started, error);
}

// The order matters: the procedure leaves the stream, the worker ends, the procedure is stopped or
// destroyed, and only then does CloseStream take away the conversion.
int32_t AudioDeviceMac::StopStream(Stream& stream) {
  std::unique_lock hold(lock_);
  if (!stream.initialized) return 0;
  const bool was_running = stream.running.exchange(false);
  // The worker may be in the engine, which may want this device.
  hold.unlock();
  // A stream that wasn't running has nothing to leave, and a removed device can't be relied on to
  // call its procedure again, so waiting would just use up the 2 seconds.
  const bool has_left = !was_running || !stream.alive || LeaveIoProc(stream);
  WakeWorker(stream);
  const bool has_ended = stream.worker->Stop();
  if (!has_ended) Trace::Add(kTraceError, kTraceAudioDevice, id_, "%s", stream.texts.worker_stuck);
  // The lock is needed again because EndIoProc decides by the state of the other direction.
  hold.lock();
  EndIoProc(stream, has_left);
  if (&stream == &playout_ && is_macbook_) {
    DataSourceOf(stream.device).RemoveListener(objectListenerProc, this);
  }
  CloseStream(stream, has_ended);
  Trace::Add(kTraceDebug, kTraceAudioDevice, id_, "%s", stream.texts.stopped);
  return 0;
}

// Waits until the procedure has seen that the stream isn't running.
bool AudioDeviceMac::LeaveIoProc(Stream& stream) {
  // Reset() must come before the request. The other way round it could wipe out an answer already
  // given, and the wait would last its full time.
  stream.left->Reset();
  stream.leaves = true;
  if (stream.left->Wait(kMaxStopMs) == kEventSignalled) return true;
  // Takes the request back, so that it isn't still standing when the stream opens again.
  stream.leaves = false;
  Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "%s", stream.texts.io_proc_stuck);
  return false;
}

// The procedure goes on while the other direction needs it. One that hasn't left is stopped even then, but
// only for a moment: that waits until its call has returned.
void AudioDeviceMac::EndIoProc(Stream& stream, bool has_left) {
  if (stream.io_proc == nullptr) return;
  const bool shared = SharesIoProc(stream);
  // Errors are traced and not returned, since the rest of the ending has to happen anyway.
  const auto warn = [this](const char* message, OSStatus error) {
    if (error) Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "%s: %d", message, error);
  };
  // If playing ends while recording runs on the same device, and the procedure has left, neither
  // branch below is taken and only the ID is forgotten.
  const bool goes_on = shared && Other(stream).running;
  if (!goes_on || !has_left) {
    warn(stream.texts.io_proc_not_stopped, AudioDeviceStop(stream.device, stream.io_proc));
    if (goes_on) warn(stream.texts.not_started, AudioDeviceStart(stream.device, stream.io_proc));
  }
  // A direction that is open but not running still holds the same ID. It destroys the procedure at
  // its own end, when this stream is no longer initialized.
  if (!shared) {
    warn(stream.texts.io_proc_not_destroyed, AudioDeviceDestroyIOProcID(stream.device, stream.io_proc));
  }
  stream.io_proc = nullptr;
}

// What the hardware reports

OSStatus AudioDeviceMac::objectListenerProc(AudioObjectID object, UInt32 count,
                                            const AudioObjectPropertyAddress* addresses, void* client) {
  AudioDeviceMac& device = *static_cast<AudioDeviceMac*>(client);
  Trace::Add(kTraceDebug, kTraceAudioDevice, device.id_, "AudioDeviceMac::implObjectListenerProc()");
  for (UInt32 i = 0; i < count; ++i) {
    switch (addresses[i].mSelector) {
      case kAudioHardwarePropertyDevices:
        // The notification doesn't say which device came or went, so each stream asks about its
        // own.
        device.HandleDeviceChange(device.recording_);
        device.HandleDeviceChange(device.playout_);
        break;
      case kAudioDevicePropertyStreamFormat:
        device.HandleFormatChange(object, addresses[i].mScope);
        break;
      case kAudioDevicePropertyDataSource:
        device.HandleDataSourceChange();
        break;
    }
  }
  return 0;
}

// A removed device ends its worker and becomes an error for the module to report. The next initialisation
// takes the default device.
void AudioDeviceMac::HandleDeviceChange(Stream& stream) {
  if (stream.device == kAudioObjectUnknown || !stream.alive) return;
  UInt32 is_alive = 0;
  const OSStatus error =
      AudioPropertyMac(stream.device, kAudioDevicePropertyDeviceIsAlive, stream.scope).Get(is_alive);
  // A bad device is one that has gone. Other errors tell nothing about the device, so the stream
  // stays as it is.
  if (error != kAudioHardwareNoError && error != kAudioHardwareBadDeviceError) {
    Fail("Error in AudioDeviceGetProperty()", error);
    return;
  }
  if (error == kAudioHardwareNoError && is_alive) return;
  Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "%s", stream.texts.removed);
  // From here on StopStream doesn't wait for the procedure, and later notifications return at the
  // top, so one removal raises one error.
  stream.alive = false;
  if (stream.error.exchange(true)) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "%s", stream.texts.error_pending);
  }
  stream.selection = kAudioObjectUnknown;
}

void AudioDeviceMac::HandleFormatChange(AudioObjectID device, UInt32 scope) {
  Stream& stream = scope == playout_.scope ? playout_ : recording_;
  if (stream.device != device) return;
  Trace::Add(kTraceDebug, kTraceAudioDevice, id_, "Stream format changed");
  // The steps trace their own failures. The stream isn't closed because of them.
  FollowFormat(stream);
}

bool AudioDeviceMac::HasDataSource() const { return is_macbook_ && DataSourceOf(playout_.device).Exists(); }

// Through a laptop's own speakers, stereo is played on the right.
std::optional<RoutingMode> AudioDeviceMac::ReadDataSource() {
  UInt32 source = 0;
  const OSStatus error = DataSourceOf(playout_.device).Get(source);
  // This is set before the error is looked at: after a failed read source is still 0, which turns
  // the panning off.
  pan_right_ = source == kInternalSpeakers;
  if (error) {
    Fail("Error in AudioObjectGetPropertyData(kAudioDevicePropertyDataSource)", error);
    return std::nullopt;
  }
  Trace::Add(kTraceDebug, kTraceAudioDevice, id_,
             pan_right_ ? "MacBook Pro using internal speakers; stereo panning right"
                        : "MacBook Pro not using internal speakers");
  return pan_right_ ? kRoutingSpeakerphone : kRoutingHeadset;
}

// Several notifications may come for one change.
void AudioDeviceMac::HandleDataSourceChange() {
  Trace::Add(kTraceDebug, kTraceAudioDevice, id_, "Data source changed");
  // The source is read before the interval is checked, so the panning follows every notification
  // and only the report is held back.
  const std::optional<RoutingMode> mode = ReadDataSource();
  const int64_t now_ms = TickTime::Milliseconds();
  // After a change at 1000 ms, a notification at 1200 ms is ignored and one at 1201 ms counts.
  if (!mode || now_ms - last_routing_change_ms_ <= kMinRoutingIntervalMs) return;
  last_routing_change_ms_ = now_ms;
  if (routing_mode_.exchange(*mode) != *mode) data_source_changed_ = true;
}

}  // namespace VoctaRTC
