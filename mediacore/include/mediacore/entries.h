#pragma once

#include "mediacore/i_trace_service.h"

// The functions by which the SDK reaches the media engine.
extern "C" {

// A new service, without a callback. The caller ends it with `release`.
vocta::media::ITraceService* createTraceService();
}
