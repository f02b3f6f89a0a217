/*
 * Sets up the receiver and answers its settings, status and statistics calls. Construction ends in
 * SetSampleRateAndChannels, which builds the signal path and the decision logic that the other
 * methods then use without a null check. The public methods take the lock and pass the work to one
 * or more parts, while the private helpers take no lock, as the mutex isn't recursive. Failures
 * reported by the decoder database go through ErrorOf and Fail, so LastError can tell them
 * afterwards. Timestamps are kept in output samples and converted to RTP units on their way out.
 */
#include "modules/audio_coding/neteq/neteq_impl.h"

#include <algorithm>
#include <utility>

#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "modules/audio_coding/neteq/operations/dsp_helper.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

constexpr size_t kMaxLbrPackets = 150;
// Sizes the decoded buffer, which is reckoned at 48 samples per ms whatever the present rate is.
constexpr size_t kMaxDecodedMs = 120;
constexpr int kMaxDelaySettingMs = 9999;
// The one routing value that turns fading of the local noise on; any other value turns it off.
constexpr int kFadingNoiseRouting = 3;

int SupportedRate(int sample_rate_hz) {
  if (DspHelper::SupportsRate(sample_rate_hz)) return sample_rate_hz;
  VRTC_LOG(kLogError) << "Sample rate " << sample_rate_hz << " Hz not supported. Changing to 8000 Hz.";
  return 8000;
}

// Translates the database's results to the codes that LastError gives out. A result without a
// counterpart becomes kOtherError, so a new database result needs a case here to be told apart.
NetEq::Error ErrorOf(DecoderDatabase::Result result) {
  switch (result) {
    case DecoderDatabase::kInvalidRtpPayloadType:
      return NetEq::kPayloadTypeOutOfRange;
    case DecoderDatabase::kCodecNotSupported:
      return NetEq::kCodecNotSupported;
    case DecoderDatabase::kInvalidSampleRate:
      return NetEq::kInvalidSampleRate;
    case DecoderDatabase::kDecoderExists:
      return NetEq::kPayloadTypeTaken;
    case DecoderDatabase::kDecoderNotFound:
      return NetEq::kDecoderNotFound;
    case DecoderDatabase::kInvalidPointer:
      return NetEq::kInvalidPointer;
    default:
      return NetEq::kOtherError;
  }
}

}  // namespace

std::unique_ptr<NetEq> NetEq::Create(const Config& config, Clock& clock, RecapFactory recap_factory) {
  return std::make_unique<NetEqImpl>(config, clock, std::move(recap_factory));
}

// The configured rate may be unsupported, and the DTMF buffer is first built with it as it stands;
// SetSampleRateAndChannels then gives it the checked rate.
NetEqImpl::NetEqImpl(const Config& config, Clock& clock, RecapFactory recap_factory)
    : config_(config),
      recap_factory_(std::move(recap_factory)),
      packet_buffer_(config.max_packets_in_buffer),
      lbr_stream_(kMaxLbrPackets),
      dtmf_buffer_(config.sample_rate_hz),
      delay_manager_(config.max_packets_in_buffer, clock),
      external_jitter_(clock) {
  VrtcSpl_Init();
  delay_manager_.SetMaximumDelay(config.max_delay_ms);
  const int sample_rate_hz = SupportedRate(config.sample_rate_hz);
  VRTC_LOG(kLogVerbose) << "Create NetEqImpl object with fs = " << sample_rate_hz << ".";
  SetSampleRateAndChannels(sample_rate_hz, 1);
  // Must follow the call above, which sets the frame length to 20 ms: 320 samples at 16000 Hz. The
  // value holds until SetOriginalPackSize brings the sender's own.
  sender_packet_size_ = decoder_frame_length_;
}

NetEqImpl::~NetEqImpl() { VRTC_LOG(kLogInformation) << "Deleting NetEqImpl object."; }

