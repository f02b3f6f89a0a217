#include "objc/events/event_values.h"

namespace vocta::rtc {

VoctaRtcStats* totalsOf(const RtcStats& stats) {
  VoctaRtcStats* const object = [[VoctaRtcStats new] autorelease];
  object.duration = stats.duration;
  object.txBytes = stats.txBytes;
  object.rxBytes = stats.rxBytes;
  object.users = stats.users;
  return object;
}

VoctaRtcStats* objectOf(const RtcStats& stats) {
  VoctaRtcStats* const object = totalsOf(stats);
  object.txAudioKBitrate = stats.txAudioKBitrate;
  object.rxAudioKBitrate = stats.rxAudioKBitrate;
  object.txVideoKBitrate = stats.txVideoKBitrate;
  object.rxVideoKBitrate = stats.rxVideoKBitrate;
  return object;
}

VoctaRtcLocalVideoStats* objectOf(const LocalVideoStats& stats) {
  VoctaRtcLocalVideoStats* const object = [[VoctaRtcLocalVideoStats new] autorelease];
  object.sentBitrate = stats.sentBitrate;
  object.sentFrameRate = stats.sentFrameRate;
  return object;
}

VoctaRtcRemoteVideoStats* objectOf(const RemoteVideoStats& stats) {
  VoctaRtcRemoteVideoStats* const object = [[VoctaRtcRemoteVideoStats new] autorelease];
  object.uid = stats.uid;
  object.delay = stats.delay;
  object.width = stats.width;
  object.height = stats.height;
  object.receivedBitrate = stats.receivedBitrate;
  object.receivedFrameRate = stats.receivedFrameRate;
  object.rxStreamType = stats.rxStreamType;
  return object;
}

NSArray* objectOf(std::span<const AudioVolumeInfo> speakers) {
  NSMutableArray* const list = [NSMutableArray arrayWithCapacity:speakers.size()];
  for (const AudioVolumeInfo& speaker : speakers) {
    VoctaRtcAudioVolumeInfo* const object = [[VoctaRtcAudioVolumeInfo new] autorelease];
    object.uid = speaker.uid;
    object.volume = speaker.volume;
    [list addObject:object];
  }
  return list;
}

}  // namespace vocta::rtc
