/*
 * Reads telephone events from RTP payloads and tells which one sounds at a given time. Insertion
 * merges repetitions and keeps the list sorted by start, with the event number breaking ties. The
 * lookup relies on that order: it walks from the oldest event, takes the next one as the end of an
 * unfinished one, and erases what is over.
 */
#include "modules/audio_coding/neteq/buffers/dtmf_buffer.h"

#include <algorithm>
#include <iterator>

#include "modules/audio_coding/neteq/buffers/packet.h"
#include "modules/audio_coding/neteq/operations/dsp_helper.h"

namespace VoctaRTC {
namespace {

bool IsValid(const DtmfEvent& event) {
  return event.event_no >= 0 && event.event_no <= 15 && event.volume >= 0 && event.volume <= 36 &&
         event.duration > 0 && event.duration <= 65535;
}

bool ComesBefore(const DtmfEvent& a, const DtmfEvent& b) {
  return a.timestamp == b.timestamp ? a.event_no < b.event_no : IsOlderTimestamp(a.timestamp, b.timestamp);
}

}  // namespace

DtmfBuffer::Result DtmfBuffer::SetSampleRate(int sample_rate_hz) {
  if (!DspHelper::SupportsRate(sample_rate_hz)) return kInvalidSampleRate;
  frame_length_samples_ = sample_rate_hz / 100;
  // Seven frames of 10 ms: at 8000 Hz a frame is 80 samples and this is 560.
  max_extrapolation_samples_ = 7 * frame_length_samples_;
  return kOk;
}

DtmfBuffer::Result DtmfBuffer::ParseEvent(uint32_t rtp_timestamp, std::span<const uint8_t> payload,
                                          DtmfEvent* event) {
  // The bytes 5, 0x8A, 0x03, 0x20 give event 5, ended, volume 10 and duration 800.
  if (payload.size() < 4) return kPayloadTooShort;
  *event = {.timestamp = rtp_timestamp,
            .event_no = payload[0],
            .volume = payload[1] & 0x3F,
            .duration = payload[2] << 8 | payload[3],
            .end_bit = (payload[1] & 0x80) != 0};
  return kOk;
}

DtmfBuffer::Result DtmfBuffer::InsertEvent(const DtmfEvent& event) {
  if (!IsValid(event)) return kInvalidEventParameters;
  const auto same = std::ranges::find_if(events_, [&](const DtmfEvent& stored) {
    return stored.event_no == event.event_no && stored.timestamp == event.timestamp;
  });
  if (same == events_.end()) {
    events_.insert(std::ranges::upper_bound(events_, event, ComesBefore), event);
    return kOk;
  }
  // Once the end has come, the duration stays, whatever late repetitions say.
  if (!same->end_bit) same->duration = std::max(same->duration, event.duration);
  same->end_bit |= event.end_bit;
  return kOk;
}

std::optional<DtmfEvent> DtmfBuffer::GetEvent(uint32_t current_timestamp) {
  for (auto event = events_.begin(); event != events_.end();) {
    const auto next = std::next(event);
    auto length = static_cast<uint32_t>(event->duration);
    const bool has_successor = !event->end_bit && next != events_.end();
    if (!event->end_bit) length += max_extrapolation_samples_;
    // At 8000 Hz an unfinished event of 400 lasts up to 960, but no longer than until the next one
    // starts.
    if (has_successor) length = std::min(length, next->timestamp - event->timestamp);

    const uint32_t elapsed = current_timestamp - event->timestamp;
    if (IsOlderTimestamp(current_timestamp, event->timestamp)) {
      event = next;
      continue;
    }
    const DtmfEvent found = *event;
    const bool over = elapsed > length;
    // An ended event goes with its last frame: of 800 samples at 8000 Hz, that's the one from 720
    // on.
    if (over || (event->end_bit && elapsed + frame_length_samples_ >= length)) events_.erase(event);
    if (!over || !has_successor) return found;
    event = next;
  }
  return std::nullopt;
}

}  // namespace VoctaRTC