// Replaces everything that depends on the rate or the channel count. The rate has to be stored
// first, because Milliseconds() and output_size() read it: at 48000 Hz they give a frame of 960
// samples and a block of 480.
void NetEqImpl::SetSampleRateAndChannels(int sample_rate_hz, size_t channels) {
  VRTC_LOG(kLogVerbose) << "SetSampleRateAndChannels " << sample_rate_hz << " " << channels;
  sample_rate_hz_ = sample_rate_hz;
  decoder_frame_length_ = Milliseconds(20);
  last_mode_ = kModeNormal;
  if (AudioDecoder* comfort_noise = decoders_.GetActiveCngDecoder()) comfort_noise->Init();
  vad_.Restart();
  random_vector_.Reset();
  dtmf_buffer_.SetSampleRate(sample_rate_hz);

  // The new path brings a new sync buffer, so the old end timestamp is saved here and put back
  // below. Without it the stream's timeline would restart at 0 with each change of rate. Only the
  // first call, with no path yet, starts from 0.
  const uint32_t end_timestamp = path_ ? path_->sync_buffer.end_timestamp() : 0;
  path_ = std::make_unique<SignalPath>(sample_rate_hz, channels,
                                       static_cast<BackgroundNoise::Mode>(config_.background_noise_mode),
                                       decoders_, random_vector_);
  path_->sync_buffer.set_end_timestamp(end_timestamp);
  // Grows but never shrinks. Stereo needs 120 * 48 * 2 = 11520 values, and a later return to mono
  // keeps that size.
  decoded_buffer_.resize(std::max(decoded_buffer_.size(), kMaxDecodedMs * 48 * channels));

  // Only the first call creates the logic. Later ones keep it, and with it the playout mode that
  // was chosen, and just tell it the new rate.
  if (!decision_logic_) CreateDecisionLogic(kPlayoutOn);
  decision_logic_->SetSampleRate(sample_rate_hz, output_size());
  statistics_.SetFrameSize(output_size());
  if (recap_) recap_->SetSampleRateAndChannels(sample_rate_hz, static_cast<int>(channels));
}

void NetEqImpl::CreateDecisionLogic(NetEqPlayoutMode mode) {
  auto logic = DecisionLogic::Create(sample_rate_hz_, output_size(), mode, decoders_, packet_buffer_,
                                     delay_manager_, buffer_level_filter_);
  // If no logic could be made for the mode, the former one stays in charge and PlayoutMode() goes
  // on reporting its mode.
  if (logic) decision_logic_ = std::move(logic);
}

// Lets a caller record the cause and return -1 in one statement. The registration methods don't
// clear the code when they succeed, so it tells about the last failure, not the last call.
int NetEqImpl::Fail(int error) {
  error_code_ = error;
  return kFail;
}

int NetEqImpl::RegisterPayloadType(NetEqDecoder codec, uint8_t payload_type) {
  const std::scoped_lock lock(lock_);
  VRTC_LOG(kLogVerbose) << "RegisterPayloadType " << codec << " " << int{payload_type};
  const auto result = decoders_.RegisterPayload(payload_type, codec);
  if (result != DecoderDatabase::kOk) {
    VRTC_LOG(kLogWarning) << "RegisterPayload failed: codec=" << codec
                          << ", payload_type=" << int{payload_type};
    return Fail(ErrorOf(result));
  }
  // Comes after the database's check, so that replay isn't told of a type that was refused.
  if (recap_) recap_->RegisterPayloadType(codec, payload_type);
  return kOk;
}

int NetEqImpl::RegisterExternalDecoder(AudioDecoder* decoder, NetEqDecoder codec, uint8_t payload_type) {
  const std::scoped_lock lock(lock_);
  if (decoder == nullptr) {
    VRTC_LOG(kLogError) << "Cannot register external decoder with NULL pointer";
    return kFail;
  }
  // The rate follows from the codec; the caller has no say in it.
  const auto result =
      decoders_.InsertExternal(payload_type, codec, AudioDecoder::CodecSampleRateHz(codec), decoder);
  if (result != DecoderDatabase::kOk) {
    VRTC_LOG(kLogWarning) << "InsertExternal failed: codec=" << codec
                          << ", payload_type=" << int{payload_type};
    return Fail(ErrorOf(result));
  }
  if (recap_) recap_->RegisterPayloadType(codec, payload_type);
  return kOk;
}

