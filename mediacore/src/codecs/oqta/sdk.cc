/*
 * Runs the core encoder and decoder on memory blocks that the caller owns, with settings passed
 * through control structs. An encode call takes over the settings, gathers input into frames at
 * the internal rate and codes each frame that fills; one left part full waits in the state for the
 * next call. A decode call yields one 20 ms frame at the API's rate and reports whether the
 * payload holds more. The Init functions construct the state in the block, so they come first. Two
 * further functions read a payload's symbols without any decoder state.
 */
#include "codecs/oqta/sdk.h"

#include <algorithm>
#include <new>
#include <span>

#include "codecs/oqta/decoder/decoder.h"
#include "codecs/oqta/encoder/encoder.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

constexpr int kApiRates[] = {8000, 12000, 16000, 24000, 32000, 44100, 48000};
constexpr int kLongestPacketsWithoutFec = 10;

template <class Range>
bool Contains(const Range& range, int value) {
  return std::find(std::begin(range), std::end(range), value) != std::end(range);
}

// Without the remainder test the division would turn 8500 into 8 and let it pass.
bool IsInternalRate(int rate) { return rate % 1000 == 0 && Contains(kInternalRatesKhz, rate / 1000); }

// Takes what fits into the frame that is being filled; returns how many samples that was.
int BufferInput(EncoderState& encoder, std::span<const int16_t> samples) {
  int16_t* free = &encoder.incoming[encoder.input_fill];
  const int room = encoder.frame_length - encoder.input_fill;
  if (encoder.api_rate == encoder.khz * 1000) {
    const int count = std::min(room, static_cast<int>(samples.size()));
    std::copy_n(samples.begin(), count, free);
    encoder.input_fill += count;
    return count;
  }
  // It takes whole blocks of 10 ms, the unit in which the resampler is exact.
  const int blocks =
      std::min(room / (10 * encoder.khz), static_cast<int>(samples.size()) / (encoder.api_rate / 100));
  // With 48000 Hz outside, 16 kHz inside and 320 samples of room, 960 samples give min(320 / 160,
  // 960 / 480) = 2 blocks: 960 samples are taken and 320 stored. Less than a block on either side
  // gives 0.
  const int count = blocks * (encoder.api_rate / 100);
  OQTA_resampler(encoder.resampler, free, samples.first(count));
  encoder.input_fill += blocks * 10 * encoder.khz;
  return count;
}

// A redundant copy sets the offset and restarts the count. Packets without one leave the offset
// alone until the eleventh since the last copy clears it. Other terminations change neither.
void FollowFec(DecoderState& decoder) {
  switch (decoder.frame_termination) {
    case kLastFrame:
      if (++decoder.frames_without_fec > kLongestPacketsWithoutFec) decoder.inband_fec_offset = 0;
      break;
    case kRedundancyOfPrevious:
    case kRedundancyOfSecondPrevious:
      decoder.inband_fec_offset = decoder.frame_termination == kRedundancyOfPrevious ? 1 : 2;
      decoder.frames_without_fec = 0;
      break;
    default:
      break;
  }
}

// Notes whether the packet goes on, and at its end what it was like.
void FollowPacket(DecoderState& decoder) {
  // All three must hold: a packet whose frames keep announcing more still ends when its bytes run
  // out or the frame limit is reached.
  decoder.more_internal_frames = decoder.bytes_left > 0 && decoder.frame_termination == kMoreFrames &&
                                 decoder.frames_decoded < kMaxFramesPerPacket;
  if (decoder.more_internal_frames) return;
  decoder.frames_in_packet = decoder.frames_decoded;
  if (decoder.parameters.voice_active) FollowFec(decoder);
  decoder.frames_decoded = 0;
}

// Calls `visit(parameters)` for each frame's symbols. Returns the last frame's termination, -1 for a corrupt
// payload; `primary_bytes` is where the redundant copy starts.
template <class Visit>
int WalkPacket(std::span<const uint8_t> payload, PacketContext& context, int* primary_bytes,
               const Visit& visit) {
  RangeCoder coder;
  // Filled but not read here: a range coder can't skip symbols, so the pulses must be decoded to
  // reach what follows.
  std::array<int16_t, kMaxFrameLength> pulses;
  OQTA_range_dec_init(coder, payload);
  int termination = kMoreFrames;
  for (int frame = 0; frame < kMaxFramesPerPacket && termination == kMoreFrames; ++frame) {
    FrameParameters parameters;
    OQTA_decode_parameters(coder, context, parameters, pulses);
    termination = OQTA_range_decoder(coder, OQTA_FrameTermination_CDF);
    if (termination != kMoreFrames) OQTA_range_coder_check_after_decoding(coder);
    // Tested before the visit, so a damaged frame isn't reported, though the frames before it
    // already were. `primary_bytes` is then left as it was.
    if (coder.error) return -1;
    visit(parameters);
  }
  OQTA_range_coder_get_length(coder, primary_bytes);
  return termination;
}

}  // namespace

