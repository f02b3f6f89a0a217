/*
 * Keeps what a receiver reports and turns it into key frame requests, rates and FEC levels for the
 * encoders. Datagrams go to the receiver registered through StartReceive, and the messages come
 * back through OnMessage, which files them by kind; encoders later read and consume the result.
 * State and rates share one lock, which has to be reentrant, as locked methods call each other:
 * OnMessage leads to Reset, and UpdateBweForBroadcast to check_bandwidth. The sender is common to
 * all managers and has its own lock.
 */
#include "modules/rtp_rtcp/back_channel/bc_manager.h"

#include <optional>
#include <shared_mutex>

#include "system_wrappers/clock.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kSilenceBeforeIntraMs = 5000;

// Each send holds this lock, shared, from beginning to end.
std::shared_mutex g_sender_lock;
IBcSender* g_sender = nullptr;

int64_t NowMs() { return Clock::GetRealTimeClock()->TimeInMilliseconds(); }

}  // namespace

BcManager* BcManager::Instance() {
  static BcManager* const instance = new BcManager(kProcessWideUid);
  return instance;
}

void BcManager::SetSender(IBcSender* sender) {
  // The exclusive lock waits for sends under way. A sender must not call this from its own Send,
  // whose thread already holds the lock shared.
  std::scoped_lock hold(g_sender_lock);
  g_sender = sender;
}

BcManager::BcManager(uint32_t uid) : uid_(uid) {
  Reset();
  dispatcher_ = MessageDispatcher::Create(this);
  for (const MessageTypes type : {kIntraRequestMessage, kGoodBadPictureMessage, kNetworkReportMessage,
                                  kReservedMessage9, kReservedMessage10, kReservedMessage13}) {
    dispatcher_->RegHandler(type, this);
  }
}

// The delegated constructor gives the copy its own dispatcher, as one is made for a particular
// manager. Receivers that were registered with the other manager aren't taken over.
BcManager::BcManager(const BcManager& other) : BcManager(0) {
  std::scoped_lock hold(other.lock_);
  state_ = other.state_;
  rates_ = other.rates_;
}

void BcManager::Reset() {
  std::scoped_lock hold(lock_);
  const int64_t now = NowMs();
  // Fields that aren't named here fall back to their initial values. That makes last_good_bad_time
  // 0, which does no harm: it is read only once good_bad_received is set, and OnPictureReport sets
  // both.
  state_ = {.last_good_bad_info_msg_time = now};
  rates_.Reset(now);
}

bool BcManager::OnIncomingMessage(std::span<const uint8_t> datagram) {
  if (GetReceiverType(datagram) != kBackChannelDatagrams) return false;
  std::scoped_lock hold(lock_);
  // Without a receiver the datagram is dropped, but still counts as one of the back channel.
  if (IUdpMessagingCallback* receiver = receivers_[kBackChannelDatagrams]) receiver->OnUdpMessage(datagram);
  return true;
}

int BcManager::SendBcMessage(const BackChannelMessage& message) {
  std::scoped_lock hold(lock_);
  return dispatcher_->SendBcMessage(uid_, message);
}

int BcManager::Send(std::string_view address, int port, uint32_t uid, std::span<const uint8_t> datagram) {
  std::shared_lock hold(g_sender_lock);
  return g_sender ? g_sender->Send(uid, datagram) : 0;
}

int BcManager::StartReceive(IUdpMessagingCallback* receiver, UdpReceiverType type) {
  // A type outside the range is ignored, and the result is 0 all the same. Null unregisters, which
  // is how StopReceive works.
  if (type >= 0 && type < kUdpReceiverTypes) Write(receivers_[type], receiver);
  return 0;
}

int BcManager::StopReceive(UdpReceiverType type) { return StartReceive(nullptr, type); }