int NetEqImpl::RemovePayloadType(uint8_t payload_type) {
  const std::scoped_lock lock(lock_);
  // Replay is told first, and also when the database then turns out not to know the type.
  if (recap_) recap_->RemovePayloadType(payload_type);
  const auto result = decoders_.Remove(payload_type);
  if (result == DecoderDatabase::kOk) return kOk;
  VRTC_LOG(kLogWarning) << "Remove failed: payload_type=" << int{payload_type};
  return Fail(ErrorOf(result));
}

bool NetEqImpl::SetMinimumDelay(int delay_ms) {
  const std::scoped_lock lock(lock_);
  // The range is tested first, so -1 or 10000 returns false without reaching the delay manager.
  return delay_ms >= 0 && delay_ms <= kMaxDelaySettingMs && delay_manager_.SetMinimumDelay(delay_ms);
}

bool NetEqImpl::SetMaximumDelay(int delay_ms) {
  const std::scoped_lock lock(lock_);
  return delay_ms >= 0 && delay_ms <= kMaxDelaySettingMs && delay_manager_.SetMaximumDelay(delay_ms);
}

bool NetEqImpl::SetAudioRouting(int routing) {
  const std::scoped_lock lock(lock_);
  local_cng_.EnableFading(routing == kFadingNoiseRouting);
  return true;
}

bool NetEqImpl::SetExternalJitterInfo(int jitter_ms, bool flagged) {
  const std::scoped_lock lock(lock_);
  // The present minimum delay goes into the estimate. When no value comes back, the derived
  // minimum stays as it was and the result is false.
  const auto minimum_ms = external_jitter_.Update(jitter_ms, flagged, delay_manager_.GetMinimumDelay());
  return minimum_ms && delay_manager_.SetDerivedMinimumDelay(*minimum_ms);
}

int NetEqImpl::LeastRequiredDelayMs() const {
  const std::scoped_lock lock(lock_);
  return delay_manager_.least_required_delay_ms();
}

void NetEqImpl::SetPlayoutMode(NetEqPlayoutMode mode) {
  const std::scoped_lock lock(lock_);
  // Setting the same mode again keeps the logic object and whatever it has gathered; another mode
  // replaces it.
  if (decision_logic_->playout_mode() != mode) CreateDecisionLogic(mode);
}

NetEqPlayoutMode NetEqImpl::PlayoutMode() const {
  const std::scoped_lock lock(lock_);
  return decision_logic_->playout_mode();
}

int NetEqImpl::NetworkStatistics(NetEqNetworkStatistics* statistics) {
  const std::scoped_lock lock(lock_);
  // Sound waits in two places: still encoded in the packet buffer, and decoded but unplayed in the
  // sync buffer.
  const int samples = packet_buffer_.NumSamplesInBuffer(decoders_, decoder_frame_length_) +
                      static_cast<int>(path_->sync_buffer.FutureLength());
  statistics_.GetNetworkStatistics(sample_rate_hz_, samples, decision_logic_->packet_length_samples(),
                                   delay_manager_, statistics);
  return kOk;
}

void NetEqImpl::WaitingTimes(std::vector<int>* waiting_times) {
  const std::scoped_lock lock(lock_);
  statistics_.WaitingTimes(waiting_times);
}

void NetEqImpl::GetRtcpStatistics(RtcpStatistics* statistics) {
  const std::scoped_lock lock(lock_);
  // With a null pointer the statistics aren't queried at all, so the report period isn't touched
  // either.
  if (statistics != nullptr) rtcp_.GetStatistics(false, statistics);
}

void NetEqImpl::GetRtcpStatisticsNoReset(RtcpStatistics* statistics) {
  const std::scoped_lock lock(lock_);
  if (statistics != nullptr) rtcp_.GetStatistics(true, statistics);
}

void NetEqImpl::EnableVad() {
  const std::scoped_lock lock(lock_);
  vad_.Enable();
}

