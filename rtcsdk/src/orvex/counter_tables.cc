#include "orvex/counter_tables.h"

#include <algorithm>

namespace vocta::rtc {
namespace {

constexpr CounterReportRow kCounterReportTable[] = {
    {counter::kAudioStalls, 3, 0},
    {counter::kProcessingBalance, 4, 0},
    {counter::kEchoDelayMs, 5, 20},
    {counter::kEchoMetric0, 6, 20},
    {counter::kEchoMetric1, 7, 20},
    {counter::kProcessedLoudness, 8, 20},
    {counter::kHowlingState, 9, 20},
    {counter::kLongestAudioGapMs, 10, 20},
    {counter::kLongestVideoGapMs, 11, 40},
    {counter::kCaptureCallRate, 12, 0},
    {counter::kPlayoutCallRate, 13, 0},
    {counter::kSilentFrameRate, 14, 0},
    {counter::kOutputRouting, 15, 30},
    {counter::kMagicId, 16, 20},
    {counter::kLastCode, 18, 0},
    {counter::kAudioSentKbps, 19, 0},
    {counter::kAudioReceivedKbps, 20, 0},
    {counter::kAudioPayloadType, 21, 0},
    {counter::kFramesPerPacket, 22, 20},
    {counter::kInterleavesPerPacket, 23, 20},
    {counter::kUnmeasured38, 24, 0},
    {counter::kMutes, 25, 0},
    {counter::kAppCpu, 26, 0},
    {counter::kTotalCpu, 27, 20},
    {counter::kUnmeasured42, 30, 20},
    {counter::kUnmeasured43, 31, 0},
    {counter::kLongestCommandWaitMs, 32, 20},
    {counter::kLongestCallbackWaitMs, 33, 20},
    {counter::kGatewayRttMs, 34, 20},
    {counter::kPublicAddressRttMs, 35, 20},
    {counter::kSentKbps, 36, 0},
    {counter::kReceivedKbps, 37, 0},
    {counter::kSentKbytes, 38, 10},
    {counter::kReceivedKbytes, 39, 10},
    {counter::kSentPacketRate, 40, 0},
    {counter::kReceivedPacketRate, 41, 0},
    {counter::kDirectLinkKbps, 43, 10},
    {counter::kDirectLinkDelayMs, 44, 10},
    {counter::kNetworkType, 45, 0},
    {counter::kPeerMessagesSentKbps, 46, 10},
    {counter::kPeerMessagesReceivedKbps, 47, 10},
    {counter::kReportKbps, 48, 10},
    {counter::kRemoteUsers, 49, 10},
    {counter::kEncodedAudioFrameRate, 52, 30},
    {counter::kMissingRedundantFrames, 54, 30},
    {counter::kInsertedPacketRate, 56, 30},
    {counter::kLatePacketRate, 57, 30},
    {counter::kDecodeCallWithOutputRate, 59, 30},
    {counter::kCaptureWidth, 60, 20},
    {counter::kCaptureHeight, 61, 20},
    {counter::kCapturedFrameRate, 62, 20},
    {counter::kEncoderInputFrameRate, 63, 20},
    {counter::kEncodedFrameRate, 64, 20},
    {counter::kFailedEncodeRate, 65, 20},
    {counter::kSkippedFrameRate, 66, 20},
    {counter::kSmallStreamKbps, 67, 30},
    {counter::kLargeStreamKbps, 70, 30},
    {counter::kRemoteVideoPacketRate, 73, 20},
    {counter::kRenderInputFrameRate, 76, 0},
    {counter::kRenderedFrameRate, 77, 0},
    {counter::kAudioPacketRate, 78, 30},
    {counter::kSilentPacketRate, 79, 20},
    {counter::kReceivedAudioPacketRate, 80, 30},
    {counter::kVideoPacketRate, 81, 30},
    {counter::kReceivedVideoPacketRate, 82, 30},
    {counter::kVideoEncodeMsPer50, 101, 20},
    {counter::kVideoDecodeMsPer50, 102, 20},
    {counter::kAudioFrameRate, 103, 30},
    {counter::kDeliveredAudioPacketRate, 104, 30},
    {counter::kAudioEncoderMsPer50, 105, 30},
    {counter::kAudioDecoderMsPer50, 106, 30},
    {counter::kAudioMsPer50, 107, 30},
    {counter::kVideoMsPer50, 108, 30},
    {counter::kEchoMetric2, 117, 30},
    {counter::kEchoMetric3, 118, 30},
    {counter::kUnmeasured66, 119, 30},
    {counter::kUnmeasured67, 120, 30},
    {counter::kVideoCodec, 121, 30},
    {counter::kSentAudioHookMsPer50, 126, 20},
    {counter::kReceivedAudioHookMsPer50, 127, 20},
    {counter::kSentVideoHookMsPer50, 128, 20},
    {counter::kReceivedVideoHookMsPer50, 129, 20},
    {counter::kUnsentAudioPackets, 130, 20},
    {counter::kDroppedAudioPackets, 131, 20},
    {counter::kUnsentVideoPackets, 132, 20},
    {counter::kDroppedVideoPackets, 133, 20},
    {counter::kClientRole, 134, 10},
    {counter::kIsVideoEncodedByHardware, 146, 10},
    {counter::kCapturedLoudness, 147, 20},
    {counter::kPlayedLoudness, 148, 20},
};

struct ReportLevelRow {
  int32_t id;
  int32_t level;
};
// All other ids have level 0.
constexpr ReportLevelRow kReportLevelTable[] = {
    {109, 20}, {122, 20}, {125, 20}, {200, 20}, {201, 20}, {203, 20}, {204, 20}, {110, 30},
    {123, 30}, {124, 30}, {202, 30}, {205, 30}, {206, 30}, {111, 40}, {112, 40},
};

}  // namespace

std::span<const CounterReportRow> counterReportTable() { return kCounterReportTable; }

int32_t reportLevelOf(int32_t id) {
  const auto row = std::ranges::find(kReportLevelTable, id, &ReportLevelRow::id);
  return row == std::end(kReportLevelTable) ? 0 : row->level;
}

}  // namespace vocta::rtc
