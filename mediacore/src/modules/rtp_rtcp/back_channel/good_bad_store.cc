/*
 * Joins picture reports into one run of statuses without gaps, from which the encoder takes frames
 * at the front. Add starts a run or lengthens it at its end, filling skipped frames with 0, and
 * the redundancy bits of a report then turn some of these into 1. The last consumed frame is
 * remembered, so that neither late reports nor redundancy bring back what the encoder has already
 * taken.
 */
#include "modules/rtp_rtcp/back_channel/good_bad_store.h"

#include <algorithm>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// A frame number this small and this far behind belongs to a new numbering.
constexpr uint32_t kLastFrameOfRestart = 99;
constexpr uint32_t kRestartDistance = 45;

}  // namespace

bool GoodBadStore::Add(const PictureReport& report, int64_t now_ms) {
  const uint32_t first = report.first_frame();
  if (info_.count > 0) {
    // A report that begins inside the run or before it is dropped whole, with its redundancy bits,
    // yet the result is true, since the numbering is intact.
    if (ExtendUpTo(first, now_ms)) Append(report, now_ms);
    return true;
  }
  if (first < start_frame_number_local_) {
    Trace::Add(kTraceWarning, kTraceRtpRtcp, -1, "%s :Received good bad info for previous frames (%u/%u)",
               "OnMessage", start_frame_number_local_, first);
    // With 500 consumed, frame 400 is late but frame 10 means a new numbering; with 30 consumed,
    // frame 1 is only 29 behind and counts as late.
    return first > kLastFrameOfRestart || start_frame_number_local_ - first <= kRestartDistance;
  }
  info_.start_frame_number = first;
  Append(report, now_ms);
  return true;
}

// Makes `frame_number` the next entry; the frames that were never reported count as bad.
bool GoodBadStore::ExtendUpTo(uint32_t frame_number, int64_t now_ms) {
  // Signed 64 bits keep a frame before the run negative: 3 against a start of 5 gives -2, not a
  // huge position.
  const int64_t position = int64_t{frame_number} - info_.start_frame_number;
  if (position <= info_.count) return position == info_.count;
  if (position > GoodBadInfo::kCapacity) {
    Trace::Add(kTraceError, kTraceRtpRtcp, -1,
               "%s :start_frame_number_local is too big compared with start_frame_number_send_ (%u/%u)",
               "OnMessage", frame_number, info_.start_frame_number);
    return false;
  }
  std::fill(info_.entries.begin() + info_.count, info_.entries.begin() + position, 0);
  info_.count = static_cast<uint32_t>(position);
  update_time_ms_ = now_ms;
  return true;
}

void GoodBadStore::Append(const PictureReport& report, int64_t now_ms) {
  BcmFecDecode(report);
  // Decoding may have widened the run at its front, so the room is checked only now. A report that
  // does not fit is left out whole.
  if (info_.count + report.count() > GoodBadInfo::kCapacity) return;
  for (int i = 0; i < report.count(); ++i) info_.entries[info_.count++] = report.IsGood(i);
  update_time_ms_ = now_ms;
}

// The redundancy bits stand in for reports that were lost.
void GoodBadStore::BcmFecDecode(const PictureReport& report) {
  const uint32_t first = report.first_frame();
  const uint32_t redundant = report.RedundantCount();
  if (first == 0 || report.count() == 0 || redundant == 0) return;
  if (first < redundant) {
    Trace::Add(kTraceError, kTraceRtpRtcp, -1, "%s : start_frame_number_local < redundant_num (%u/%u)",
               __func__, first, redundant);
    return;
  }
  // With 9 consumed and a report for 13, at most 3 frames, 10 to 12, may still be filled in.
  const int64_t unconsumed = std::min<int64_t>(redundant, int64_t{first} - start_frame_number_local_ - 1);
  if (unconsumed <= 0 || !WidenFrontTo(static_cast<uint32_t>(first - unconsumed))) return;

  // Taken after the widening, which may have moved the start.
  const uint32_t position = first - info_.start_frame_number;
  if (position >= GoodBadInfo::kCapacity) {
    Trace::Add(kTraceError, kTraceRtpRtcp, -1, "%s : curr_frn + redundant_num too big (%u/%u)", __func__,
               position, redundant);
    return;
  }
  for (int distance = 1; distance <= unconsumed; ++distance) {
    // Only good statuses are written, so a 0 here never undoes a 1 from an earlier report.
    if (report.WasGood(distance)) info_.entries[position - distance] = 1;
  }
}

bool GoodBadStore::WidenFrontTo(uint32_t frame_number) {
  if (frame_number >= info_.start_frame_number) return true;
  const uint32_t added = info_.start_frame_number - frame_number;
  // Stopping short of the capacity leaves a free entry for the report being added.
  if (added + info_.count >= GoodBadInfo::kCapacity) {
    Trace::Add(kTraceError, kTraceRtpRtcp, -1, "%s : offset too big (%u/%u)", "BcmFecDecode", added,
               info_.count);
    return false;
  }
  const auto front = info_.entries.begin();
  // The ranges overlap and the entries move towards the end, so the last must be copied first.
  std::copy_backward(front, front + info_.count, front + info_.count + added);
  std::fill_n(front, added, 0);
  info_.start_frame_number = frame_number;
  info_.count += added;
  return true;
}

void GoodBadStore::ConsumeUpTo(uint32_t frame_number) {
  if (info_.count == 0 || frame_number < info_.start_frame_number) return;
  // A frame beyond the run consumes just what is there: 100 against 7 to 9 takes 3 entries and
  // remembers 9.
  const uint32_t consumed = std::min(frame_number - info_.start_frame_number, info_.count - 1) + 1;
  start_frame_number_local_ = info_.start_frame_number + consumed - 1;
  info_.count -= consumed;
  // The old start may stay, because the next Add to an empty run sets it.
  if (info_.count == 0) return;
  const auto rest = info_.entries.begin() + consumed;
  std::copy(rest, rest + info_.count, info_.entries.begin());
  info_.start_frame_number += consumed;
}

}  // namespace VoctaRTC
