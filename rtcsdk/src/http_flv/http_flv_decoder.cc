#include "http_flv/http_flv_decoder.h"

#include <algorithm>
#include <string_view>

#include "common/clock.h"
#include "common/log.h"
#include "context/call_context.h"
#include "protocol/link_packet.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kStreamUid = 1;
constexpr int kPlayoutDelayMs = 2000;
constexpr size_t kFrameReservation = 512'000;

constexpr size_t kTagHeaderSize = 11;
enum TagType { kAudioTag = 8, kVideoTag = 9 };

// Video data: codec, packet type, three bytes of time, then the packet.
constexpr size_t kVideoHeaderSize = 5;
enum VideoPacketType { kParameterSets = 0, kUnits = 1 };
constexpr size_t kUnitLengthSize = 4;
constexpr int kKeyFrameUnit = 5;

// Audio data: codec in the upper half of the first byte, packet type, then the frame.
constexpr size_t kAudioHeaderSize = 2;
constexpr int kAac = 10;

uint32_t bigEndian(std::span<const uint8_t> bytes) {
  uint32_t value = 0;
  for (const uint8_t byte : bytes) value = value << 8 | byte;
  return value;
}

template <class T>
void putBigEndian(std::string& to, T value) {
  for (int shift = 8 * sizeof(T) - 8; shift >= 0; shift -= 8) to += static_cast<char>(value >> shift);
}

}  // namespace

HttpFlvDecoder::HttpFlvDecoder(CallContext& context) : m_context(context) {
  m_units.reserve(kFrameReservation);
}

void HttpFlvDecoder::reset() {
  m_stream = nullptr;
  m_next = kFileHeader;
  m_videoFrames = 0;
  m_audioPackets = 0;
  m_units.clear();
}

const HttpFlvDecoder::Item& HttpFlvDecoder::next() const {
  static constexpr Item kItems[] = {
      {9, "flv header", kFirstTagSize},
      {4, "flv header pps", kTag},
      {kTagHeaderSize, "tag", kTagSize},
      {4, "tag header pps", kTag},
  };
  return kItems[m_next];
}

HttpFlvDecoder::Result HttpFlvDecoder::decode() {
  std::span<const uint8_t> rest = *m_stream;
  Result result = kConsumed;
  while (result == kConsumed && !(m_next == kTag && rest.empty())) {
    size_t size = next().size;
    if (m_next == kTag && size <= rest.size()) size += bigEndian(rest.subspan(1, 3));
    result = size <= rest.size() ? take(rest.first(size)) : kIncomplete;
    if (result == kConsumed) rest = rest.subspan(size);
  }
  if (result != kConsumed && m_next != kTag) {
    log(kLogError, "[HTTP_FLV] flv: proxy %s failed. ret=%d", next().name, result);
  }
  m_stream->erase(m_stream->begin(), m_stream->end() - static_cast<ptrdiff_t>(rest.size()));
  return result;
}

HttpFlvDecoder::Result HttpFlvDecoder::take(std::span<const uint8_t> item) {
  constexpr std::string_view kSignature = "FLV";
  if (m_next == kFileHeader) {
    if (!std::equal(kSignature.begin(), kSignature.end(), item.begin())) {
      log(kLogWarning, "[HTTP-FLV] flv header must start with FLV. ret=%d", kNotFlv);
      return kNotFlv;
    }
    log(kLogDebug, "[HTTP_FLV] flv: proxy drop flv header.");
  }
  if (m_next == kTag) takeTag(item);
  m_next = next().successor;
  return kConsumed;
}

void HttpFlvDecoder::takeTag(std::span<const uint8_t> tag) {
  const int type = tag[0] & 0x1f;
  const std::span<const uint8_t> data = tag.subspan(kTagHeaderSize);
  if (data.empty()) return;
  if (type == kVideoTag) takeVideo(data);
  if (type == kAudioTag) takeAudio(data);
}

// --- Video

void HttpFlvDecoder::takeVideo(std::span<const uint8_t> data) {
  const int packetType = data.size() > 1 ? data[1] : kUnits;
  switch (packetType) {
    case kParameterSets:
      return collectParameterSets(data);
    case kUnits:
      return collectUnits(data);
    default:
      if (m_units.empty()) sendFrame(false);
  }
}

// One of each kind. Nothing behind them is needed.
void HttpFlvDecoder::collectParameterSets(std::span<const uint8_t> data) {
  constexpr size_t kSpsAt = 13;
  constexpr size_t kSizesAndCounts = 16;
  const size_t size = data.size();
  const size_t spsSize = size < kSpsAt ? 0 : bigEndian(data.subspan(kSpsAt - 2, 2));
  if (size < spsSize + kSizesAndCounts) {
    log(kLogError, "[HTTP-FLV] SPS parse error: data length %zu, parser length %zu", size,
        spsSize + kSizesAndCounts);
    return;
  }
  const size_t ppsAt = spsSize + kSizesAndCounts;
  const size_t ppsSize = bigEndian(data.subspan(ppsAt - 2, 2));
  if (size < ppsAt + ppsSize) {
    log(kLogError, "[HTTP-FLV] SPS/PPS parse error: data length %zu, parser length %zu", size,
        ppsAt + ppsSize);
    return;
  }
  m_units.clear();
  collectUnit(data.subspan(kSpsAt, spsSize));
  collectUnit(data.subspan(ppsAt, ppsSize));
}