void NetEqImpl::DisableVad() {
  const std::scoped_lock lock(lock_);
  vad_.Disable();
}

bool NetEqImpl::GetPlayoutTimestamp(uint32_t* timestamp) {
  const std::scoped_lock lock(lock_);
  // FlushBuffers sets this flag again, so the answer is also false between a flush and the next
  // packet. The output is then left unwritten.
  if (first_packet_) return false;
  *timestamp = timestamp_scaler_.ToExternal(playout_timestamp_);
  return true;
}

int NetEqImpl::LastError() {
  const std::scoped_lock lock(lock_);
  return error_code_;
}

int NetEqImpl::LastDecoderError() {
  const std::scoped_lock lock(lock_);
  return decoder_error_code_;
}

void NetEqImpl::FlushBuffers() {
  const std::scoped_lock lock(lock_);
  VRTC_LOG(kLogVerbose) << "FlushBuffers";
  packet_buffer_.Flush();
  lbr_stream_.Flush();
  path_->sync_buffer.Flush();
  // Leaves just the stretch that the next sound blends into. It has to come after the sync
  // buffer's flush.
  path_->sync_buffer.SetFutureLength(path_->expand.overlap_length());
  // Brings the decoding position in line with the emptied sync buffer. last_decoded_ is kept, so
  // DecodedRtpInfo still answers after a flush.
  timestamp_ = path_->sync_buffer.end_timestamp();
  recent_frames_.Clear();
  first_packet_ = true;
}

void NetEqImpl::PacketBufferStatistics(int* current_packets, int* max_packets) const {
  const std::scoped_lock lock(lock_);
  *current_packets = static_cast<int>(packet_buffer_.NumPacketsInBuffer());
  *max_packets = static_cast<int>(packet_buffer_.MaxNumPackets());
}

int NetEqImpl::DecodedRtpInfo(int* sequence_number, uint32_t* timestamp) const {
  const std::scoped_lock lock(lock_);
  if (!last_decoded_) return kFail;
  *sequence_number = last_decoded_->sequence_number;
  *timestamp = timestamp_scaler_.ToExternal(last_decoded_->timestamp);
  return kOk;
}

int NetEqImpl::EnableRecap() {
  const std::scoped_lock lock(lock_);
  // Enabling twice keeps the running replay. A new one starts at the present rate and hears of
  // later changes through SetSampleRateAndChannels.
  if (recap_) return kOk;
  if (recap_factory_) {
    recap_ = recap_factory_(sample_rate_hz_, config_.replay_packet_capacity, config_.replay_length_seconds,
                            decoders_);
  }
  // A missing factory and a factory that returns null give the same code, which is returned but
  // not stored for LastError.
  return recap_ ? int{kOk} : int{kInvalidPointer};
}

int NetEqImpl::DisableRecap() {
  const std::scoped_lock lock(lock_);
  recap_.reset();
  return kOk;
}

int NetEqImpl::StartRecap() {
  const std::scoped_lock lock(lock_);
  return recap_ ? recap_->StartRecap() : int{kOtherError};
}

int NetEqImpl::StopRecap() {
  const std::scoped_lock lock(lock_);
  return recap_ ? recap_->StopRecap(true) : int{kOtherError};
}

int NetEqImpl::PullRecapArray(uint8_t* available) {
  const std::scoped_lock lock(lock_);
  return recap_ ? recap_->FullRecapArray(available) : int{kFail};
}

// Before the first packet, the frame length is the 20 ms default and the operation is
// kOperationNormal.
int NetEqImpl::GetNetEqSimpleStatus(int* packets, int* max_packets, int* frame_length, int* last_operation) {
  const std::scoped_lock lock(lock_);
  *packets = static_cast<int>(packet_buffer_.NumPacketsInBuffer());
  *max_packets = static_cast<int>(packet_buffer_.MaxNumPackets());
  *frame_length = decoder_frame_length_;
  *last_operation = last_operation_;
  return kOk;
}

