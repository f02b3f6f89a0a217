// The engine's records as the application's objects, which the autorelease pool holds.
#pragma once

#import <VoctaRtcEngineKit/VoctaRtcValues.h>

#include <span>

#include "rtc/rtc_engine_event_handler.h"

namespace vocta::rtc {

// Leaves out the rates.
VoctaRtcStats* totalsOf(const RtcStats& stats);
VoctaRtcStats* objectOf(const RtcStats& stats);
VoctaRtcLocalVideoStats* objectOf(const LocalVideoStats& stats);
VoctaRtcRemoteVideoStats* objectOf(const RemoteVideoStats& stats);
NSArray* objectOf(std::span<const AudioVolumeInfo> speakers);

}  // namespace vocta::rtc
