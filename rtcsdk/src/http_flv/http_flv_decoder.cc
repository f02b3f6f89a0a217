#include "http_flv/http_flv_decoder.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "common/clock.h"
#include "common/log.h"
#include "context/call_context.h"
#include "protocol/link_packet.h"

namespace vocta::rtc {
namespace {

constexpr size_t kFrameReservation = 512'000;

constexpr size_t kTagHeaderSize = 11;
enum TagType { kAudioTag = 8, kVideoTag = 9 };
constexpr int kConfiguration = 0;  // the packet type of both that comes before the frames

// Video data: codec, packet type, three bytes of time, then the packet.
constexpr size_t kVideoHeaderSize = 5;
enum VideoPacketType { kParameterSets = kConfiguration, kUnits = 1 };
constexpr size_t kUnitLengthSize = 4;
constexpr int kKeyFrameUnit = 5;

// Audio data: codec in the upper half of the first byte, packet type, then the frame.
constexpr size_t kAudioHeaderSize = 2;
constexpr int kAac = 10;
constexpr uint32_t kPacketSamples = 960;  // that each packet stands for
constexpr uint32_t kPacketMs = 20;

uint32_t bigEndian(std::span<const uint8_t> bytes) {
  uint32_t value = 0;
  for (const uint8_t byte : bytes) value = value << 8 | byte;
  return value;
}

int typeOf(std::span<const uint8_t> tag) { return tag[0] & 0x1f; }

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
  m_newestFrame = {};
  m_dueMs = 0;
  m_leftOver = 0;
  m_isDry = false;
  m_dryMs = 0;
  m_videoFrames = 0;
  m_audioFormat = {};
  m_hasRefusedAudio = false;
  m_audioPackets = 0;
  m_audioAhead = 0;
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
  // Where more time has passed, this thread has paused, and the stream may have gone on.
  constexpr uint64_t kLongestPassMs = 50;
  const uint64_t nowMs = steadyMs();
  if (m_isDry) m_dryMs += std::min(nowMs - m_lastPassMs, kLongestPassMs);
  m_lastPassMs = nowMs;
  const bool hasNewBytes = m_stream->size() != m_leftOver;

  std::span<const uint8_t> rest = *m_stream;
  Result result = kConsumed;
  while (result == kConsumed && !(m_next == kTag && rest.empty())) {
    size_t size = next().size;
    if (m_next == kTag && size <= rest.size()) size += bigEndian(rest.subspan(1, 3));
    result = size <= rest.size() ? take(rest.first(size)) : kIncomplete;
    if (result == kConsumed) rest = rest.subspan(size);
  }
  if (hasNewBytes && result != kConsumed && m_next != kTag) {
    log(kLogError, "[HTTP_FLV] flv: proxy %s failed. ret=%d", next().name, result);
  }
  m_stream->erase(m_stream->begin(), m_stream->end() - static_cast<ptrdiff_t>(rest.size()));
  m_leftOver = rest.size();
  m_isDry = result != kEarly;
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
  if (m_next == kTag) {
    if (!isDue(item)) return kEarly;
    takeTag(item);
  }
  m_next = next().successor;
  return kConsumed;
}

// Frames follow each other as the stream's clock says: the player can't hold a whole recording, nor what a
// live server sends at first.
bool HttpFlvDecoder::isDue(std::span<const uint8_t> tag) {
  constexpr int64_t kLongestPauseMs = 10'000;  // else the stream's clock was set, or this machine has slept
  constexpr int64_t kLongestLeadMs = 2000;     // of one kind over the other, else each has its own clock
  // After a longer stall of the stream all is played that much later, and what comes meanwhile bridges the
  // next one. Where only this thread has paused, all is there, and the player catches up.
  constexpr uint64_t kLongestLagMs = 200;

  const int type = typeOf(tag);
  const bool isFrame = (type == kAudioTag || type == kVideoTag) && tag.size() > kTagHeaderSize + 1 &&
                       tag[kTagHeaderSize + 1] != kConfiguration;
  if (!isFrame) return true;
  const uint32_t timeMs = bigEndian(tag.subspan(4, 3)) | uint32_t{tag[7]} << 24;
  const int64_t sinceNewestMs = static_cast<int32_t>(timeMs - m_newestFrame.timeMs);
  const bool isOtherKind = m_newestFrame.type && type != m_newestFrame.type;
  if (isOtherKind && sinceNewestMs < 0) {  // the newer kind sets the pace
    m_dueMs = m_newestFrame.dueMs + sinceNewestMs;
    return true;
  }
  const bool isOneClock = std::abs(sinceNewestMs) < (isOtherKind ? kLongestLeadMs : kLongestPauseMs);
  uint64_t dueMs = m_newestFrame.dueMs + (isOneClock ? sinceNewestMs : 0);
  const uint64_t nowMs = steadyMs();
  const bool isLate = dueMs + kLongestLagMs < nowMs;
  if (!isLate) m_dryMs = 0;
  if (isLate && (m_dryMs > kLongestLagMs || dueMs + kLongestPauseMs < nowMs)) dueMs = nowMs;
  if (dueMs > nowMs) return false;
  m_newestFrame = {type, timeMs, dueMs};
  m_dueMs = dueMs;
  return true;
}

void HttpFlvDecoder::takeTag(std::span<const uint8_t> tag) {
  const int type = typeOf(tag);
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

// Takes the first parameter set of each kind. Nothing behind them is needed.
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
  packet.uid = kPlayedStreamUid;
  packet.isPlayedStream = true;
  packet.frameNumber = m_videoFrames;
  packet.framePackets = 1;
  packet.codec = kH264;
  packet.flags = isKeyFrame ? kFlags | kKeyFrameFlag : kFlags;

  // The payload begins with an RTP header and the kind of the frame.
  std::string& payload = packet.payload;
  payload.reserve(kHeaderSize + m_units.size());
  putBigEndian<uint16_t>(payload, 0x80ff);
  putBigEndian(payload, m_videoFrames);
  putBigEndian(payload, static_cast<uint32_t>(m_dueMs * kClockPerMs));
  putBigEndian<uint32_t>(payload, 0);
  putBigEndian<uint8_t>(payload, isKeyFrame ? 3 : 2);
  payload += m_units;
  packet.length = static_cast<uint32_t>(payload.size());
  m_units.clear();

  ++m_videoFrames;
  if (MediaEngineControl* engine = m_context.mediaEngine()) engine->onVideoPacket(packet);
}

// --- Audio

void HttpFlvDecoder::takeAudio(std::span<const uint8_t> data) {
  if (data.size() < kAudioHeaderSize || data[0] >> 4 != kAac) return refuseAudio("audio data is not aac");
  const std::span<const uint8_t> packet = data.subspan(kAudioHeaderSize);
  if (data[1] == kConfiguration) {
    takeAudioFormat(packet);
  } else if (m_audioFormat.payload != 0) {
    takeAudioFrame(packet);
  }
}

// Logs a reason only once for each stream.
void HttpFlvDecoder::refuseAudio(const char* reason) {
  if (!std::exchange(m_hasRefusedAudio, true)) log(kLogError, "[HTTP-FLV] %s", reason);
}

void HttpFlvDecoder::takeAudioFormat(std::span<const uint8_t> config) {
  constexpr int kSampleRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                  22050, 16000, 12000, 11025, 8000,  7350};
  constexpr uint32_t kLowComplexity = 2;
  constexpr uint32_t kSpectralReplication = 5;  // both are low complexity with something on top
  constexpr uint32_t kParametricStereo = 29;
  constexpr int kMaxSampleRate = 48000;  // else frames would be shorter than packets
  constexpr uint8_t kMono = 75;
  constexpr uint8_t kStereo = 74;

