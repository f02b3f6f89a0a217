#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "modules/rtp_rtcp/rtp_rtcp_defines.h"

namespace VoctaRTC {

// A block of one-byte header extensions (RFC 5285) begins with this and its length in words.
inline constexpr uint16_t kOneByteExtensionProfile = 0xBEDE;
inline constexpr size_t kExtensionBlockHeaderSize = 4;
inline constexpr size_t kExtensionElementSize = 4;  // of all that we write
inline constexpr uint8_t kMinExtensionId = 1;
inline constexpr uint8_t kMaxExtensionId = 14;

// Which id stands for which header extension. A type may have several ids; where one is meant, it is the
// lowest. Unless a comment says otherwise, results are 0 or -1.
class RtpHeaderExtensionMap {
 public:
  // Fails for an id that belongs to another type.
  int32_t Register(RTPExtensionType type, uint8_t id);
  // Also succeeds when the type isn't there.
  int32_t Deregister(RTPExtensionType type);
  void Erase() { types_ = {}; }
  // Registers all entries in `other`.
  void GetCopy(RtpHeaderExtensionMap* other) const;

  int32_t GetId(RTPExtensionType type, uint8_t* id) const;
  int32_t GetType(uint8_t id, RTPExtensionType* type) const;
  int32_t Size() const;
  // These walk the types by ascending id; kRtpExtensionNone is the end. A type with two ids makes this walk
  // endless.
  RTPExtensionType First() const { return TypeAfter(0); }
  RTPExtensionType Next(RTPExtensionType type) const;

  // The length of the block that WriteBlock writes.
  uint16_t GetTotalLengthInBytes() const;
  // Where in the block the type's element is, or -1.
  int32_t GetLengthUntilBlockStartInBytes(RTPExtensionType type) const;

  // Writes nothing when no entry has an element. Returns the length.
  uint16_t WriteBlock(const RTPHeaderExtension& values, uint8_t* block) const;
  // Reads the elements behind the block's header, up to the first that is unknown or malformed.
  void ReadElements(std::span<const uint8_t> elements, RTPHeaderExtension* values) const;

 private:
  RTPExtensionType TypeAfter(uint8_t id) const;
  size_t ElementBytesBelow(uint8_t id) const;

  std::array<std::optional<RTPExtensionType>, kMaxExtensionId + 1> types_;  // by id
};

}  // namespace VoctaRTC
