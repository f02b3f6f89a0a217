#include "modules/rtp_rtcp/packet_fec/fec_decoder.h"

#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr uint32_t kPollMs = 10;
constexpr int64_t kStallMs = 5000;
constexpr int kKeyFrameReports = 3;

// A frame number this small belongs to a new numbering if it is this far behind, or its picture is newer.
constexpr int64_t kLastFrameOfRestart = 99;
constexpr int64_t kRestartDistance = 60;

FecDecoder::DecodeResult RefusePacket() {
  Trace::Add(kTraceError, kTraceRtpRtcp, -1, "%s: invalid evp packet", "GetPacketInfo");
  return FecDecoder::kInvalidPacket;
}

}  // namespace

FecDecoder::FecDecoder(uint32_t uid, bool buffering)
    : uid_(uid),
      thread_(ThreadWrapper::CreateThread([this] { return Run(); }, kHighestPriority, "videoDecodeThread")) {
  if (!thread_) {
    Trace::Add(kTraceError, kTraceRtpRtcp, -1, "Could not create video decode thread");
  } else if (!thread_->Start()) {
    Trace::Add(kTraceError, kTraceRtpRtcp, -1, "Could not START video decode thread");
    thread_.reset();
  }
}

FecDecoder::~FecDecoder() { StopDecodeThread(); }

bool FecDecoder::StopDecodeThread() {
  if (!thread_) return true;
  thread_->SetNotAlive();
  frame_ready_->Set();
  const bool in_time = thread_->Stop();
  if (!in_time) Trace::Add(kTraceError, kTraceRtpRtcp, -1, "Could not STOP video decode thread");
  thread_.reset();
  return in_time;
}

void FecDecoder::set_bc_manager(BcManager* manager) {
  std::scoped_lock hold(lock_);
  bc_manager_ = manager;
}

int FecDecoder::SetVideoDelay(int delay_ms) {
  if (delay_ms < 0) return -1;
  video_delay_ = delay_ms * kTicksPerMs;
  return 0;
}

void FecDecoder::ResetBwEst(int stream_factor) {
  std::scoped_lock hold(lock_);
  stream_factor_ = stream_factor;
  low_stream_ = stream_factor != 1;
  rate_meter_.EndMeasurement();
  ResetStatus();
}

void FecDecoder::FEC_ResetStatus() {
  std::scoped_lock hold(lock_);
  ResetStatus();
}

void FecDecoder::ResetStatus() {
  frames_.Reset();
  window_.Restart();
  pictures_ = {};
  last_decoded_frame_.reset();
}

FecDecoder::DecodeResult FecDecoder::Decode(std::span<const uint8_t> packet, bool key_frame) {
  RecvPacketInfo info;
  if (!FEC_RTP_get_info(packet, &info)) return RefusePacket();

  const bool valid = info.IsValid() && packet.size() > kEvpHeaderSize && packet.size() <= kMaxPacketSize;

  std::unique_lock hold(lock_);
  if (valid && IsFromRestartedSender(info)) {
    Trace::Add(kTraceWarning, kTraceRtpRtcp, -1, "Fec decoder reset, last output frn %u curr %u",
               static_cast<uint32_t>(frames_.last_output_frame()), info.frame_number);
    ResetStatus();
    return kSenderRestarted;
  }
  const int64_t now = TickTime::Milliseconds();
  if (const auto rate = rate_meter_.BandwidthEstimation(info, packet.size(), now * kTicksPerMs)) {
    ReportNetworkStatistics(*rate);
  }
  if (!valid) return RefusePacket();
  const std::span<const uint8_t> body = packet.subspan(kEvpHeaderSize);
  DecodeResult result = InsertPacket(info, body, key_frame, now);
  if (result == kNoFrameYet && IsStalled(now)) {
    Trace::Add(kTraceWarning, kTraceRtpRtcp, -1, "FEC status not updated for 5000 ms, reset");
    ResetStatus();
    result = InsertPacket(info, body, key_frame, now);
    // The sender goes by what the other viewers confirm, and builds on frames that never came here.
    if (!key_frame) RequestKeyFrame();
  }
  hold.unlock();
  if (result == kFrameReady) frame_ready_->Set();
  return result;
}

FecDecoder::DecodeResult FecDecoder::InsertPacket(const RecvPacketInfo& info, std::span<const uint8_t> body,
                                                  bool key_frame, int64_t now_ms) {
  stream_payload_type_ = info.StreamPayloadType();
  if (info.frame_number <= frames_.last_output_frame()) {
    // On a good network all parity comes after its frame was taken, and it isn't lost.
    const bool is_parity_of_last = info.frame_number == frames_.last_output_frame();
    if (is_parity_of_last && !window_.restarting()) window_.update_stat_info(info);
    return kNoFrameYet;
  }
  if (!pictures_.Accepts(info.frame_number)) {
    pictures_.ReportUpTo(info.frame_number);
    pictures_.SetStatus(info.frame_number, false);
    send_good_bad_picture(false);
    return kInvalidPacket;
  }
  const FrameQueue::Intake intake = frames_.Store(info, body, key_frame, low_stream_, now_ms);
  if (intake == FrameQueue::Intake::kOtherShape) return RefusePacket();
  if (intake == FrameQueue::Intake::kDuplicate) return kNoFrameYet;
  window_.update_stat_info(info);
  return TakeReadyFrame(now_ms) ? kFrameReady : kNoFrameYet;
}