  const uint32_t bits = config.size() < 2 ? 0 : bigEndian(config.first(2));
  const uint32_t type = bits >> 11;
  const uint32_t rateIndex = bits >> 7 & 15;
  const uint32_t channels = bits >> 3 & 15;
  const bool isKnown = type == kLowComplexity || type == kSpectralReplication || type == kParametricStereo;
  if (!isKnown || rateIndex >= std::size(kSampleRates) || kSampleRates[rateIndex] > kMaxSampleRate ||
      channels < 1 || channels > 2) {
    m_audioFormat.payload = 0;
    return refuseAudio("this kind of aac can't be played");
  }
  m_audioFormat = {.payload = channels == 1 ? kMono : kStereo,
                   .channels = static_cast<uint8_t>(channels),
                   .rateIndex = static_cast<uint8_t>(rateIndex),
                   .sampleRate = kSampleRates[rateIndex]};
  m_audioAhead = 0;
}

void HttpFlvDecoder::takeAudioFrame(std::span<const uint8_t> frame) {
  constexpr size_t kMaxSize = 8184;  // that the header can tell
  if (frame.size() > kMaxSize) return;
  constexpr int64_t kFrameSamples = 1024;
  constexpr int64_t kPacketRate = 48000;
  const int64_t packetDuration = kPacketSamples * m_audioFormat.sampleRate;
  sendAudio(m_audioFormat.channels == 0 ? "" : adtsHeader(frame.size()), frame);
  // Packets without a frame make up for what frames last longer than packets, as speakers send them.
  m_audioAhead += kFrameSamples * kPacketRate - packetDuration;
  for (; m_audioAhead >= packetDuration; m_audioAhead -= packetDuration) sendAudio("", {});
  log(kLogDebug, "[HTTP_FLV] flv: audio data");
}

// Tells the player what to decode.
std::string HttpFlvDecoder::adtsHeader(size_t frameSize) const {
  constexpr uint64_t kStart = 0xfff1;
  constexpr uint64_t kLowComplexity = 1;
  constexpr uint64_t kVariableRate = 0x7ff;
  constexpr size_t kSize = 7;
  const uint64_t bits = kStart << 40 | kLowComplexity << 38 | uint64_t{m_audioFormat.rateIndex} << 34 |
                        uint64_t{m_audioFormat.channels} << 30 | (kSize + frameSize) << 13 |
                        kVariableRate << 2;
  std::string header;
  putBigEndian(header, bits);
  return header.substr(sizeof bits - kSize);
}

void HttpFlvDecoder::sendAudio(std::string_view header, std::span<const uint8_t> frame) {
  constexpr std::string_view kVoicePacketHeader = "\x30\x30\x10";  // of a packet with one frame
  // The player may still know the stream before this one, and takes what is older for late.
  if (!m_audioPackets) m_audioPackets = static_cast<uint32_t>(steadyMs() / kPacketMs);
  AudioLinkPacket packet;
  packet.uid = kPlayedStreamUid;
  packet.isPlayedStream = true;
  // Repeated numbers would mean silence, in which the jitter buffer doesn't keep its delay.
  packet.seq = static_cast<uint16_t>(m_audioPackets);
  packet.timestamp = m_audioPackets * kPacketSamples;
  packet.payloadType = m_audioFormat.payload;
  packet.payload = kVoicePacketHeader;
  packet.payload.append(header);
  packet.payload.append(frame.begin(), frame.end());
  packet.length = static_cast<uint32_t>(packet.payload.size());

  ++m_audioPackets;
  if (MediaEngineControl* engine = m_context.mediaEngine()) engine->onAudioPacket(packet);
}

}  // namespace vocta::rtc