int NetEqImpl::MaxMinTSInNetEQ(uint32_t* highest, uint32_t* lowest) {
  const std::scoped_lock lock(lock_);
  // The result is 0 even when the buffer is empty, so a caller who must notice that has to preset
  // both outputs.
  if (const auto timestamps = packet_buffer_.HighestTimestamp()) {
    *highest = timestamps->highest;
    *lowest = timestamps->lowest;
  }
  return kOk;
}

int NetEqImpl::GetMaxMinSeqNumber(uint32_t* max, uint32_t* min) {
  const std::scoped_lock lock(lock_);
  *max = *min = kNoSequenceNumber;
  // Both outputs already hold kNoSequenceNumber here, so they are defined on failure too. Real
  // numbers have 16 bits and can't be mistaken for that 32-bit value.
  if (first_packet_) return kFail;
  if (highest_extracted_) *max = *highest_extracted_;
  if (lowest_extracted_) *min = *lowest_extracted_;
  // Reading starts a new span: a second call with nothing taken out in between gives
  // kNoSequenceNumber twice.
  highest_extracted_.reset();
  lowest_extracted_.reset();
  return kOk;
}

int NetEqImpl::GetMaxDelayInJitter(uint32_t* delay) {
  const std::scoped_lock lock(lock_);
  // Returns 0 without writing the output, so the caller's own value stays until a packet has come.
  if (first_packet_) return kOk;
  *delay = 0;
  // In this mode the distance to the next packet during comfort noise is reported as no delay.
  // Otherwise both ends of the lead are converted to RTP units and subtracted: where the RTP clock
  // runs at half the output rate, 320 samples are reported as 160. The unsigned subtraction also
  // holds across a wrap.
  if (dtx_mode_ == kDtxMode2 && PlaysComfortNoise()) return kOk;
  // Play-out leaps over gaps of a second and more, like the one that is left when the machine has slept.
  const uint32_t lead = packet_buffer_.Lead(playout_timestamp_, Milliseconds(1000));
  *delay = timestamp_scaler_.ToExternal(playout_timestamp_ + lead) -
           timestamp_scaler_.ToExternal(playout_timestamp_);
  return kOk;
}

int NetEqImpl::GetCodecDelayMs() {
  const std::scoped_lock lock(lock_);
  const AudioDecoder* const decoder = decoders_.GetActiveDecoder();
  if (!aac_output_ || decoder == nullptr) return 0;
  // The sender had to fill the newest packet first, and on average it came half its length ago.
  const int newest_packet = decoder_frame_length_ * 3 / 2;
  // The AAC output counts interleaved samples, hence the division. For frames of 1024 at 48000 Hz
  // in stereo, with 2048 values held, this is 1536 + 1024 = 2560 samples, which the next line cuts
  // down to 53 ms before it adds the decoder's own delay.
  const int samples = newest_packet + aac_output_->delay() / static_cast<int>(path_->channels());
  return samples / Milliseconds(1) + decoder->CodingDelayMs();
}

bool NetEqImpl::SetOriginalPackSize(int pack_size_samples, int frames_per_packet, int header_field) {
  const std::scoped_lock lock(lock_);
  // Refused before anything is stored, so the packet size, the repeat counter and the statistics
  // keep matching each other.
  if (pack_size_samples < 1) return false;
  sender_packet_size_ = pack_size_samples;
  repeat_counter_.SetFramesPerPacket(frames_per_packet);
  statistics_.SetOrigPackSize(pack_size_samples, header_field);
  return true;
}

int NetEqImpl::SetDtxMode(DtxModes mode) {
  const std::scoped_lock lock(lock_);
  dtx_mode_ = mode;
  return kOk;
}

const SyncBuffer* NetEqImpl::sync_buffer_for_test() const {
  const std::scoped_lock lock(lock_);
  // The lock covers only the fetching of the pointer, not its use. The pointer is valid until
  // SetSampleRateAndChannels replaces the path, so a test has to fetch it again after a change of
  // rate or channels.
  return &path_->sync_buffer;
}

}  // namespace VoctaRTC
