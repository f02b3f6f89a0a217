/*
 * Builds the back-channel message that tells which frames were decoded. ReportUpTo sets where the
 * window ends, SetStatus marks frames inside it, and TakeReport packs the window into payload_ and
 * moves the base behind it. Bits of frames that were reported before follow the new ones, so a
 * lost report need not lose its news.
 */
#include "modules/rtp_rtcp/packet_fec/picture_reporter.h"

#include <algorithm>

#include "common_rtp/byte_order.h"

namespace VoctaRTC {

void PictureReporter::ReportUpTo(int64_t frame_number) {
  if (gb_base_ == 0 || !Holds(frame_number)) gb_base_ = frame_number;
  gb_last_ = frame_number;
}

void PictureReporter::SetStatus(int64_t frame_number, bool good) {
  if (Holds(frame_number)) frame_status_[frame_number - gb_base_] = good;
}

std::optional<BackChannelMessage> PictureReporter::TakeReport() {
  if (gb_last_ < gb_base_) return std::nullopt;
  const auto count = static_cast<int>(gb_last_ - gb_base_ + 1);
  const int redundant = std::min(BcManager::kGoodBadInfoInterleave, kFrames - count);
  if (gb_base_ != last_reported_frame_ + 1) gb_history_.reset();

  payload_ = {static_cast<uint8_t>(count)};
  RtpUtility::AssignUWord32ToBuffer(&payload_[1], static_cast<uint32_t>(gb_base_));
  uint8_t* const bits = &payload_[PictureReport::kBitsOffset];
  // The history goes out from the newest reported frame backwards. The next loop shifts it, so
  // this one has to run first.
  for (int i = 0; i < redundant; ++i) {
    if (gb_history_[i]) RtpUtility::SetBufferBit(bits, count + i);
  }
  for (int i = 0; i < count; ++i) {
    if (frame_status_[i]) RtpUtility::SetBufferBit(bits, i);
    gb_history_ <<= 1;
    gb_history_[0] = frame_status_[i];
  }

  last_reported_frame_ = gb_last_;
  gb_base_ = gb_last_ + 1;
  frame_status_.reset();
  const size_t size = PictureReport::kBitsOffset + (count + redundant + 7) / 8;
  return BackChannelMessage::Of(kGoodBadPictureMessage, std::span(payload_).first(size));
}

}  // namespace VoctaRTC