// A frame whose lengths don't add up is dropped whole; parameter sets stay for the next one.
void HttpFlvDecoder::collectUnits(std::span<const uint8_t> data) {
  const size_t before = m_units.size();
  bool isKeyFrame = false;
  size_t position = kVideoHeaderSize;
  do {
    const size_t unitAt = position + kUnitLengthSize;
    const size_t size = unitAt < data.size() ? bigEndian(data.subspan(position, kUnitLengthSize)) : 0;
    position = unitAt + size;
    if (!size || position > data.size()) {
      const auto byte = [size](int shift) { return static_cast<unsigned>(size >> shift & 0xff); };
      log(kLogError,
          "[HTTP-FLV] I/P/B parse error: data length %zu, parser length %zu, data:[%02X][%02X][%02X][%02X]",
          data.size(), position, byte(24), byte(16), byte(8), byte(0));
      m_units.resize(before);
      return;
    }
    const std::span<const uint8_t> unit = data.subspan(unitAt, size);
    isKeyFrame |= (unit[0] & 0x1f) == kKeyFrameUnit;
    collectUnit(unit);
  } while (position < data.size());
  sendFrame(isKeyFrame);
}

void HttpFlvDecoder::collectUnit(std::span<const uint8_t> unit) {
  constexpr uint32_t kStartCode = 1;
  putBigEndian(m_units, kStartCode);
  m_units.append(unit.begin(), unit.end());
}

void HttpFlvDecoder::sendFrame(bool isKeyFrame) {
  constexpr size_t kHeaderSize = 13;
  constexpr uint32_t kClockPerMs = 90;
  constexpr uint8_t kH264 = 2;
  constexpr uint8_t kFlags = 0x20;
  constexpr uint8_t kKeyFrameFlag = 0x80;

  VideoLinkPacket packet;
  packet.uid = kStreamUid;
  packet.frameNumber = m_videoFrames;
  packet.framePackets = 1;
  packet.codec = kH264;
  packet.flags = isKeyFrame ? kFlags | kKeyFrameFlag : kFlags;

  // An RTP header, and the kind of the frame.
  std::string& payload = packet.payload;
  payload.reserve(kHeaderSize + m_units.size());
  putBigEndian<uint16_t>(payload, 0x80ff);
  putBigEndian(payload, m_videoFrames);
  putBigEndian(payload, static_cast<uint32_t>(wallClockMs() * kClockPerMs));
  putBigEndian<uint32_t>(payload, 0);
  putBigEndian<uint8_t>(payload, isKeyFrame ? 3 : 2);
  payload += m_units;
  packet.length = static_cast<uint32_t>(payload.size());
  m_units.clear();

  if (!m_videoFrames++) delayPlayout();
  if (MediaEngineControl* engine = m_context.mediaEngine()) engine->onVideoPacket(packet);
}

// --- Audio

void HttpFlvDecoder::takeAudio(std::span<const uint8_t> data) {
  if (data.size() < kAudioHeaderSize || data[0] >> 4 != kAac) {
    log(kLogError, "[HTTP-FLV] audio data is not aac");
    return;
  }
  sendAudio(data.subspan(kAudioHeaderSize));
  // A packet stands for 960 samples, but a frame has 1024: every 16th packet goes without one, as speakers
  // send them.
  constexpr uint32_t kPeriod = 16;
  if (m_audioPackets % kPeriod == kPeriod - 1) sendAudio({});
  log(kLogDebug, "[HTTP_FLV] flv: audio data");
}

void HttpFlvDecoder::sendAudio(std::span<const uint8_t> frame) {
  constexpr std::string_view kVoicePacketHeader = "\x30\x30\x10";  // of a packet with one frame
  constexpr uint8_t kAacPayload = 77;
  constexpr uint32_t kTimestampStep = 960;
  AudioLinkPacket packet;
  packet.uid = kStreamUid;
  // Repeated numbers would mean silence, in which the jitter buffer doesn't keep its delay.
  packet.seq = static_cast<uint16_t>(m_audioPackets);
  packet.timestamp = m_audioPackets * kTimestampStep;
  packet.payloadType = kAacPayload;
  packet.payload = kVoicePacketHeader;
  packet.payload.append(frame.begin(), frame.end());
  packet.length = static_cast<uint32_t>(packet.payload.size());

  if (!m_audioPackets++) delayPlayout();
  if (MediaEngineControl* engine = m_context.mediaEngine()) engine->onAudioPacket(packet);
}

// Streams arrive in bursts.
void HttpFlvDecoder::delayPlayout() {
  AudioCodecSettings settings;
  settings.minPlayoutDelayMs = kPlayoutDelayMs;
  if (MediaEngineControl* engine = m_context.mediaEngine()) engine->setAudioCodec(settings);
}

}  // namespace vocta::rtc
