/*
 * Translates frame types between the codecs and the transport by one table, read from the top in
 * either direction. Rows without both_ways serve only the way to the transport.
 */
#include "modules/video_coding/codecs/codec_records.h"

namespace VoctaRTC {
namespace {

struct TypePair {
  VideoFrameType of_codec;
  FrameType of_transport;
  bool both_ways;
};
constexpr TypePair kTypes[] = {
    {kKeyFrame, kVideoFrameKey, true},       {kDeltaFrame, kVideoFrameDelta, true},
    {kGoldenFrame, kVideoFrameGolden, true}, {kAltRefFrame, kVideoFrameAltRef, true},
    {kSkipFrame, kFrameEmpty, false},        {kAdditionalFrame, kVideoFrameAdditional, false},
};

}  // namespace

FrameType ConvertFrameType(VideoFrameType type) {
  for (const TypePair& pair : kTypes) {
    if (pair.of_codec == type) return pair.of_transport;
  }
  return kVideoFrameDelta;
}

VideoFrameType ConvertFrameType(FrameType type) {
  for (const TypePair& pair : kTypes) {
    // kSkipFrame goes out as kFrameEmpty, but that row is passed over here, so kFrameEmpty comes
    // back as kDeltaFrame.
    if (pair.both_ways && pair.of_transport == type) return pair.of_codec;
  }
  return kDeltaFrame;
}

std::vector<VideoFrameType> ConvertFrameTypes(std::span<const FrameType> types) {
  std::vector<VideoFrameType> converted;
  for (const FrameType type : types) converted.push_back(ConvertFrameType(type));
  return converted;
}

}  // namespace VoctaRTC
