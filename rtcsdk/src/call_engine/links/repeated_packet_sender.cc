/*
 * Sends once from the constructor and then from a repeating timer; with two repeats, ticks one and
 * two send and tick three empties the slot.
 */
#include "call_engine/links/repeated_packet_sender.h"

#include "network/network_engine.h"

namespace vocta::rtc {

RepeatedPacketSender::RepeatedPacketSender(NetworkEngine& engine, std::unique_ptr<RepeatedPacketSender>& slot,
                                           int repeats, uint32_t periodMs, const Packet& command, Send send)
    : m_slot(slot),
      m_repeatsLeft(repeats),
      m_command(command.service, command.uri),
      m_send(std::move(send)),
      m_timer(engine.createTimer([this] { onTimer(); }, periodMs, true)) {
  m_send(m_command);
}

void RepeatedPacketSender::onTimer() {
  if (m_repeatsLeft-- > 0) {
    m_send(m_command);
  } else {
    // Destroys this object and its timer, so no member may be touched afterwards.
    m_slot.reset();
  }
}

}  // namespace vocta::rtc
