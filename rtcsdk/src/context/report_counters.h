#pragma once

#include <cstddef>

// What the quality report counts. Each counter has a slot in the array that `ICallManager::reportCounters`
// lends: whoever measures something writes it there, and orvex/counter_tables.cc has the id under which it is
// sent. Rates are per second; times "per 50" are for fifty packets or frames.
namespace vocta::rtc::counter {

enum Slot : size_t {
  // 0 and 1 are the media engine's `incidents`; 11 and 12 are nobody's.
  kAudioStalls = 2,
  kProcessingBalance,  // from here to kHowlingState, and kEchoMetric2 and 3: see `media::ChatEngineEventData`
  kEchoDelayMs,
  kEchoMetric0,
  kEchoMetric1,
  kProcessedLoudness,
  kCapturedLoudness,
  kPlayedLoudness,
  kHowlingState,
  kCaptureCallRate = 13,
  kPlayoutCallRate,
  kSilentFrameRate,
  kOutputRouting,
  kMagicId,
  kAudioSentKbps,
  kAudioReceivedKbps,
  kAudioPayloadType,
  kVideoCodec,
  kFramesPerPacket,
  kInterleavesPerPacket,
  kLongestAudioGapMs,  // between two packets from the media engine
  kLongestVideoGapMs,
  kCaptureMsPer50,
  kPlayoutMsPer50,
  kVideoEncodeMsPer50,
  kVideoDecodeMsPer50,
  kSentAudioHookMsPer50,  // in the encryption, or the application's observer
  kReceivedAudioHookMsPer50,
  kSentVideoHookMsPer50,
  kReceivedVideoHookMsPer50,
  kEchoMetric2,
  kEchoMetric3,
  kIsVideoEncodedByHardware,
  kLastCode,  // of an error or a warning
  kUnmeasured38,
  kMutes,  // the sum of 1 own voice, 2 the others' voices, 4 own video, 8 the others' video
  kAppCpu,
  kTotalCpu,
  kUnmeasured42,
  kUnmeasured43,
  kLongestCommandWaitMs,  // this and the next three are the worst since the last report
  kLongestCallbackWaitMs,
  kGatewayRttMs,
  kPublicAddressRttMs,
  kAudioEncoderMsPer50,
  kAudioDecoderMsPer50,
  kAudioMsPer50,  // in this library
  kVideoMsPer50,
  kClientRole,
  kSentKbps,
  kReceivedKbps,
  kSentKbytes,
  kReceivedKbytes,
  kSentPacketRate,
  kReceivedPacketRate,
  kDirectLinkKbps,
  kDirectLinkDelayMs,
  kPeerMessagesSentKbps,
  kPeerMessagesReceivedKbps,
  kReportKbps,
  kRemoteUsers,
  kNetworkType,
  kUnmeasured66,
  kUnmeasured67,
  kRecordCallbackRate,
  kPlayoutCallbackRate,
  kEncodedAudioFrameRate,
  kEncodedAudioPacketRate,
  kMissingRedundantFrames,  // from here to kDecodeCallWithOutputRate: as in `RemoteAudioStat`
  kDistinctPacketRate,
  kInsertedPacketRate,
  kLatePacketRate,
  kDecodeCallRate,
  kDecodeCallWithOutputRate,
  kDeliveredAudioPacketRate,  // to the media engine
  kCaptureWidth,
  kCaptureHeight,
  kCapturedFrameRate,
  kEncoderInputFrameRate,
  kEncodedFrameRate,
  kFailedEncodeRate,
  kSkippedFrameRate,
  kSmallStreamKbps,
  kSmallStreamFrameRate,
  kSmallStreamPacketRate,
  kLargeStreamKbps,
  kLargeStreamFrameRate,
  kLargeStreamPacketRate,
  kRemoteVideoPacketRate,
  kFailedDecodeRate,
  kRenderInputFrameRate = 95,  // 94 is nobody's
  kRenderedFrameRate,
  kAudioPacketRate,
  kAudioFrameRate,
  kSilentPacketRate,
  kReceivedAudioPacketRate,
  kUnsentAudioPackets,
  kDroppedAudioPackets,
  kVideoPacketRate,
  kReceivedVideoPacketRate,
  kUnsentVideoPackets,
  kDroppedVideoPackets,
  kSlots,
};

}  // namespace vocta::rtc::counter
