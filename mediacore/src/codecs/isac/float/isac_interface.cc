// An instance's life and settings. Packets are made in sending.cc and taken apart in receiving.cc.
#include "codecs/isac/float/isac_interface.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "codecs/isac/float/instance.h"

using namespace isac;

namespace {

constexpr int kMinCapBytes = 120;

int MaxPayloadCap(const IsacInstance& codec) { return codec.encoderRateKHz == 16 ? 400 : kMaxPayloadBytes; }

// Picks the widest band of the rate, 8 or 16 kHz, and drops any caps the caller had set. The band
// is written directly, not through SetBandwidth, so the upper encoder isn't resumed here;
// InitEncoders sets it up afresh at the higher rate.
void UseDefaultsOfRate(IsacInstance& codec) {
  codec.bandwidthKHz = codec.encoderRateKHz / 2;
  codec.payloadCapBytes = MaxPayloadCap(codec);
  codec.rateCapBytesPer30Ms = codec.encoderRateKHz == 16 ? 200 : kMaxPayloadBytes;
  codec.UpdatePayloadSizeLimit();
}

// The band and the limits come first, because the upper encoder is initialised for the band chosen
// there. At 16 kHz the state of the upper band is left alone; a later rise passes through here
// again by way of SwitchUp.
void InitEncoders(IsacInstance& codec) {
  UseDefaultsOfRate(codec);
  EncoderInitLb(codec.lowerBand.encoder, codec.codingMode, codec.encoderRateKHz);
  if (codec.encoderRateKHz == 16) return;
  codec.analysisState1 = codec.analysisState2 = {};
  EncoderInitUb(codec.upperBand.encoder, codec.bandwidthKHz);
}

void InitUpperBandDecoder(IsacInstance& codec) {
  codec.synthesisState1 = codec.synthesisState2 = {};
  codec.upperBand.decoder = {};
}

// The lower band's encoder isn't initialised again, only its settings change. In instantaneous
// mode it takes the whole rate, up to kMaxRate, and frames of 30 ms. In the adaptive mode, or with
// a rate below kMinRate, both stay as they are.
void SwitchDown(IsacInstance& codec) {
  UseDefaultsOfRate(codec);
  if (codec.codingMode != kInstantaneous || codec.bottleneckBps < kMinRate) return;
  codec.lowerBand.encoder.bottleneck = std::min(codec.bottleneckBps, kMaxRate);
  codec.lowerBand.encoder.nextFrameSamples = kFrameLength;
}

// Unlike a step down, this starts both encoders anew. The rates are set after that, and a band
// whose share isn't a valid band rate keeps the one it has.
void SwitchUp(IsacInstance& codec) {
  InitEncoders(codec);
  const std::optional<RateAllocation> rates = VrtcIsac_RateAllocation(codec.bottleneckBps);
  if (codec.codingMode != kInstantaneous || !rates) return;
  if (IsBandRate(rates->lower)) codec.lowerBand.encoder.bottleneck = rates->lower;
  if (IsBandRate(rates->upper)) codec.upperBand.encoder.bottleneck = rates->upper;
}

// The three pieces meet at their borders: 200 bytes leave 180 for the lower band, 250 leave 200 by
// either formula. The smallest cap, 120, leaves 100, and the largest, 600, leaves 480.
int LowerBandShare(int bytes) {
  if (bytes > 250) return 4 * bytes / 5;
  return bytes > 200 ? 2 * bytes / 5 + 100 : bytes - 20;
}

}  // namespace

// The upper encoder is resumed only when it was idle, that is at 8 kHz. Between 12 and 16 kHz it
// goes on with what it has gathered. The limits are worked out last because they depend on the new
// bandwidth.
void IsacInstance::SetBandwidth(int khz) {
  if (khz == bandwidthKHz) return;
  if (bandwidthKHz == 8) ResumeUb(upperBand.encoder, khz, lowerBand.encoder.gatheredSamples);
  bandwidthKHz = khz;
  UpdatePayloadSizeLimit();
}

void IsacInstance::UpdatePayloadSizeLimit() {
  const int cap30 = std::min(payloadCapBytes, rateCapBytesPer30Ms);
  if (bandwidthKHz == 8) {
    lowerBand.encoder.limit30 = cap30;
    // A packet of 60 ms may use the rate of two halves but still not exceed the payload cap: with
    // 120 bytes per 30 ms and a cap of 200, the limit is 200, not 240.
    lowerBand.encoder.limit60 = std::min(payloadCapBytes, 2 * rateCapBytesPer30Ms);
  } else {
    lowerBand.encoder.limit30 = LowerBandShare(cap30);
    // The upper encoder gets the limit of the whole packet, not the remainder, as it counts the
    // bytes already used by the lower band.
    upperBand.encoder.maxPayloadBytes = cap30;
  }
}

int16_t VrtcIsac_Create(IsacInstance** instance) {
  if (instance == nullptr) return -1;
  *instance = new (std::nothrow) IsacInstance;
  return *instance != nullptr ? 0 : -1;
}

