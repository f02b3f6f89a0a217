#include "modules/rtp_rtcp/formats/rtp_header_extension.h"

#include <algorithm>

#include "common_rtp/byte_order.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

using namespace RtpUtility;

constexpr uint8_t kEndOfElementsId = 15;

// The extensions that are written and read.
struct Element {
  RTPExtensionType type;
  uint8_t length_field;  // one less than its data bytes
  const char* wrong_length;
  void (*write)(const RTPHeaderExtension& values, uint8_t* data);
  void (*read)(const uint8_t* data, RTPHeaderExtension& values);
};

constexpr Element kElements[] = {
    {kRtpExtensionTransmissionTimeOffset, 2, "Incorrect transmission time offset len: %d",
     [](auto& values, auto* data) { AssignUWord24ToBuffer(data, values.transmission_time_offset); },
     [](auto* data, auto& values) {
       values.transmission_time_offset = static_cast<int32_t>(BufferToUWord24(data) << 8) >> 8;
     }},
    {kRtpExtensionAbsoluteSendTime, 2, "Incorrect absolute send time len: %d",
     [](auto& values, auto* data) { AssignUWord24ToBuffer(data, values.absolute_send_time); },
     [](auto* data, auto& values) { values.absolute_send_time = BufferToUWord24(data); }},
    {kRtpExtensionVideoRotation, 0, "Incorrect cvo len: %d",
     [](auto& values, auto* data) { AssignUWord24ToBuffer(data, values.rotation << 16); },
     [](auto* data, auto& values) { values.rotation = data[0]; }},
};

const Element* ElementOf(std::optional<RTPExtensionType> type) {
  for (const Element& element : kElements) {
    if (element.type == type) return &element;
  }
  return nullptr;
}

}  // namespace

int32_t RtpHeaderExtensionMap::Register(RTPExtensionType type, uint8_t id) {
  if (id < kMinExtensionId || id > kMaxExtensionId || types_[id].value_or(type) != type) return -1;
  types_[id] = type;
  return 0;
}

int32_t RtpHeaderExtensionMap::Deregister(RTPExtensionType type) {
  if (uint8_t id; GetId(type, &id) == 0) types_[id].reset();
  return 0;
}

void RtpHeaderExtensionMap::GetCopy(RtpHeaderExtensionMap* other) const {
  for (uint8_t id = kMinExtensionId; id <= kMaxExtensionId; ++id) {
    if (types_[id]) other->Register(*types_[id], id);
  }
}

int32_t RtpHeaderExtensionMap::GetId(RTPExtensionType type, uint8_t* id) const {
  const auto entry = std::find(types_.begin(), types_.end(), type);
  if (entry == types_.end()) return -1;
  *id = static_cast<uint8_t>(entry - types_.begin());
  return 0;
}

int32_t RtpHeaderExtensionMap::GetType(uint8_t id, RTPExtensionType* type) const {
  if (id > kMaxExtensionId || !types_[id]) return -1;
  *type = *types_[id];
  return 0;
}

int32_t RtpHeaderExtensionMap::Size() const {
  return static_cast<int32_t>(std::ranges::count_if(types_, [](auto type) { return type.has_value(); }));
}

RTPExtensionType RtpHeaderExtensionMap::Next(RTPExtensionType type) const {
  uint8_t id;
  return GetId(type, &id) == 0 ? TypeAfter(id) : kRtpExtensionNone;
}

RTPExtensionType RtpHeaderExtensionMap::TypeAfter(uint8_t id) const {
  while (++id <= kMaxExtensionId) {
    if (types_[id]) return *types_[id];
  }
  return kRtpExtensionNone;
}

size_t RtpHeaderExtensionMap::ElementBytesBelow(uint8_t id) const {
  return kExtensionElementSize * std::count_if(types_.begin(), types_.begin() + id, ElementOf);
}

uint16_t RtpHeaderExtensionMap::GetTotalLengthInBytes() const {
  const size_t bytes = ElementBytesBelow(kMaxExtensionId + 1);
  return bytes > 0 ? kExtensionBlockHeaderSize + bytes : 0;
}

int32_t RtpHeaderExtensionMap::GetLengthUntilBlockStartInBytes(RTPExtensionType type) const {
  uint8_t id;
  return GetId(type, &id) == 0 ? static_cast<int32_t>(kExtensionBlockHeaderSize + ElementBytesBelow(id)) : -1;
}

uint16_t RtpHeaderExtensionMap::WriteBlock(const RTPHeaderExtension& values, uint8_t* block) const {
  uint16_t words = 0;
  for (uint8_t id = kMinExtensionId; id <= kMaxExtensionId; ++id) {
    const Element* const element = ElementOf(types_[id]);
    if (!element) continue;
    uint8_t* const word = block + kExtensionBlockHeaderSize + kExtensionElementSize * words++;
    word[0] = id << 4 | element->length_field;
    element->write(values, word + 1);
  }
  if (words == 0) return 0;
  AssignUWord16ToBuffer(block, kOneByteExtensionProfile);
  AssignUWord16ToBuffer(block + 2, words);
  return kExtensionBlockHeaderSize + kExtensionElementSize * words;
}

void RtpHeaderExtensionMap::ReadElements(std::span<const uint8_t> elements,
                                         RTPHeaderExtension* values) const {
  while (!elements.empty()) {
    const uint8_t id = elements[0] >> 4;
    const uint8_t length_field = elements[0] & 15;
    if (id == kEndOfElementsId) {
      return Trace::Add(kTraceWarning, kTraceRtpRtcp, -1, "Ext id: 15 encountered, parsing terminated.");
    }
    const Element* const element = ElementOf(types_[id]);
    if (!element && types_[id] != kRtpExtensionAudioLevel) return;
    if (element && length_field != element->length_field) {
      return Trace::Add(kTraceWarning, kTraceRtpRtcp, -1, element->wrong_length, length_field);
    }
    size_t size = 2 + length_field;
    if (size > elements.size()) return;
    if (element) element->read(&elements[1], *values);
    while (size < elements.size() && elements[size] == 0) ++size;
    elements = elements.subspan(size);
  }
}

}  // namespace VoctaRTC
