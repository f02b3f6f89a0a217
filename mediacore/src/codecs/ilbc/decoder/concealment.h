#pragma once

#include "codecs/ilbc/arithmetic.h"

namespace ilbc {

// For a `lost` frame it makes the excitation: the pitch of the one before, mixed with noise. Of a good frame
// it keeps the excitation and the last filter, which the record's last_filter gives for concealed ones.
void VrtcIlbcfix_DoThePlc(IlbcDecoderRecord& record, bool lost, Samples excitation, const Filter& filter);

// The lag at which the last `length` samples repeat best, of `count` lags from `first_lag` on.
int VrtcIlbcfix_XcorrCoef(ConstSamples samples, int length, int first_lag, int count);

}  // namespace ilbc