int16_t VrtcIsac_Free(IsacInstance* instance) {
  delete instance;
  return 0;
}

int16_t VrtcIsac_AssignSize(int* size) {
  *size = sizeof(IsacInstance);
  return 0;
}

// Constructs the instance in place, so the memory must hold at least the size that
// VrtcIsac_AssignSize gives.
int16_t VrtcIsac_Assign(IsacInstance** instance, void* memory) {
  if (memory == nullptr) return -1;
  *instance = new (memory) IsacInstance;
  return 0;
}

// The mode is checked before anything changes, so a refused call leaves the instance as it was
// apart from the error code. A successful one also forgets what the bandwidth estimator had learnt
// from received packets.
int16_t VrtcIsac_EncoderInit(IsacInstance* codec, int16_t coding_mode) {
  if (coding_mode != kChannelAdaptive && coding_mode != kInstantaneous)
    return codec->Fail(kDisallowedCodingMode);
  codec->bottleneckBps = kMaxSuperWidebandRate;
  codec->codingMode = coding_mode;
  VrtcIsac_InitBandwidthEstimator(codec->bandwidthEstimator, codec->encoderRateKHz, codec->decoderRateKHz);
  VrtcIsac_InitRateModel(codec->rateModel);
  codec->maxDelayMs = 10;
  InitEncoders(*codec);
  codec->resamplerHistory = {};
  codec->initFlags |= kEncoderInitialised;
  return 0;
}

int16_t VrtcIsac_DecoderInit(IsacInstance* codec) {
  codec->lowerBand.decoder = {};
  if (codec->decoderRateKHz == 32) InitUpperBandDecoder(*codec);
  // The estimator serves both directions. Once the encoder is initialised, resetting it here would
  // throw away the rate from which the encoder works.
  if (!codec->Has(kEncoderInitialised)) {
    VrtcIsac_InitBandwidthEstimator(codec->bandwidthEstimator, codec->encoderRateKHz, codec->decoderRateKHz);
  }
  codec->initFlags |= kDecoderInitialised;
  codec->upperBandRampCount = 0;
  return 0;
}

// 48000 counts as 32 inside, so a change between 32000 and 48000 alters only inputRateHz. Before
// initialisation just the bandwidth follows the rate; VrtcIsac_EncoderInit does the rest.
int16_t VrtcIsac_SetEncSampRate(IsacInstance* codec, uint16_t hz) {
  if (hz != 16000 && hz != 32000 && hz != 48000) return codec->Fail(kUnsupportedSamplingRate);
  const int old_khz = std::exchange(codec->encoderRateKHz, hz == 16000 ? 16 : 32);
  codec->inputRateHz = hz;
  if (!codec->Has(kEncoderInitialised)) {
    codec->bandwidthKHz = codec->encoderRateKHz / 2;
  } else if (codec->encoderRateKHz < old_khz) {
    SwitchDown(*codec);
  } else if (codec->encoderRateKHz > old_khz) {
    SwitchUp(*codec);
  }
  return 0;
}

int16_t VrtcIsac_SetDecSampRate(IsacInstance* codec, uint16_t hz) {
  if (hz != 16000 && hz != 32000) return codec->Fail(kUnsupportedSamplingRate);
  // Only a rise needs this: it clears what the synthesis filters and the upper decoder kept from
  // before a time at 16 kHz.
  if (hz / 1000 > codec->decoderRateKHz) InitUpperBandDecoder(*codec);
  codec->decoderRateKHz = hz / 1000;
  return 0;
}

uint16_t VrtcIsac_EncSampRate(const IsacInstance* codec) { return codec->inputRateHz; }
uint16_t VrtcIsac_DecSampRate(const IsacInstance* codec) { return codec->decoderRateKHz * 1000; }
int16_t VrtcIsac_GetErrorCode(const IsacInstance* codec) { return codec->errorCode; }
void VrtcIsac_version(char* text) { std::strcpy(text, "4.3.0"); }

int16_t VrtcIsac_Control(IsacInstance* codec, int32_t bottleneck, int16_t frame_ms) {
  if (codec->codingMode == kChannelAdaptive) return codec->Fail(kModeMismatch);
  if (!codec->Has(kEncoderInitialised)) return codec->Fail(kEncoderNotInitialised);
  // At 16 kHz the rate is cut to kMaxRate first, so that no part of it is allotted to an upper
  // band that the input doesn't have.
  const std::optional<RateAllocation> rates =
      VrtcIsac_RateAllocation(codec->encoderRateKHz == 16 ? std::min(bottleneck, kMaxRate) : bottleneck);
  if (!rates) return -1;
  const bool has_upper_band = rates->bandwidth_khz > 8;
  if (has_upper_band && frame_ms != 30) return codec->Fail(kDisallowedFrameSize);

  if (!IsBandRate(rates->lower)) return codec->Fail(kDisallowedBottleneck);
  codec->lowerBand.encoder.bottleneck = rates->lower;
  if (!IsFrameSize(frame_ms)) return codec->Fail(kDisallowedFrameSize);
  codec->lowerBand.encoder.nextFrameSamples = kSamplesPerMs * frame_ms;
  if (has_upper_band) {
    if (!IsBandRate(rates->upper)) return codec->Fail(kDisallowedBottleneck);
    codec->upperBand.encoder.bottleneck = rates->upper;
  }
  codec->SetBandwidth(rates->bandwidth_khz);
  // The rate is kept as it was asked for, not as cut for 16 kHz, so a later SwitchUp shares out
  // the whole of it.
  codec->bottleneckBps = bottleneck;
  return 0;
}

