#include "common/formats/packet.h"

#include "common/log.h"

namespace vocta::rtc {

std::span<const uint8_t> Packer::finish() {
  m_data[0] = static_cast<uint8_t>(m_position);
  m_data[1] = static_cast<uint8_t>(m_position >> 8);
  return message();
}

bool Packer::grow(size_t size) {
  constexpr size_t kGrowth = 4;
  const size_t needed = m_position + size;
  if (m_failed || needed > kMaxFrameSize) {
    m_failed = true;
    return false;
  }
  size_t capacity = m_capacity;
  while (capacity < needed) capacity *= kGrowth;
  capacity = std::min(capacity, kMaxFrameSize);  // `reserve` asks no more while there is room
  const bool wasInline = m_large.empty();
  m_large.resize(capacity);
  if (wasInline) std::copy_n(m_inline.data(), m_position, m_large.data());
  m_data = m_large.data();
  m_capacity = capacity;
  return true;
}

bool Unpacker::checkHeader(uint16_t& service, uint16_t& uri) {
  if (size() < kFrameHeaderSize) {
    log(kLogError, "incomplete packet: length=%d", static_cast<int>(size()));
    return false;
  }
  const size_t length = read<uint16_t>();
  get(service);
  get(uri);
  if (size() < length) {
    log(kLogError, "packet length is too small: expected=%d actual=%d", static_cast<int>(length),
        static_cast<int>(size()));
    return false;
  }
  m_position = sizeof(uint16_t);
  return true;
}

void PacketDispatcher::dispatch(const SocketAddress& sender, Unpacker& unpacker, uint16_t service,
                                uint16_t uri, uint8_t context) const {
  const auto handler = m_handlers.find(uri);
  if (handler == m_handlers.end()) {
    log(kLogWarning, "unrecognized uri %d", uri);
    return;
  }
  if (!handler->second(unpacker, sender, context)) {
    log(kLogWarning, "malformed message %d/%d, %d bytes", service, uri, static_cast<int>(unpacker.size()));
  }
}

}  // namespace vocta::rtc
