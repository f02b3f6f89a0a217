#include "modules/audio_coding/receiver/nack.h"

#include <algorithm>

#include "system_wrappers/modular_order.h"

namespace VoctaRTC::acm2 {

std::unique_ptr<Nack> Nack::Create(int32_t threshold_packets) {
  return std::unique_ptr<Nack>(new Nack(threshold_packets));
}

void Nack::UpdateSampleRate(int32_t hz) { sample_rate_khz_ = hz / 1000; }

bool Nack::IsMissing(uint16_t sequence_number, uint16_t last_received) const {
  return IsNewer<uint16_t>(last_received - threshold_packets_, sequence_number);
}

// Returns a negative number when the packet's time has passed.
int32_t Nack::TimeToPlay(uint32_t timestamp) const {
  return static_cast<int32_t>(timestamp - last_decoded_.timestamp) / sample_rate_khz_;
}

void Nack::UpdateLastReceivedPacket(uint16_t sequence_number, uint32_t timestamp) {
  const PacketTime received{sequence_number, timestamp};
  if (!last_received_) {
    last_received_ = received;
    if (!any_decoded_) last_decoded_ = received;
    return;
  }
  const PacketTime last = *last_received_;
  if (sequence_number == last.sequence_number) return;
  std::erase_if(elements_, [&](const Element& it) { return it.sequence_number == sequence_number; });
  if (!IsNewer(sequence_number, last.sequence_number)) return;

  for (Element& it : elements_) it.missing = it.missing || IsMissing(it.sequence_number, sequence_number);
  const uint16_t steps = sequence_number - last.sequence_number;
  AddMissing(received, (timestamp - last.timestamp) / steps);
  last_received_ = received;
  LimitNackListSize();
}

void Nack::AddMissing(PacketTime received, uint32_t samples_per_packet) {
  const auto [last_number, last_timestamp] = *last_received_;
  const uint16_t gap = received.sequence_number - last_number - 1;
  // A jump may be a forged one: what the list can't hold isn't made.
  const auto first = static_cast<uint16_t>(gap > max_list_size_ ? gap - max_list_size_ : 0);
  for (uint16_t i = first + 1; i <= gap; ++i) {
    const uint16_t number = last_number + i;
    const uint32_t timestamp = last_timestamp + i * samples_per_packet;
    elements_.push_back(
        {number, TimeToPlay(timestamp), timestamp, IsMissing(number, received.sequence_number)});
  }
}

void Nack::UpdateLastDecodedPacket(uint16_t sequence_number, uint32_t timestamp) {
  if (!any_decoded_ || IsNewer(sequence_number, last_decoded_.sequence_number)) {
    last_decoded_ = {sequence_number, timestamp};
    std::erase_if(elements_,
                  [&](const Element& it) { return !IsNewer(it.sequence_number, sequence_number); });
    for (Element& it : elements_) it.time_to_play_ms = TimeToPlay(it.estimated_timestamp);
  } else {
    // The same packet plays on.
    const auto due =
        std::ranges::find_if(elements_, [](const Element& it) { return it.time_to_play_ms > 10; });
    elements_.erase(elements_.begin(), due);
    for (Element& it : elements_) it.time_to_play_ms -= 10;
    last_decoded_.timestamp += static_cast<uint32_t>(10 * sample_rate_khz_);
  }
  any_decoded_ = true;
}

void Nack::Reset() {
  elements_.clear();
  sample_rate_khz_ = 48;
  last_received_.reset();
  last_decoded_ = {};
  any_decoded_ = false;
}

int32_t Nack::SetMaxNackListSize(size_t size) {
  if (size == 0 || size > kNackListSizeLimit) return -1;
  max_list_size_ = size;
  LimitNackListSize();
  return 0;
}

void Nack::LimitNackListSize() {
  if (!last_received_) return;
  const auto limit = static_cast<uint16_t>(last_received_->sequence_number - max_list_size_ - 1);
  std::erase_if(elements_, [&](const Element& it) { return !IsNewer(it.sequence_number, limit); });
}

std::vector<uint16_t> Nack::GetNackList(int32_t round_trip_ms) const {
  std::vector<uint16_t> numbers;
  for (const Element& it : elements_) {
    if (it.missing && it.time_to_play_ms > round_trip_ms) numbers.push_back(it.sequence_number);
  }
  return numbers;
}

}  // namespace VoctaRTC::acm2
