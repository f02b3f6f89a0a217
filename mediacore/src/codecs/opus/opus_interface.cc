/*
 * Wraps the Opus encoder and decoder in functions that report failure as -1, and adds the state
 * that silence and loss call for. The encoder remembers whether its last payload was a single
 * byte, so that a run of these is sent once. The decoder remembers whether it is in such a pause
 * and how long its last packet was, which sets the type of an empty payload and the length of
 * concealment. The functions that look into a packet need no codec state and return 0 for one they
 * cannot use.
 */
#include "codecs/opus/opus_interface.h"

#include <opus.h>

#include <algorithm>
#include <memory>
#include <new>

#include "codecs/codec_handle.h"

namespace {

constexpr int kFullRate = 48000;
constexpr int kLongestFrame = 2880;  // 60 ms
constexpr int16_t kSpeech = 0;
constexpr int16_t kComfortNoise = 2;

}  // namespace

struct OpusEncInst {
  CodecHandle<OpusEncoder, opus_encoder_destroy> encoder;
  bool dtx_sent = false;  // the previous payload was one byte long
};

struct OpusDecInst {
  CodecHandle<OpusDecoder, opus_decoder_destroy> decoder;
  int sample_rate = 0;
  int channels = 0;
  // The default is 20 ms at 48 kHz, for concealment before the first packet has been decoded.
  int last_frame_samples = 960;  // what one concealed frame takes
  bool in_dtx = false;
};

namespace {

// The setting macros of Opus expand to a request number and its argument, which is why a pack is
// taken.
template <typename... Setting>
int Control(OpusEncInst* instance, Setting... setting) {
  if (instance == nullptr) return -1;
  return opus_encoder_ctl(instance->encoder.get(), setting...) == OPUS_OK ? 0 : -1;
}

// One byte starts a pause, a longer payload ends it, and an empty one leaves the state alone.
// Lengths 1, 0, 0, 40 give comfort noise three times and then speech.
int16_t AudioType(OpusDecInst& instance, int length) {
  if (length > 0) instance.in_dtx = length == 1;
  return instance.in_dtx ? kComfortNoise : kSpeech;
}

int DecodeNative(OpusDecInst& instance, const uint8_t* payload, int length, int frame_size, int16_t* samples,
                 int16_t* audio_type, bool fec) {
  // On failure neither the audio type nor the pause state changes.
  const int count = opus_decode(instance.decoder.get(), payload, length, samples, frame_size, fec);
  if (count <= 0) return -1;
  *audio_type = AudioType(instance, length);
  return count;
}

// Frames of the speech layer in one frame of the packet; 0 when there can be none.
int SpeechFrames(int frame_samples) {
  // Dividing by 48 turns samples at 48 kHz into milliseconds, and frames below 10 ms count as 10.
  // A speech frame lasts up to 20 ms, so 1920 samples are 40 ms and hold two.
  switch (std::max(frame_samples / 48, 10)) {
    case 10:
    case 20:
      return 1;
    case 40:
      return 2;
    case 60:
      return 3;
    default:
      return 0;
  }
}

}  // namespace

int VoctaRtcOpus_EncoderCreate(OpusEncInst** instance, int32_t sample_rate, int32_t channels,
                               int32_t application) {
  if (instance == nullptr || (application != kOpusVoice && application != kOpusAudio)) return -1;
  const int mode = application == kOpusVoice ? OPUS_APPLICATION_VOIP : OPUS_APPLICATION_AUDIO;
  auto created = std::unique_ptr<OpusEncInst>(new (std::nothrow) OpusEncInst);
  if (created == nullptr) return -1;
  int error;
  created->encoder.reset(opus_encoder_create(sample_rate, channels, mode, &error));
  // A null encoder covers every failure of creation, so the error code is not looked at. The
  // caller's pointer is written only on success.
  if (created->encoder == nullptr) return -1;
  *instance = created.release();
  return 0;
}

int VoctaRtcOpus_EncoderFree(OpusEncInst* instance) {
  if (instance == nullptr) return -1;
  delete instance;
  return 0;
}

