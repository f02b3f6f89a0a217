/*
 * Converts interleaved linear PCM between sample rates, channel counts and two sample types,
 * 16-bit and 32-bit float. AudioConverterFillComplexBuffer passes a request to fill, which pulls
 * as much source audio from the caller's procedure as the output so far calls for, stores it as
 * float lanes, resamples it and writes the destination's format. Frame totals and input that
 * wasn't consumed stay in the converter between calls, so a stream needs one converter for its
 * whole length.
 */
#include <AudioToolbox/AudioToolbox.h>
#include <speex/speex_resampler.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

namespace {

using Format = AudioStreamBasicDescription;
using Resampler = std::unique_ptr<SpeexResamplerState, decltype(&speex_resampler_destroy)>;

constexpr float kFullScale = 32768;

bool isFloat(const Format& format) { return format.mFormatFlags & kAudioFormatFlagIsFloat; }

// A rate below 1 would become 0 in rateOf, and fill divides by the destination's rate.
bool isSupported(const Format& format) {
  return format.mFormatID == kAudioFormatLinearPCM && format.mSampleRate >= 1 &&
         format.mChannelsPerFrame > 0 && !(format.mFormatFlags & kAudioFormatFlagIsNonInterleaved) &&
         format.mBitsPerChannel == (isFloat(format) ? 32u : 16u);
}

uint32_t rateOf(const Format& format) { return static_cast<uint32_t>(format.mSampleRate); }

// Equal rates get a null resampler, which resample takes as a sign to copy. They are compared as
// whole numbers, so 44100.5 and 44100 count as equal.
Resampler resamplerBetween(const Format& source, const Format& destination, uint32_t lanes) {
  if (rateOf(source) == rateOf(destination)) return {nullptr, speex_resampler_destroy};
  return {speex_resampler_init(lanes, rateOf(source), rateOf(destination), SPEEX_RESAMPLER_QUALITY_DEFAULT,
                               nullptr),
          speex_resampler_destroy};
}

}  // namespace

// Both sides meet in lanes, one for each channel that they have in common: input is spread on lanes,
// resampled there, and spread on the output's channels.
struct OpaqueAudioConverter {
 public:
  OpaqueAudioConverter(const Format& source, const Format& destination)
      : m_source(source),
        m_destination(destination),
        m_lanes(std::min(source.mChannelsPerFrame, destination.mChannelsPerFrame)),
        m_resampler(resamplerBetween(source, destination, m_lanes)) {}

  OSStatus fill(AudioConverterComplexInputDataProc proc, void* client, UInt32* frames, void* output);

 private:
  void addInput(const AudioBuffer& buffer, UInt32 frames);
  void resample(uint32_t frames);
  void writeOutput(UInt32 frames, void* output) const;

  const Format m_source;
  const Format m_destination;
  // Declared before m_resampler, whose initializer reads it.
  const uint32_t m_lanes;
  const Resampler m_resampler;
  // Frames that the resampler hasn't taken yet wait in m_input for the next call.
  std::vector<float> m_input;  // both are interleaved lanes
  std::vector<float> m_output;
  // Totals over the converter's life. Rounding each call by itself would let the input drift away
  // from the output.
  uint64_t m_framesRead = 0;
  uint64_t m_framesWritten = 0;
};

