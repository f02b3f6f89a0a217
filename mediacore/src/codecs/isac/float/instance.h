/*
 * Holds what one codec instance needs to send and receive: an encoder and a decoder for each band,
 * the estimate of the link, the rate model, and the settings that its two methods turn into byte
 * limits for the encoders.
 */
#pragma once

#include <random>

#include "codecs/isac/float/band_decoders.h"
#include "codecs/isac/float/bandwidth_estimator.h"
#include "codecs/isac/float/encoder/lower_band_encoder.h"
#include "codecs/isac/float/encoder/upper_band_encoder.h"
#include "codecs/isac/float/isac_interface.h"
#include "codecs/isac/float/rate_control.h"

struct IsacInstance : isac::InstanceStatus {
  using QmfState = std::array<int32_t, 6>;

  void SetBandwidth(int khz);
  void UpdatePayloadSizeLimit();

  struct {
    IsacLowerBandEncoder encoder;
    IsacLowerBandDecoder decoder;
  } lowerBand;
  struct {
    IsacUpperBandEncoder encoder;
    IsacUpperBandDecoder decoder;
  } upperBand;
  IsacBandwidthEstimator bandwidthEstimator;
  IsacRateModel rateModel;
  double maxDelayMs = 10;
  int32_t bottleneckBps = isac::kMaxSuperWidebandRate;  // in instantaneous mode
  QmfState analysisState1 = {};
  QmfState analysisState2 = {};
  QmfState synthesisState1 = {};
  QmfState synthesisState2 = {};
  int bandwidthKHz = 8;
  int encoderRateKHz = 16;  // 32 for an input of 48
  int decoderRateKHz = 16;
  int16_t upperBandRampCount = 0;  // packets until a new 12 kHz band has faded in
  // Bounds the bytes for each 30 ms, while payloadCapBytes bounds a packet of either length. A
  // limit of 32000 bit/s is 120 here.
  int rateCapBytesPer30Ms = 200;
  int payloadCapBytes = 400;
  uint16_t inputRateHz = 16000;
  std::array<int16_t, 6> resamplerHistory = {};
  std::minstd_rand fillerSource;
};
