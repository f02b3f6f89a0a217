#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "common/formats/packet.h"
#include "network/timer.h"

namespace vocta::rtc {

class NetworkEngine;

// Sends a command without a body at once and then `repeats` times more, for receivers that would miss a
// single one.
class RepeatedPacketSender {
 public:
  using Send = std::function<void(const Packet& command)>;

  // `slot` owns the sender; it is emptied after the last repeat.
  RepeatedPacketSender(NetworkEngine& engine, std::unique_ptr<RepeatedPacketSender>& slot, int repeats,
                       uint32_t periodMs, const Packet& command, Send send);

 private:
  void onTimer();

  std::unique_ptr<RepeatedPacketSender>& m_slot;
  int m_repeatsLeft;
  const Packet m_command;
  const Send m_send;
  std::unique_ptr<Timer> m_timer;
};

}  // namespace vocta::rtc