// 10 ms of output never need more than 10 ms of input: the end of a recorded buffer would have to wait for
// the next buffer.
OSStatus OpaqueAudioConverter::fill(AudioConverterComplexInputDataProc proc, void* client, UInt32* frames,
                                    void* output) {
  // Rounded up from the totals: from 32000 to 44100, the first 100 frames need 72.6, so 73, and
  // 200 need 145.1, so 146, which leaves 73 for the second call.
  const uint64_t needed =
      ((m_framesWritten + *frames) * rateOf(m_source) + rateOf(m_destination) - 1) / rateOf(m_destination);
  // The procedure may give less than it is asked for, and is then asked for the rest.
  while (m_framesRead < needed) {
    AudioBufferList list = {1, {}};
    UInt32 packets = static_cast<UInt32>(needed - m_framesRead);
    const OSStatus status = proc(this, &packets, &list, nullptr, client);
    // What was read before the failure stays in m_input and is counted, so a later call goes on
    // from there. No packets with a status of 0 gives success with 0 frames.
    if (status != kAudioHardwareNoError || packets == 0) {
      *frames = 0;
      return status;
    }
    // Copies the samples before the procedure is called again, so it may reuse its memory.
    addInput(list.mBuffers[0], packets);
    m_framesRead += packets;
  }
  resample(*frames);
  writeOutput(*frames, output);
  m_framesWritten += *frames;
  return kAudioHardwareNoError;
}

void OpaqueAudioConverter::addInput(const AudioBuffer& buffer, UInt32 frames) {
  const auto sample = [&](size_t at) {
    return isFloat(m_source) ? static_cast<const float*>(buffer.mData)[at]
                             : static_cast<const int16_t*>(buffer.mData)[at] / kFullScale;
  };
  const size_t channels = m_source.mChannelsPerFrame;
  for (size_t at = 0; at < frames * channels; at += channels) {
    // A single lane gets the mean of the first two channels: 0.5 and 0.1 give 0.3. Further
    // channels are ignored.
    if (m_lanes == 1 && channels > 1) {
      m_input.push_back((sample(at) + sample(at + 1)) / 2);
    } else {
      for (size_t lane = 0; lane < m_lanes; ++lane) m_input.push_back(sample(at + lane));
    }
  }
}

void OpaqueAudioConverter::resample(uint32_t frames) {
  // Frames that the resampler doesn't fill stay silent.
  m_output.assign(frames * m_lanes, 0);
  uint32_t taken = frames;
  if (m_resampler) {
    // Speex counts frames per lane, and replaces the count with what it has consumed.
    taken = static_cast<uint32_t>(m_input.size() / m_lanes);
    speex_resampler_process_interleaved_float(m_resampler.get(), m_input.data(), &taken, m_output.data(),
                                              &frames);
  } else {
    std::copy_n(m_input.begin(), m_output.size(), m_output.begin());
  }
  m_input.erase(m_input.begin(), m_input.begin() + taken * m_lanes);
}

// A single lane sounds on the first two channels.
void OpaqueAudioConverter::writeOutput(UInt32 frames, void* output) const {
  const size_t channels = m_destination.mChannelsPerFrame;
  for (size_t at = 0; at < frames * channels; ++at) {
    const size_t channel = at % channels;
    const float sample =
        channel < std::max(m_lanes, 2u) ? m_output[at / channels * m_lanes + channel % m_lanes] : 0;
    if (isFloat(m_destination)) {
      static_cast<float*>(output)[at] = sample;
    } else {
      // A sample of 1 scales to 32768, one more than 16 bits can hold, so it becomes 32767.
      static_cast<int16_t*>(output)[at] =
          static_cast<int16_t>(std::lround(std::clamp(sample * kFullScale, -kFullScale, kFullScale - 1)));
    }
  }
}

OSStatus AudioConverterNew(const AudioStreamBasicDescription* source,
                           const AudioStreamBasicDescription* destination, AudioConverterRef* converter) {
  if (!isSupported(*source) || !isSupported(*destination)) return kAudioConverterErr_FormatNotSupported;
  *converter = new OpaqueAudioConverter(*source, *destination);
  return kAudioHardwareNoError;
}

OSStatus AudioConverterDispose(AudioConverterRef converter) {
  delete converter;
  return kAudioHardwareNoError;
}

// Afterwards packets holds either the full count asked for or 0.
OSStatus AudioConverterFillComplexBuffer(AudioConverterRef converter,
                                         AudioConverterComplexInputDataProc input, void* client,
                                         UInt32* packets, AudioBufferList* output,
                                         AudioStreamPacketDescription*) {
  return converter->fill(input, client, packets, output->mBuffers[0].mData);
}
