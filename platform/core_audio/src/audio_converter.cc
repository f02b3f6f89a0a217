#include <AudioToolbox/AudioToolbox.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "common_audio/audio_util.h"
#include "common_audio/resampler/sinc_resampler.h"

namespace {

using Format = AudioStreamBasicDescription;

// What the resampler takes at a time.
constexpr int kBlockFrames = 64;
// How far its input runs ahead of its output. That much silence goes first, so that 10 ms of output never
// need more than 10 ms of input: the end of a recorded buffer would have to wait for the next buffer.
constexpr int kLeadFrames = kBlockFrames + VoctaRTC::SincResampler::kKernelSize / 2;

bool isFloat(const Format& format) { return format.mFormatFlags & kAudioFormatFlagIsFloat; }

bool isSupported(const Format& format) {
  return format.mFormatID == kAudioFormatLinearPCM && format.mSampleRate > 0 &&
         format.mChannelsPerFrame > 0 && !(format.mFormatFlags & kAudioFormatFlagIsNonInterleaved) &&
         format.mBitsPerChannel == (isFloat(format) ? 32u : 16u);
}

}  // namespace

// Both sides meet in lanes, one for each channel that they have in common: input is spread on lanes,
// resampled there, and spread on the output's channels.
struct OpaqueAudioConverter {
 public:
  OpaqueAudioConverter(const Format& source, const Format& destination);

  OSStatus fill(AudioConverterComplexInputDataProc proc, void* client, UInt32* frames, void* output);

 private:
  class Lane final : public VoctaRTC::SincResamplerCallback {
   public:
    Lane(OpaqueAudioConverter& converter, int index) : m_converter(converter), m_index(index) {}
    // Reads the next frames of the input.
    void Run(int frames, float* samples) override;

    size_t position = 0;

   private:
    OpaqueAudioConverter& m_converter;
    const int m_index;
  };
  struct Channel {
    std::unique_ptr<Lane> lane;
    std::unique_ptr<VoctaRTC::SincResampler> resampler;
    std::vector<float> output;
  };

  size_t inputFrames() const { return m_input.size() / m_channels.size(); }
  void pull(size_t frames);
  void addInput(const AudioBuffer& buffer, UInt32 frames);
  void writeOutput(UInt32 frames, void* output);

  const Format m_source;
  const Format m_destination;
  const double m_ratio;
  std::vector<Channel> m_channels;
  std::vector<float> m_input;  // interleaved lanes, from the first frame that one of them still needs
  std::vector<float> m_samples;

  // The call in progress.
  AudioConverterComplexInputDataProc m_proc = nullptr;
  void* m_client = nullptr;
  size_t m_expectedFrames = 0;  // that the call will need at least
  OSStatus m_status = kAudioHardwareNoError;
  bool m_hasEnded = false;
};

void OpaqueAudioConverter::Lane::Run(int frames, float* samples) {
  m_converter.pull(position + frames);
  const size_t lanes = m_converter.m_channels.size();
  const float* input = &m_converter.m_input[position * lanes + m_index];
  for (int i = 0; i < frames; ++i) samples[i] = input[i * lanes];
  position += frames;
}

OpaqueAudioConverter::OpaqueAudioConverter(const Format& source, const Format& destination)
    : m_source(source),
      m_destination(destination),
      m_ratio(source.mSampleRate / destination.mSampleRate),
      m_channels(std::min(source.mChannelsPerFrame, destination.mChannelsPerFrame)),
      m_input(m_ratio == 1 ? 0 : kLeadFrames * m_channels.size()) {
  for (int i = 0; Channel & channel : m_channels) {
    channel.lane = std::make_unique<Lane>(*this, i++);
    if (m_ratio == 1) continue;
    channel.resampler = std::make_unique<VoctaRTC::SincResampler>(m_ratio, kBlockFrames, channel.lane.get());
  }
}

OSStatus OpaqueAudioConverter::fill(AudioConverterComplexInputDataProc proc, void* client, UInt32* frames,
                                    void* output) {
  m_proc = proc;
  m_client = client;
  m_expectedFrames = static_cast<size_t>(std::max(0.0, *frames * m_ratio - kBlockFrames));
  m_status = kAudioHardwareNoError;
  m_hasEnded = false;

  const int count = static_cast<int>(*frames);
  for (Channel& channel : m_channels) {
    channel.output.resize(count);
    if (channel.resampler) {
      channel.resampler->Resample(count, channel.output.data());
    } else {
      channel.lane->Run(count, channel.output.data());
    }
  }
  const size_t read = m_channels[0].lane->position;
  m_input.erase(m_input.begin(), m_input.begin() + read * m_channels.size());
  for (Channel& channel : m_channels) channel.lane->position = 0;

  if (m_hasEnded) {
    *frames = 0;
  } else {
    writeOutput(*frames, output);
  }
  return m_status;
}

// Fills the input up to `frames`, with silence if it has ended.
void OpaqueAudioConverter::pull(size_t frames) {
  while (!m_hasEnded && inputFrames() < frames) {
    AudioBufferList list = {1, {}};
    UInt32 packets = static_cast<UInt32>(std::max(frames, m_expectedFrames) - inputFrames());
    m_status = m_proc(this, &packets, &list, nullptr, m_client);
    m_hasEnded = m_status != kAudioHardwareNoError || packets == 0;
    if (!m_hasEnded) addInput(list.mBuffers[0], packets);
  }
  m_input.resize(std::max(m_input.size(), frames * m_channels.size()));
}

void OpaqueAudioConverter::addInput(const AudioBuffer& buffer, UInt32 frames) {
  const size_t channels = m_source.mChannelsPerFrame;
  const float* samples = static_cast<const float*>(buffer.mData);
  if (!isFloat(m_source)) {
    m_samples.resize(frames * channels);
    VoctaRTC::S16ToFloat(static_cast<const int16_t*>(buffer.mData), m_samples.size(), m_samples.data());
    samples = m_samples.data();
  }
  const bool isMixedDown = m_channels.size() == 1 && channels > 1;
  for (const float* frame = samples; frame < samples + frames * channels; frame += channels) {
    if (isMixedDown) {
      m_input.push_back((frame[0] + frame[1]) / 2);
    } else {
      m_input.insert(m_input.end(), frame, frame + m_channels.size());
    }
  }
}

void OpaqueAudioConverter::writeOutput(UInt32 frames, void* output) {
  const size_t channels = m_destination.mChannelsPerFrame;
  m_samples.assign(frames * channels, 0.0f);
  const size_t filled = m_channels.size() == 1 ? std::min<size_t>(channels, 2) : m_channels.size();
  for (size_t i = 0; i < filled; ++i) {
    const std::vector<float>& lane = m_channels[i % m_channels.size()].output;
    for (size_t frame = 0; frame < frames; ++frame) m_samples[frame * channels + i] = lane[frame];
  }
  if (isFloat(m_destination)) {
    std::ranges::copy(m_samples, static_cast<float*>(output));
  } else {
    VoctaRTC::FloatToS16(m_samples.data(), m_samples.size(), static_cast<int16_t*>(output));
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

OSStatus AudioConverterFillComplexBuffer(AudioConverterRef converter,
                                         AudioConverterComplexInputDataProc input, void* client,
                                         UInt32* packets, AudioBufferList* output,
                                         AudioStreamPacketDescription*) {
  return converter->fill(input, client, packets, output->mBuffers[0].mData);
}