int OQTA_SDK_Get_Encoder_Size(int32_t* size) {
  *size = sizeof(EncoderState);
  return 0;
}

int OQTA_SDK_InitEncoder(void* state, OQTA_SDK_EncControlStruct* control) {
  // The block must be aligned for EncoderState and as large as OQTA_SDK_Get_Encoder_Size says. The
  // query afterwards fills `control` with the state's initial settings, so a caller can change
  // just what it needs.
  OQTA_init_encoder_FIX(*new (state) EncoderState);
  return OQTA_SDK_QueryEncoder(state, control);
}

int OQTA_SDK_QueryEncoder(const void* state, OQTA_SDK_EncControlStruct* control) {
  const auto& encoder = *static_cast<const EncoderState*>(state);
  control->API_sampleRate = encoder.api_rate;
  control->maxInternalSampleRate = encoder.max_khz * 1000;
  control->packetSize = encoder.api_rate * encoder.packet_ms / 1000;
  control->bitRate = encoder.target_rate;
  control->packetLossPercentage = encoder.loss_percentage;
  control->complexity = encoder.settings.complexity;
  control->useInBandFEC = encoder.inband_fec;
  control->useDTX = encoder.dtx;
  return 0;
}

int OQTA_SDK_Encode(void* state, const OQTA_SDK_EncControlStruct* control, const int16_t* samples,
                    int sample_count, uint8_t* output, int16_t* bytes, int16_t* dtx_refresh) {
  auto& encoder = *static_cast<EncoderState*>(state);
  // Read before it is cleared: `bytes` carries the room in and the size out, and the early returns
  // below then report 0 bytes.
  const int capacity = *bytes;
  *bytes = 0;
  *dtx_refresh = 0;
  const int rate = control->API_sampleRate;
  if (!Contains(kApiRates, rate) || !IsInternalRate(control->maxInternalSampleRate))
    return kEncoderInvalidRate;
  encoder.api_rate = rate;
  encoder.max_khz = control->maxInternalSampleRate / 1000;
  encoder.inband_fec = control->useInBandFEC;
  // Input comes in whole blocks of 10 ms: at 16000 Hz 320 samples pass, while 100 leave a
  // remainder of 10000 and fail. 0 samples pass and just apply the settings.
  if (sample_count < 0 || 100 * sample_count % rate != 0) return kEncoderInputInvalid;

  const int packet_ms = static_cast<int>(int64_t{control->packetSize} * 1000 / rate);
  int result = OQTA_control_encoder_FIX(encoder, packet_ms, std::clamp(control->bitRate, 5000, 100000),
                                        control->packetLossPercentage, control->useDTX, control->complexity,
                                        control->complexity <= 0 ? control->lowComplexityWarping : 1);
  if (result != 0) return result;
  // At most one packet's worth per call, which is why the loop below needs to give room for bytes
  // just once.
  if (int64_t{1000} * sample_count > int64_t{encoder.packet_ms} * rate) return kEncoderInputInvalid;

  std::span<const int16_t> input(samples, sample_count);
  SuperWidebandDetector& detector = encoder.bandwidth_detector;
  // The detector listens only at an effective 24000 Hz and until either flag is set. It gets the
  // samples at the API's rate, before any resampling.
  if (std::min(rate, encoder.max_khz * 1000) == 24000 && !detector.super_wideband_detected &&
      !detector.wideband_detected) {
    OQTA_detect_SWB_input(detector, input);
  }
  int written = 0;
  while (!input.empty()) {
    input = input.subspan(BufferInput(encoder, input));
    if (encoder.input_fill < encoder.frame_length) break;
    // A call completes one packet at most, so only one of its frames yields bytes.
    int frame_bytes = written == 0 ? capacity : 0;
    bool refresh = false;
    const int frame_result = OQTA_encode_frame_FIX(encoder, output, &frame_bytes, &refresh);
    // The first error is kept, but the loop goes on, so the rest of the input is still consumed.
    if (result == 0) result = frame_result;
    written = std::max(written, frame_bytes);
    if (refresh) *dtx_refresh = 1;
    encoder.input_fill = 0;
    encoder.controlled_since_last_payload = false;
  }
  *bytes = static_cast<int16_t>(encoder.dtx && encoder.in_dtx ? 0 : written);
  return result;
}

int OQTA_SDK_PrimaryLength(const void* state) {
  return static_cast<const EncoderState*>(state)->primary_bytes;
}

