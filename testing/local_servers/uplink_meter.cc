#include "testing/local_servers/uplink_meter.h"

#include <algorithm>
#include <utility>

#include "common/clock.h"

namespace vocta::rtc::testing {
namespace {

using VoctaRTC::BackChannelMessage;

constexpr int64_t kTicksPerMs = 90;

UplinkMeter::Datagram datagramOf(const BackChannelMessage& message) {
  const auto byte = [](int value) { return static_cast<uint8_t>(value); };
  UplinkMeter::Datagram datagram = {byte(message.marker), byte(message.marker >> 8), message.type,
                                    byte(message.length), byte(message.length >> 8)};
  datagram.insert(datagram.end(), message.payload.begin(), message.payload.end());
  return datagram;
}

}  // namespace

std::vector<UplinkMeter::Datagram> UplinkMeter::add(const VosVideoPacket& packet) {
  std::vector<Datagram> datagrams;
  for (auto report : {&UplinkMeter::reportPicture, &UplinkMeter::reportNetwork}) {
    if (auto datagram = (this->*report)(packet)) datagrams.push_back(std::move(*datagram));
  }
  return datagrams;
}

std::optional<UplinkMeter::Datagram> UplinkMeter::reportNetwork(const VosVideoPacket& packet) {
  const uint64_t nowMs = steadyMs();
  m_senderMs += nowMs - std::exchange(m_arrivalMs, nowMs);  // it may have wrapped during a pause
  m_senderMs += static_cast<int16_t>(packet.senderClock - static_cast<uint16_t>(m_senderMs));
  const int ahead = m_packets ? static_cast<int16_t>(packet.seq - m_highestSeq) : 1;
  if (ahead > 0) {
    m_highestSeq = packet.seq;
    m_packets += ahead;
    m_missing += ahead - 1;
  } else if (m_missing > 0) {
    --m_missing;  // it was overtaken
  }

  VoctaRTC::RecvPacketInfo info;
  info.seq = packet.seq;
  info.timestamp = static_cast<uint32_t>(m_senderMs * kTicksPerMs);
  const auto arrival = static_cast<int64_t>(nowMs) * kTicksPerMs;
  const auto rate = m_rate.BandwidthEstimation(info, packet.payload.size(), arrival);
  if (!rate) return std::nullopt;
  const VoctaRTC::NetworkReport report{
      .bandwidth_kbps = static_cast<uint16_t>(std::min<int64_t>(rate->bits_per_second / 1000, UINT16_MAX)),
      .loss = static_cast<double>(m_missing) / m_packets,
      .rate_deviation_percent = rate->rate_deviation_percent,
      .delay_trend_ms = rate->delay_trend_ms};
  m_packets = 1;  // the newest, which the next gap is counted from
  m_missing = 0;
  return datagramOf(
      BackChannelMessage::Of(VoctaRTC::kNetworkReportMessage | BackChannelMessage::kFlag, report.Write()));
}

// Each frame of the large stream that is whole makes a report, in which those before it that weren't count as
// bad.
std::optional<UplinkMeter::Datagram> UplinkMeter::reportPicture(const VosVideoPacket& packet) {
  if (packet.info.streamType() != 0) return std::nullopt;
  if (m_frameNumber != packet.info.frameNumber) m_framePackets = 0;
  m_frameNumber = packet.info.frameNumber;
  if (++m_framePackets != packet.info.framePackets) return std::nullopt;
  m_pictures.ReportUpTo(m_frameNumber);
  m_pictures.SetStatus(m_frameNumber, true);
  const auto report = m_pictures.TakeReport();
  return report ? std::optional(datagramOf(*report)) : std::nullopt;
}

}  // namespace vocta::rtc::testing