int VoctaRtcOpus_Encode(OpusEncInst* instance, const int16_t* samples, int16_t count, int16_t capacity,
                        uint8_t* payload) {
  if (instance == nullptr || count > kLongestFrame) return -1;
  const int length = opus_encode(instance->encoder.get(), samples, count, payload, capacity);
  if (length <= 0) return -1;
  // Must be worked out before dtx_sent is overwritten. Encoded lengths of 40, 1, 1, 1, 35 are
  // returned as 40, 1, 0, 0, 35, where 0 means there is nothing to send.
  const bool repeats_dtx = length == 1 && instance->dtx_sent;
  instance->dtx_sent = length == 1;
  return repeats_dtx ? 0 : length;
}

int VoctaRtcOpus_SetBitRate(OpusEncInst* instance, int32_t rate) {
  return Control(instance, OPUS_SET_BITRATE(rate));
}

int VoctaRtcOpus_SetPacketLossRate(OpusEncInst* instance, int32_t percent) {
  return Control(instance, OPUS_SET_PACKET_LOSS_PERC(percent));
}

int VoctaRtcOpus_SetMaxPlaybackRate(OpusEncInst* instance, int32_t hz) {
  constexpr struct {
    int32_t hz, bandwidth;
  } kBandwidths[] = {{8000, OPUS_BANDWIDTH_NARROWBAND},
                     {12000, OPUS_BANDWIDTH_MEDIUMBAND},
                     {16000, OPUS_BANDWIDTH_WIDEBAND},
                     {24000, OPUS_BANDWIDTH_SUPERWIDEBAND},
                     {INT32_MAX, OPUS_BANDWIDTH_FULLBAND}};
  // Takes the first row whose rate is not below the wanted one: 16000 gives wideband, 16001
  // superwideband. The last row matches whatever is left, so the search cannot run off the end.
  const auto* const row = std::ranges::find_if(kBandwidths, [=](const auto& it) { return hz <= it.hz; });
  return Control(instance, OPUS_SET_MAX_BANDWIDTH(row->bandwidth));
}

int VoctaRtcOpus_SetComplexity(OpusEncInst* instance, int32_t complexity) {
  return Control(instance, OPUS_SET_COMPLEXITY(complexity));
}

int VoctaRtcOpus_EnableFec(OpusEncInst* instance) { return Control(instance, OPUS_SET_INBAND_FEC(1)); }
int VoctaRtcOpus_DisableFec(OpusEncInst* instance) { return Control(instance, OPUS_SET_INBAND_FEC(0)); }

// Only the speech layer pauses in silence.
int VoctaRtcOpus_EnableDtx(OpusEncInst* instance) {
  // The signal type goes first, and if it is refused DTX stays as it was.
  const int result = Control(instance, OPUS_SET_SIGNAL(OPUS_SIGNAL_VOICE));
  return result == 0 ? Control(instance, OPUS_SET_DTX(1)) : result;
}

int VoctaRtcOpus_DisableDtx(OpusEncInst* instance) {
  const int result = Control(instance, OPUS_SET_SIGNAL(OPUS_AUTO));
  return result == 0 ? Control(instance, OPUS_SET_DTX(0)) : result;
}

int VoctaRtcOpus_DecoderCreate(OpusDecInst** instance, int32_t sample_rate, int32_t channels) {
  if (instance == nullptr) return -1;
  auto created = std::unique_ptr<OpusDecInst>(new (std::nothrow) OpusDecInst);
  if (created == nullptr) return -1;
  int error;
  created->decoder.reset(opus_decoder_create(sample_rate, channels, &error));
  if (created->decoder == nullptr) return -1;
  created->sample_rate = sample_rate;
  created->channels = channels;
  *instance = created.release();
  return 0;
}

int VoctaRtcOpus_DecoderFree(OpusDecInst* instance) {
  if (instance == nullptr) return -1;
  delete instance;
  return 0;
}

int VoctaRtcOpus_DecoderChannels(const OpusDecInst* instance) { return instance->channels; }

// Clears the decoder's history and the pause, but keeps last_frame_samples.
int VoctaRtcOpus_DecoderInit(OpusDecInst* instance) {
  if (instance == nullptr || opus_decoder_ctl(instance->decoder.get(), OPUS_RESET_STATE) != OPUS_OK)
    return -1;
  instance->in_dtx = false;
  return 0;
}

