// Two ends steer each other's rate. Each measures, from when packets arrive, the bottleneck and the jitter of
// the path towards it and sends them back as an index of 0 to 23; the indices it receives are its own limits.
//
// Rates are in bit/s, times in samples, delays and jitter in ms.
#pragma once

#include "codecs/isac/fixed/signal/records.h"

namespace isacfix {

struct IsacFixBandwidthEstimator {
  // What depends on the size of the frames. Inverse rates include the headers and are in Q30.
  struct FrameSize {
    int ms;
    int header_rate;
    int32_t inverse_of_min;
    int32_t inverse_of_max;
  };
  static constexpr FrameSize k30Ms = {30, 9333, 55539, 25978};
  static constexpr FrameSize k60Ms = {60, 4666, 73213, 29284};

  // `reached` is set for good after about two seconds above 28000.
  struct HighSpeed {
    void Count(bool fast);

    int count = 0;
    bool reached = false;
  };

  // The path towards us.
  FrameSize frame_size = k60Ms;
  int previous_frame_ms = 60;
  uint16_t previous_sequence_number = 0;
  uint32_t previous_send_time = 0;
  uint32_t previous_arrival_time = 0;
  int32_t previous_rate = 1;
  uint32_t last_update = 0;
  uint32_t last_reduction = 0;
  int32_t update_count = -9;  // the first packets only set the times
  int32_t bottleneck = 20000;
  int32_t inverse_q30 = 43531;
  int32_t average_q5 = 789312;            // with the headers
  int32_t reported_average_q7 = 2560000;  // what the far end has made of our indices
  int32_t jitter_q15 = 327680;
  int32_t short_jitter_q13 = 0;
  int32_t short_absolute_jitter_q13 = 40960;
  int32_t max_delay_q15 = 10;
  int32_t reported_delay_q9 = 5120;
  int32_t packets_since_update = 0;
  HighSpeed receiving;
  bool waiting = false;  // after a sudden delay
  uint32_t wait_start = 0;

  // The path away from us.
  int32_t send_average_q7 = 2560000;
  int32_t send_delay_q9 = 5120;
  HighSpeed sending;
};

inline void VrtcIsacfix_InitBandwidthEstimator(IsacFixBandwidthEstimator& estimator) { estimator = {}; }

// These return 0 or a negated error.
int VrtcIsacfix_EstimateBandwidth(IsacFixBandwidthEstimator& estimator, IsacBitStream& packet,
                                  const Arrival& arrival);
int VrtcIsacfix_UpdateUplinkBwImpl(IsacFixBandwidthEstimator& estimator, const Arrival& arrival, int frame_ms,
                                   int index);
int VrtcIsacfix_UpdateUplinkBwRec(IsacFixBandwidthEstimator& estimator, int index);

// To be called once for each packet sent, since it assumes that the far end gets the index.
int16_t VrtcIsacfix_GetDownlinkBwIndexImpl(IsacFixBandwidthEstimator& estimator);

// Bandwidths are 10000 to 32000, and delays 5 to 25.
int16_t VrtcIsacfix_GetDownlinkBandwidth(const IsacFixBandwidthEstimator& estimator);
int16_t VrtcIsacfix_GetDownlinkMaxDelay(const IsacFixBandwidthEstimator& estimator);
int16_t VrtcIsacfix_GetUplinkBandwidth(const IsacFixBandwidthEstimator& estimator);
int16_t VrtcIsacfix_GetUplinkMaxDelay(const IsacFixBandwidthEstimator& estimator);

}  // namespace isacfix
