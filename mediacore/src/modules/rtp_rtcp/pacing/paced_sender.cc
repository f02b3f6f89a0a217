#include "modules/rtp_rtcp/pacing/paced_sender.h"

#include <algorithm>

#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kNsPerMs = 1'000'000;
constexpr int64_t kStepMs = 5;
constexpr int64_t kMaxStepMs = 30;
constexpr int64_t kMaxDebtMs = 100;
// After this long a packet goes even without budget.
constexpr int64_t kMaxSilenceNs = 31 * kNsPerMs;

}  // namespace

namespace paced_sender {

void PacketList::push_back(const Packet& packet) {
  if (sequence_numbers_.insert(packet.sequence_number).second) packets_.push_back(packet);
}

void PacketList::pop_front() {
  sequence_numbers_.erase(packets_.front().sequence_number);
  packets_.pop_front();
}

void Budget::Increase(int64_t elapsed_ms) {
  bytes_remaining = std::min<int64_t>(bytes_remaining, 0) + target_kbps * elapsed_ms / 8;
}

void Budget::Use(int32_t bytes) {
  bytes_remaining = std::max(bytes_remaining - bytes, -kMaxDebtMs * target_kbps / 8);
}

}  // namespace paced_sender

PacedSender::PacedSender(Callback* callback, int32_t target_kbps, float pace_multiplier)
    : callback_(*callback), pace_multiplier_(pace_multiplier), last_process_ns_(TickTime::QueryOsForTicks()) {
  UpdateBitrate(target_kbps, 0, 0);
  IncreaseBudgets(kStepMs);
}

void PacedSender::SetStatus(bool enable) {
  std::scoped_lock hold(lock_);
  enabled_ = enable;
}

bool PacedSender::Enabled() const {
  std::scoped_lock hold(lock_);
  return enabled_;
}

void PacedSender::Pause() {
  std::scoped_lock hold(lock_);
  paused_ = true;
}

void PacedSender::Resume() {
  std::scoped_lock hold(lock_);
  paused_ = false;
}

void PacedSender::UpdateBitrate(int32_t target_kbps, int32_t max_padding_kbps, int32_t pad_up_to_kbps) {
  std::scoped_lock hold(lock_);
  media_budget_.target_kbps = static_cast<int64_t>(static_cast<float>(target_kbps) * pace_multiplier_);
  padding_budget_.target_kbps = max_padding_kbps;
  pad_up_to_budget_.target_kbps = pad_up_to_kbps;
}

bool PacedSender::SendPacket(Priority priority, uint32_t ssrc, uint16_t sequence_number,
                             int64_t capture_time_ms, int32_t bytes) {
  std::scoped_lock hold(lock_);
  if (!enabled_) return true;
  if (capture_time_ms < 0) capture_time_ms = TickTime::Milliseconds();
  paced_sender::PacketList& list = priority == kHighPriority  ? high_
                                   : priority == kLowPriority ? low_
                                                              : normal_;
  list.push_back({ssrc, sequence_number, capture_time_ms, bytes});
  return false;
}

int32_t PacedSender::QueueInMs() const {
  std::scoped_lock hold(lock_);
  const int64_t now = TickTime::Milliseconds();
  int64_t oldest = now;
  for (const paced_sender::PacketList* list : {&high_, &normal_, &low_}) {
    if (!list->empty()) oldest = std::min(oldest, list->front().capture_time_ms);
  }
  return static_cast<int32_t>(now - oldest);
}

int32_t PacedSender::TimeUntilNextProcess() {
  std::scoped_lock hold(lock_);
  const int64_t elapsed_ms = (TickTime::QueryOsForTicks() - last_process_ns_) / kNsPerMs;
  return static_cast<int32_t>(std::clamp<int64_t>(kStepMs - elapsed_ms, 0, kStepMs));
}

int32_t PacedSender::Process() {
  const int64_t now = TickTime::QueryOsForTicks();
  std::unique_lock hold(lock_);
  const int64_t elapsed_ms = (now - last_process_ns_) / kNsPerMs;
  last_process_ns_ = now;
  if (!enabled_ || paused_) return 0;
  if (elapsed_ms > 0) IncreaseBudgets(std::min(elapsed_ms, kMaxStepMs));
  while (paced_sender::PacketList* const list = NextList()) {
    if (!SendFront(*list, hold)) return 0;
  }
  if (high_.empty() && normal_.empty() && low_.empty()) SendPadding(hold);
  return 0;
}

void PacedSender::IncreaseBudgets(int64_t elapsed_ms) {
  for (auto* budget : {&media_budget_, &padding_budget_, &pad_up_to_budget_}) budget->Increase(elapsed_ms);
}

paced_sender::PacketList* PacedSender::NextList() {
  const bool has_budget = media_budget_.bytes_remaining > 0;
  if (!has_budget && TickTime::QueryOsForTicks() - last_send_ns_ < kMaxSilenceNs) return nullptr;
  if (!high_.empty()) return &high_;
  if (!normal_.empty()) return &normal_;
  return has_budget && !low_.empty() ? &low_ : nullptr;
}

bool PacedSender::SendFront(paced_sender::PacketList& list, std::unique_lock<std::mutex>& hold) {
  const paced_sender::Packet packet = list.front();
  media_budget_.Use(packet.bytes);
  pad_up_to_budget_.Use(packet.bytes);
  last_send_ns_ = TickTime::QueryOsForTicks();
  hold.unlock();
  const bool sent = callback_.TimeToSendPacket(packet.ssrc, packet.sequence_number, packet.capture_time_ms);
  hold.lock();
  if (sent) list.pop_front();
  return sent;
}

void PacedSender::SendPadding(std::unique_lock<std::mutex>& hold) {
  const int64_t wanted = std::min(padding_budget_.bytes_remaining, pad_up_to_budget_.bytes_remaining);
  if (wanted <= 0) return;
  hold.unlock();
  const int32_t sent = callback_.TimeToSendPadding(static_cast<int32_t>(wanted));
  hold.lock();
  for (auto* budget : {&media_budget_, &padding_budget_, &pad_up_to_budget_}) budget->Use(sent);
}

}  // namespace VoctaRTC
