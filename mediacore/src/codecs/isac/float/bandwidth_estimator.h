// Two ends steer each other's rate. Each measures, from when packets arrive, the bottleneck and the jitter of
// the path towards it and sends them back as an index; the indices it receives are its own limits.
//
// Rates are in bit/s and times in samples at 16 kHz, unless they say ms. A sampling rate is 16 or 32 (kHz).
#pragma once

#include <cstdint>

#include "codecs/isac/format/fields.h"

// The values given are those for 16 kHz.
struct IsacBandwidthEstimator {
  // The path towards us.
  int32_t prevFrameMs = 60;
  int32_t prevSeqNumber = 0;
  uint32_t prevSendTs = 0;
  uint32_t prevArrivalTs = 0;
  float prevRecRate = 1;
  uint32_t lastUpdateTs = 0;
  uint32_t lastReductionTs = 0;
  int32_t updateCount = -9;  // the first packets only set the times
  int32_t recBw = 20000;
  float recHeaderRate = 280000.0f / 60;
  float recBwInv = 1 / (20000 + recHeaderRate);
  float recBwAvg = 20000 + recHeaderRate;
  float recBwAvgQ = 20000;  // what the far end has made of our indices
  float recJitter = 10;     // ms, as are the next four
  float recJitterShort = 0;
  float recJitterShortAbs = 5;
  float recMaxDelay = 10;
  float recMaxDelayAvgQ = 10;
  int32_t packetsSinceUpdate = 0;
  int32_t waitPackets = 0;  // until the estimate moves again after a sudden delay
  uint32_t senderTs = 0;    // in the caller's clock
  uint32_t receiverTs = 0;
  uint16_t lateCount = 0;  // late packets in a row
  float lateSum = 0;
  int16_t lateWait = 0;

  // The path away from us.
  float sendBwAvg = 20000;
  float sendMaxDelayAvg = 10;
};

namespace isac {

struct DownlinkReport {
  int16_t bandwidth_index = 0;  // at 16 kHz with 12 added for the jitter bit
  int16_t jitter_bit = 0;
};

}  // namespace isac

void VrtcIsac_InitBandwidthEstimator(IsacBandwidthEstimator& estimator, int encoder_khz, int decoder_khz);

// These return 0 or a negated error. The times of the first are at the decoder's rate.
int VrtcIsac_EstimateBandwidth(IsacBandwidthEstimator& estimator, IsacBitStream& packet,
                               isac::Arrival arrival, int encoder_khz, int decoder_khz);
int VrtcIsac_UpdateBandwidthEstimator(IsacBandwidthEstimator& estimator, const isac::Arrival& arrival,
                                      int frame_ms);
int VrtcIsac_UpdateUplinkBwImpl(IsacBandwidthEstimator& estimator, int index, int encoder_khz);
int VrtcIsac_UpdateUplinkJitter(IsacBandwidthEstimator& estimator, int jitter_index);

// To be called once for each packet sent, since it assumes that the far end gets the report.
isac::DownlinkReport VrtcIsac_GetDownlinkBwJitIndexImpl(IsacBandwidthEstimator& estimator, int decoder_khz);

// Bandwidths are 10000 to 56000 bit/s, and delays 5 to 25 ms.
int32_t VrtcIsac_GetDownlinkBandwidth(const IsacBandwidthEstimator& estimator);
int32_t VrtcIsac_GetDownlinkMaxDelay(const IsacBandwidthEstimator& estimator);
int32_t VrtcIsac_GetUplinkBandwidth(const IsacBandwidthEstimator& estimator);
int32_t VrtcIsac_GetUplinkMaxDelay(const IsacBandwidthEstimator& estimator);