int VoctaRtcOpus_Decode(OpusDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                        int16_t* audio_type) {
  if (instance == nullptr) return -1;
  // An empty payload stands for one missing frame: it is concealed, and its type follows the pause
  // state.
  if (length == 0) {
    *audio_type = AudioType(*instance, length);
    return VoctaRtcOpus_DecodePlc(instance, 1, samples);
  }
  // The limit is per channel, so the buffer must hold that many samples for each channel.
  const int count =
      DecodeNative(*instance, payload, length, VoctaRtcOpus_kMaxSamples, samples, audio_type, false);
  if (count > 0) instance->last_frame_samples = count;
  return count;
}

int VoctaRtcOpus_DecodePlc(OpusDecInst* instance, int32_t frames, int16_t* samples) {
  if (instance == nullptr) return -1;
  // The product is formed in 64 bits so that a large frame count is capped rather than
  // overflowing. Three frames after a packet of 960 samples ask for 2880.
  const auto wanted = static_cast<int>(
      std::min<int64_t>(int64_t{frames} * instance->last_frame_samples, VoctaRtcOpus_kMaxSamples));
  // A null payload tells Opus to conceal a loss.
  const int count = opus_decode(instance->decoder.get(), nullptr, 0, samples, wanted, 0);
  return count > 0 ? count : -1;
}

// Recovers the frame before this packet from the copy inside it, so it has to run before the
// packet's own decoding. Returns 0 and leaves the samples alone when there is no copy.
int VoctaRtcOpus_DecodeFec(OpusDecInst* instance, const uint8_t* payload, int16_t length, int16_t* samples,
                           int16_t* audio_type) {
  if (instance == nullptr) return -1;
  if (VoctaRtcOpus_PacketHasFec(payload, length) != 1) return 0;
  // Opus wants the length of the missing audio here, counted at the decoder's own rate; one frame
  // of this packet is taken for it.
  const int frame_size = opus_packet_get_samples_per_frame(payload, instance->sample_rate);
  return DecodeNative(*instance, payload, length, frame_size, samples, audio_type, true);
}

int VoctaRtcOpus_PacketHasFec(const uint8_t* payload, int32_t length) {
  constexpr uint8_t kNoSpeechLayer = 0x80;
  // The top bit of the first byte marks a packet coded without the speech layer, which has no room
  // for a copy.
  if (payload == nullptr || length <= 0 || payload[0] & kNoSpeechLayer) return 0;
  const int speech_frames = SpeechFrames(opus_packet_get_samples_per_frame(payload, kFullRate));
  const uint8_t* frames[48];
  opus_int16 sizes[48];
  if (speech_frames == 0 || opus_packet_parse(payload, length, nullptr, frames, sizes, nullptr) <= 0 ||
      sizes[0] < 2) {
    return 0;
  }
  // For each channel the frame begins with a bit of activity for every speech frame, and one that tells of a
  // copy.
  for (int channel = 1; channel <= opus_packet_get_nb_channels(payload); ++channel) {
    // Picks the last bit of the channel's group. Mono at 20 ms tests 0x40, and the second channel
    // at 60 ms tests 0x01, so one byte is enough for two channels.
    if (frames[0][0] & (0x80 >> (channel * (speech_frames + 1) - 1))) return 1;
  }
  return 0;
}

int VoctaRtcOpus_DurationEst(const OpusDecInst* instance, const uint8_t* payload, int32_t length) {
  // A malformed packet gives a negative count, which ends as 0 like an empty one.
  const int frames = length > 0 ? opus_packet_get_nb_frames(payload, length) : 0;
  if (frames <= 0) return 0;
  const int samples = frames * opus_packet_get_samples_per_frame(payload, kFullRate);
  // Counted at 48 kHz, where 120 samples are 2.5 ms, the shortest Opus frame.
  return samples >= 120 && samples <= VoctaRtcOpus_kMaxSamples ? samples : 0;
}

int VoctaRtcOpus_FecDurationEst(const uint8_t* payload, int32_t length) {
  if (VoctaRtcOpus_PacketHasFec(payload, length) != 1) return 0;
  const int samples = opus_packet_get_samples_per_frame(payload, kFullRate);
  // The copy covers one frame however many the packet holds, and 480 samples are 10 ms, the
  // shortest frame of the speech layer.
  return samples >= 480 && samples <= VoctaRtcOpus_kMaxSamples ? samples : 0;
}