int16_t VrtcIsac_ControlBwe(IsacInstance* codec, int32_t bottleneck, int16_t frame_ms,
                            int16_t enforce_frame_size) {
  if (!codec->Has(kEncoderInitialised)) return codec->Fail(kEncoderNotInitialised);
  if (codec->codingMode != kChannelAdaptive) return codec->Fail(kModeMismatch);
  if (codec->encoderRateKHz == 32 && frame_ms != 30) return -1;
  codec->lowerBand.encoder.enforceFrameSize = enforce_frame_size != 0;
  if (bottleneck != 0) {
    const std::optional<RateAllocation> rates = VrtcIsac_RateAllocation(bottleneck);
    if (!rates) return -1;
    // Puts the given rate in place of the estimate, which packets then move on from.
    codec->bandwidthEstimator.sendBwAvg = static_cast<float>(bottleneck);
    codec->SetBandwidth(rates->bandwidth_khz);
  }
  if (frame_ms == 0) return 0;
  if (!IsFrameSize(frame_ms)) return codec->Fail(kDisallowedFrameSize);
  codec->lowerBand.encoder.nextFrameSamples = kSamplesPerMs * frame_ms;
  return 0;
}

int16_t VrtcIsac_SetMaxPayloadSize(IsacInstance* codec, int16_t bytes) {
  if (!codec->Has(kEncoderInitialised)) return codec->Fail(kEncoderNotInitialised);
  codec->payloadCapBytes = std::clamp<int>(bytes, kMinCapBytes, MaxPayloadCap(*codec));
  codec->UpdatePayloadSizeLimit();
  // A value brought into range still takes effect: 100 sets 120 and returns -1.
  return codec->payloadCapBytes == bytes ? 0 : -1;
}

int16_t VrtcIsac_SetMaxRate(IsacInstance* codec, int32_t rate) {
  if (!codec->Has(kEncoderInitialised)) return codec->Fail(kEncoderNotInitialised);
  const int32_t highest = codec->encoderRateKHz == 16 ? 53400 : 160266;  // the last that gives 600 bytes
  const int32_t allowed = std::clamp(rate, 32000, highest);
  // 30 ms are 3/100 of a second and a byte is 8 bits, hence 3/800, rounded down: 53400 gives 200.
  // The product is at most 480798, far from overflowing.
  codec->rateCapBytesPer30Ms = allowed * 3 / 800;
  codec->UpdatePayloadSizeLimit();
  return allowed == rate ? 0 : -1;
}

int16_t VrtcIsac_GetNewFrameLen(const IsacInstance* codec) {
  // The encoder counts at 16 kHz, so its 480 samples are 1440 at 48 kHz.
  return static_cast<int16_t>(codec->lowerBand.encoder.nextFrameSamples * (codec->inputRateHz / 16000));
}

// Rates in the gaps are lowered to the last useful one: 36000 becomes 32000 and 47000 becomes
// 45000, while 38000 and 50000, where wider bands begin, stay.
int16_t VrtcIsac_GetUplinkBw(const IsacInstance* codec, int32_t* bottleneck) {
  int32_t rate = codec->codingMode == kChannelAdaptive
                     ? static_cast<int32_t>(codec->bandwidthEstimator.sendBwAvg)
                     : codec->bottleneckBps;
  // Short of the next bandwidth, more rate isn't used.
  if (rate > 32000 && rate < 38000) rate = 32000;
  if (rate > 45000 && rate < 50000) rate = 45000;
  *bottleneck = std::min(rate, kMaxSuperWidebandRate);
  return 0;
}

int16_t VrtcIsac_GetDownLinkBwIndex(IsacInstance* codec, int16_t* bandwidth_index, int16_t* jitter_bit) {
  if (!codec->Has(kDecoderInitialised)) return codec->Fail(kEncoderNotInitialised);
  const DownlinkReport report =
      VrtcIsac_GetDownlinkBwJitIndexImpl(codec->bandwidthEstimator, codec->decoderRateKHz);
  *bandwidth_index = report.bandwidth_index;
  *jitter_bit = report.jitter_bit;
  return 0;
}

int16_t VrtcIsac_UpdateUplinkBw(IsacInstance* codec, int16_t bandwidth_index) {
  if (!codec->Has(kEncoderInitialised)) return codec->Fail(kEncoderNotInitialised);
  return codec->Report(
      VrtcIsac_UpdateUplinkBwImpl(codec->bandwidthEstimator, bandwidth_index, codec->encoderRateKHz));
}