void BcManager::OnMessage(const BackChannelMessage& message, uint32_t datagram_length) {
  std::scoped_lock hold(lock_);
  switch (message.kind()) {
    case kIntraRequestMessage:
      state_.intra_request_send = kIntraRequestByReceiver;
      break;
    case kNetworkReportMessage:
      rates_.OnReport(NetworkReport::Read(message.payload.first<NetworkReport::kSize>()));
      state_.bandwidth_send_flag = true;
      break;
    case kGoodBadPictureMessage:
      OnPictureReport(PictureReport(message));
      break;
    default:
      break;
  }
}

void BcManager::OnPictureReport(const PictureReport& report) {
  const int64_t now = NowMs();
  state_.get_good_bad_inf_send = true;
  if (!state_.store.Add(report, now)) {
    Trace::Add(kTraceInfo, kTraceRtpRtcp, -1,
               "%s :Received good bad info for previous frames (%u/%u), to reset BcManager", "OnMessage",
               state_.store.last_consumed(), report.first_frame());
    // This also clears the flag set above, and the refused report isn't added again, so encoders
    // find nothing to consume. The lines below still count it as a sign of life from the receiver.
    Reset();
  }
  state_.good_bad_received = true;
  state_.last_good_bad_time = now;
  state_.last_good_bad_info_msg_time = now;
}

void BcManager::SetDecoderStatusHandler(DecoderStatusCallback* handler) {
  std::scoped_lock hold(handler_lock_);
  decoder_status_handler_ = handler;
}

void BcManager::OnDecodingResult(bool key_frame, int result) {
  std::scoped_lock hold(handler_lock_);
  if (decoder_status_handler_) decoder_status_handler_->OnDecodingResult(key_frame, result);
}

void BcManager::ResetPositionInGoodBadInfoSend(uint32_t frame_number) {
  std::scoped_lock hold(lock_);
  state_.store.ConsumeUpTo(frame_number);
}

void BcManager::InreaseBadPictureCountSend() {
  std::scoped_lock hold(lock_);
  ++state_.bad_picture_count_send;
}

void BcManager::OnOutgoingMessage() {
  std::scoped_lock hold(lock_);
  const int64_t now = NowMs();
  // Exactly 5000 ms is not yet silence; 5001 is.
  if (!state_.good_bad_received || now - state_.last_good_bad_time <= kSilenceBeforeIntraMs) return;
  state_.intra_request_send = kIntraRequestByTimeout;
  // Starts the next wait, or each further call would ask again. The time of the last real report
  // is kept apart, in last_good_bad_info_msg_time.
  state_.last_good_bad_time = now;
}

void BcManager::UpdateInfoAfterEncodeAFrame(uint32_t frame_number) {
  std::scoped_lock hold(lock_);
  // No report is ahead of the encoder: there is a new one, which counts anew.
  if (frame_number <= state_.store.newest()) state_.store = {};
  // Starts the measurement that UpdateRoundTripDelay ends when this frame is reported good.
  rates_.round_trip.OnEncoded(frame_number, NowMs());
}

void BcManager::UpdateRoundTripDelay(std::span<const uint32_t> good_frames, bool* spike, int32_t* delay_ms) {
  std::scoped_lock hold(lock_);
  RoundTripDelay& delay = rates_.round_trip;
  // The sample ends at the store's update time instead of now, so the wait until an encoder reads
  // the report isn't counted. Without a sample the outputs stay untouched, so callers have to
  // initialise them.
  if (good_frames.empty() || !delay.OnConfirmed(good_frames.back(), state_.store.update_time_ms())) return;
  if (spike) *spike = delay.IsSpike();
  if (delay_ms && delay.HasAverage()) *delay_ms = static_cast<int32_t>(delay.average());
}

void BcManager::GetRttAndLoss(int32_t* delay_ms, int32_t* loss_percent) const {
  std::scoped_lock hold(lock_);
  if (delay_ms) *delay_ms = static_cast<int32_t>(rates_.round_trip.average());
  if (loss_percent) *loss_percent = rates_.LossPercent();
}

bool BcManager::IsFar() const {
  std::scoped_lock hold(lock_);
  return rates_.round_trip.IsFar();
}