bool FecDecoder::IsFromRestartedSender(const RecvPacketInfo& info) const {
  const int64_t behind = frames_.last_output_frame() - info.frame_number;
  return behind >= 0 && info.frame_number <= kLastFrameOfRestart &&
         (behind > kRestartDistance || frames_.IsNewer(info.timestamp));
}

bool FecDecoder::TakeReadyFrame(int64_t now_ms) {
  const RecvRingBuf* const frame = frames_.IsAnyFrameReady2Decode(now_ms);
  if (!frame) return false;
  window_.OnFrameTaken(frame->first_packet());
  // The encoder waits for this before it goes on, so it doesn't wait for the video delay as well.
  if (frame->key_frame() || frame->frame_number() == 0) {
    pictures_.ReportUpTo(frame->frame_number());
    pictures_.SetStatus(frame->frame_number(), true);
    send_good_bad_picture(true);
  }
  if (frames_.DropBacklog(GetVideoDelayInMs(), now_ms)) {
    Trace::Add(kTraceWarning, kTraceRtpRtcp, -1, "Decoder is too slow, all frames before %u dropped",
               static_cast<uint32_t>(frame->frame_number()));
    RequestKeyFrame();
  }
  return true;
}

bool FecDecoder::IsStalled(int64_t now_ms) const {
  const int64_t last_output = frames_.last_output_time();
  return last_output != FrameQueue::kNone && now_ms - last_output > kStallMs;
}

bool FecDecoder::Run() {
  if (frame_ready_->Wait(kPollMs) != kEventError) ProcessDecode();
  return true;
}

bool FecDecoder::ProcessDecode() {
  FecFrameReceiver* const unpacker = unpacker_;
  if (!unpacker) return false;

  std::unique_lock hold(lock_);
  const int64_t now = TickTime::Milliseconds();
  TakeReadyFrame(now);
  FrameQueue::Frames released = frames_.Release(video_delay_, now);
  if (released.empty()) return false;
  RecvRingBuf& frame = released.front();
  pictures_.ReportUpTo(frame.frame_number());
  const VrtcRTPHeader header = HeaderOf(frame);
  last_decoded_frame_ = frame.frame_number();  // its verdict comes back within the call
  hold.unlock();

  if (const std::span<const uint8_t> bytes = frame.DecodeAFrame(); !bytes.empty()) {
    unpacker->OnReceivedPayloadData(uid_, bytes, header, frame.low_stream());
  }
  hold.lock();
  frames_.Recycle(released);
  return true;
}

VrtcRTPHeader FecDecoder::HeaderOf(const RecvRingBuf& frame) const {
  const bool vp8 = stream_payload_type_ == kVp8StreamPayloadType;
  VrtcRTPHeader header{.header = {.marker_bit = true,
                                  .payload_type = stream_payload_type_,
                                  .timestamp = frame.first_packet().timestamp,
                                  .extension = {.rotation = frame.first_packet().rotation()}},
                       .frame_type = kVideoFrameDelta,
                       .video = {.is_first_packet = true, .codec = vp8 ? kRtpVideoVp8 : kRtpVideoH264},
                       .arrival_time_ms = frame.complete_time()};
  if (!vp8) header.video.codec_header.h264.frame_number = frame.first_packet().frame_number;
  return header;
}

void FecDecoder::OnDecodingResult(bool key_frame, int result) {
  std::scoped_lock hold(lock_);
  if (!last_decoded_frame_) return;
  pictures_.SetStatus(*last_decoded_frame_, result == 0);
  send_good_bad_picture(key_frame);
}

void FecDecoder::send_intra_request() {
  std::scoped_lock hold(lock_);
  RequestKeyFrame();
}

void FecDecoder::RequestKeyFrame() {
  bc_manager_->SendBcMessage(BackChannelMessage::Of(kIntraRequestMessage));
}

void FecDecoder::send_good_bad_picture(bool repeat) {
  const std::optional<BackChannelMessage> report = pictures_.TakeReport();
  if (!report || !SendsReports()) return;
  for (int i = 0; i < (repeat ? kKeyFrameReports : 1); ++i) bc_manager_->SendBcMessage(*report);
}

void FecDecoder::ReportNetworkStatistics(const RateMeter::Result& rate) {
  const PacketWindow::Loss loss = window_.Measure(rate.highest_sequence_number);
  window_.Restart();
  loss_after_fec_ = SmoothLoss(loss_after_fec_, loss.after_fec);
  if (SendsReports()) send_network_statistics(rate, loss);
}

void FecDecoder::send_network_statistics(const RateMeter::Result& rate, const PacketWindow::Loss& loss) {
  const NetworkReport report{.bandwidth_kbps = static_cast<uint16_t>(
                                 stream_factor_ * static_cast<uint32_t>(rate.bits_per_second / 1000)),
                             .loss = loss.before_fec,
                             .bursts = loss.bursts,
                             .rate_deviation_percent = rate.rate_deviation_percent,
                             .delay_trend_ms = rate.delay_trend_ms};
  bc_manager_->SendBcMessage(
      BackChannelMessage::Of(kNetworkReportMessage | BackChannelMessage::kFlag, report.Write()));
}

}  // namespace VoctaRTC