// Writes min_khz alone; max_khz is taken from the control struct by OQTA_SDK_Encode.
void OQTA_SDK_FixInternalRate(void* state, int khz) { static_cast<EncoderState*>(state)->min_khz = khz; }

int OQTA_SDK_Get_Decoder_Size(int32_t* size) {
  *size = sizeof(DecoderState);
  return 0;
}

int OQTA_SDK_InitDecoder(void* state) { return OQTA_init_decoder(*new (state) DecoderState); }

int OQTA_SDK_Decode(void* state, OQTA_SDK_DecControlStruct* control, int lost, const uint8_t* payload,
                    int bytes, int16_t* output, int16_t* sample_count) {
  auto& decoder = *static_cast<DecoderState*>(state);
  *sample_count = 0;
  const int api_rate = control->API_sampleRate;
  if (api_rate < 8000 || api_rate > 48000) return kDecoderInvalidRate;

  int result = 0;
  // A new payload starts here, and its size is checked just this once. One that is too large is
  // handled as a lost frame, so the caller still gets 20 ms of output next to the error code.
  if (!decoder.more_internal_frames) {
    decoder.frames_decoded = 0;
    if (!lost && bytes > kMaxRangeCodedBytes) {
      lost = 1;
      result = kDecoderPayloadTooLarge;
    }
  }
  std::array<int16_t, kMaxFrameLength> frame;
  int used_bytes = 0;
  const std::span<const uint8_t> data =
      lost ? std::span<const uint8_t>() : std::span(payload, std::max(bytes, 0));
  result += OQTA_decode_frame(decoder, frame.data(), data, lost != 0, &used_bytes);
  if (used_bytes > 0) FollowPacket(decoder);

  const int internal_rate = decoder.khz * 1000;
  // Set up again only when a rate changes or the marker is 0, so that at steady rates the filter's
  // memory runs on from frame to frame.
  if (decoder.resampler.marker == 0 || decoder.resampled_rate != internal_rate ||
      decoder.previous_api_rate != api_rate) {
    OQTA_resampler_init(decoder.resampler, internal_rate, api_rate);
    decoder.resampled_rate = internal_rate;
    decoder.previous_api_rate = api_rate;
  }
  OQTA_resampler(decoder.resampler, output, std::span(frame).first(decoder.frame_length));
  *sample_count = static_cast<int16_t>(api_rate / 50);

  control->frameSize = api_rate / 50;
  control->framesPerPacket = decoder.frames_in_packet;
  control->inBandFECOffset = decoder.inband_fec_offset;
  control->moreInternalDecoderFrames = decoder.more_internal_frames;
  return result;
}

void OQTA_SDK_search_for_LBRR(const uint8_t* payload, int bytes, int offset, uint8_t* lbrr,
                              int16_t* lbrr_bytes) {
  *lbrr_bytes = 0;
  if (offset < 1 || offset > 2 || bytes <= 0) return;
  const std::span<const uint8_t> data(payload, bytes);
  PacketContext context;
  int primary_bytes = 0;
  const int termination = WalkPacket(data, context, &primary_bytes, [](const FrameParameters&) {});
  if (termination != (offset == 1 ? kRedundancyOfPrevious : kRedundancyOfSecondPrevious)) return;
  // The copy runs from the end of the primary part to the end of the payload: with 70 of 100 bytes
  // primary, 30 are copied. `lbrr` needs room for as many as `bytes`.
  const auto copy = data.subspan(primary_bytes);
  std::copy(copy.begin(), copy.end(), lbrr);
  *lbrr_bytes = static_cast<int16_t>(copy.size());
}

void OQTA_SDK_get_TOC(const uint8_t* payload, int bytes, OQTA_SDK_TOC_struct* toc) {
  *toc = {};
  PacketContext context;
  int primary_bytes = 0;
  const int termination = WalkPacket({payload, static_cast<size_t>(std::max(bytes, 0))}, context,
                                     &primary_bytes, [toc](const FrameParameters& parameters) {
                                       toc->vadFlags[toc->framesInPacket] = parameters.voice_active;
                                       toc->sigtypeFlags[toc->framesInPacket] = parameters.signal_type;
                                       ++toc->framesInPacket;
                                     });
  // Frames ahead of the damaged one have already left their flags, so the record is wiped before
  // it is marked.
  if (termination < 0) {
    *toc = {};
    toc->corrupt = 1;
    return;
  }
  toc->fs_kHz = context.khz;
  // Relies on the order of the terminations: both kinds of redundancy come after kMoreFrames.
  toc->inbandLBRR = termination > kMoreFrames;
}

const char* OQTA_SDK_get_version() { return "1.0.8"; }

}  // namespace oqta