bool BcManager::HoldsPictureBack() const {
  std::scoped_lock hold(lock_);
  return rates_.round_trip.LacksReports(state_.store.newest(), NowMs());
}

BandwidthDecision BcManager::check_bandwidth(int32_t pixels, bool dual) {
  std::scoped_lock hold(lock_);
  const BandwidthDecision decision = rates_.Decide(pixels, dual && dual_stream_, NowMs());
  // Replaces the level that set_fec_ratio_level chose; whichever of the two is called last
  // decides.
  state_.fec_ratio_level = decision.fec_level;
  return decision;
}

void BcManager::UpdateBweForBroadcast(int32_t pixels, int32_t* delay_ms, int32_t* loss_percent) {
  std::scoped_lock hold(lock_);
  // Comes before the early return, so that picture reports are consumed even when no rate decision
  // follows.
  const bool spike = ConsumePictureReports(delay_ms);
  if (!state_.bandwidth_send_flag && !spike) return;
  const BandwidthDecision decision = check_bandwidth(pixels, true);
  if (loss_percent) *loss_percent = decision.loss_percent;
  state_.bandwidth_send_flag = false;
}

// Returns true when the delay has jumped.
bool BcManager::ConsumePictureReports(int32_t* delay_ms) {
  const GoodBadInfo& info = state_.store.info();
  if (!state_.get_good_bad_inf_send || info.count == 0) return false;
  std::optional<uint32_t> newest_good;
  uint32_t frame_number = info.start_frame_number;
  for (const bool good : info.statuses()) {
    // A run of bad pictures goes on across calls: after 3 bad ones, two more give 5, and a good
    // one gives 0.
    state_.bad_picture_count_send = good ? 0 : state_.bad_picture_count_send + 1;
    if (good) newest_good = frame_number;
    ++frame_number;
  }
  bool spike = false;
  if (newest_good) UpdateRoundTripDelay({&*newest_good, 1}, &spike, delay_ms);
  // The loop leaves frame_number one past the last status. With a start of 100 and good, bad, bad,
  // it is 103: frame 100 gives the delay sample, and everything up to 102 is removed.
  state_.store.ConsumeUpTo(frame_number - 1);
  state_.get_good_bad_inf_send = false;
  return spike;
}

void BcManager::SetTargetSendRate(uint32_t kbps) {
  std::scoped_lock hold(lock_);
  rates_.target_send_rate = kbps;
  rates_.settings.saved_target_send_rate = kbps;
  rates_.settings.saved_bandwidth = kbps;
}

int32_t BcManager::GetUplinkFreezeTime() {
  std::scoped_lock hold(lock_);
  return rates_.freeze.TakeTimeMs(NowMs());
}

uint32_t BcManager::GetUplinkFreezeCount() {
  std::scoped_lock hold(lock_);
  return rates_.freeze.TakeCount();
}

void BcManager::set_fec_ratio_level(int32_t level, bool connected, int32_t interval_ms) {
  std::scoped_lock hold(lock_);
  if (rates_.settings.fec_mode == 0 || !connected) {
    state_.fec_ratio_level = level;
    return;
  }
  const int64_t now = NowMs();
  // With an interval of 1000 ms, a frame of state 0 protected at 5000 leaves one at 5500 without
  // parity. At 6000 protection is due again, but a frame of state 1 doesn't use it up: the next
  // one of state 0 or 2 gets it.
  const bool due = state_.last_fec_switch_time == kNever || now - state_.last_fec_switch_time >= interval_ms;
  const bool protect = due && (state_.encoder_frame_state == 0 || state_.encoder_frame_state == 2);
  state_.fec_ratio_level = protect ? 1 : 0;
  if (protect) state_.last_fec_switch_time = now;
}

int BcManager::SetFecMode(int32_t mode) {
  std::scoped_lock hold(lock_);
  // Only a real change of mode makes protection due at once; setting the same mode again leaves
  // the interval running.
  if (std::exchange(rates_.settings.fec_mode, mode) != mode) state_.last_fec_switch_time = kNever;
  return 0;
}

}  // namespace VoctaRTC
