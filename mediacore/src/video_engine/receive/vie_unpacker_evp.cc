// The evp mode: a back-channel manager and a FEC decoder for each user.

#include <mutex>
#include <utility>

#include "common_video/video_mode.h"
#include "video_engine/receive/vie_unpacker.h"

namespace VoctaRTC {
namespace {

constexpr size_t kMinEvpPacketSize = 24;
// The measured rate times this is reported: the low stream takes about a fifth of what the line would carry.
constexpr int kLowStreamFactor = 5;

}  // namespace

ViEUnpacker::RemoteUser::RemoteUser(uint32_t uid) : manager(*BcManager::Instance()) { manager.set_uid(uid); }

int ViEUnpacker::ReceiveEvpPacket(uint32_t uid, const PacketInfo& packet, int requested_stream) {
  RemoteUser& user = InsertRemoteUser(uid, requested_stream);
  if (!user.decoder) CreateDecoder(uid, user, packet.stream());
  RTPHeader header;
  if (!header_parser_->Parse(packet.bytes(), &header))
    return trace_.Fail("Incoming packet: Invalid RTP header");
  if (packet.length < kMinEvpPacketSize) return -1;
  return user.decoder->Decode(packet.bytes(), packet.frameKind == PacketInfo::kKeyFrame);
}

ViEUnpacker::RemoteUser& ViEUnpacker::InsertRemoteUser(uint32_t uid, int requested_stream) {
  std::unique_lock hold(users_lock_);
  const auto [entry, is_new] = users_.try_emplace(uid, uid);
  hold.unlock();
  RemoteUser& user = entry->second;
  ViEUnpackerBcManager* const encoder = encoder_;
  if (is_new && encoder) encoder->RegisterBcManager2Encoder(uid, &user.manager);
  user.manager.SetRequestedStreamType(requested_stream);
  return user;
}

void ViEUnpacker::CreateDecoder(uint32_t uid, RemoteUser& user, int stream) {
  auto decoder = std::make_unique<FecDecoder>(uid, buffers_frames_);
  user.manager.SetDecoderStatusHandler(decoder.get());
  decoder->set_bc_manager(&user.manager);
  decoder->RegisterDecodeCallBack(this);
  {
    std::scoped_lock hold(users_lock_);
    user.decoder = std::move(decoder);
  }
  if (ViEUnpackerReceiver* const receiver = receiver_) receiver->RegisterDecoderBcManager(uid, &user.manager);
  // This is done now, for a change of stream discards what has come, and the first packet is part of a key
  // frame.
  HandleStreamTypeChange(uid, stream);
}

int32_t ViEUnpacker::OnReceivedPayloadData(uint32_t uid, std::span<const uint8_t> frame,
                                           const VrtcRTPHeader& header, int) {
  ViEUnpackerReceiver* const receiver = receiver_;
  return receiver ? receiver->OnReceivePayload(uid, frame, header) : -1;
}

ViEUnpacker::RemoteUser* ViEUnpacker::FindUser(uint32_t uid) {
  const auto found = users_.find(uid);
  return found == users_.end() ? nullptr : &found->second;
}

FecDecoder* ViEUnpacker::FindDecoder(uint32_t uid) {
  const RemoteUser* const user = FindUser(uid);
  return user ? user->decoder.get() : nullptr;
}

// --- Steering

int ViEUnpacker::HandleStreamTypeChange(uint32_t uid, int stream) {
  std::scoped_lock hold(lock_);
  RemoteUser* const user = FindUser(uid);
  if (!user) return kUnknownUser;
  if (!user->decoder) return kNoDecoder;
  if (std::exchange(user->stream, stream) != stream) {
    user->decoder->ResetBwEst(stream == vocta::media::kSmallStream ? kLowStreamFactor : 1);
  }
  return 0;
}

int ViEUnpacker::RequestRemoteKeyFrame(uint32_t uid) {
  std::scoped_lock hold(users_lock_);
  const RemoteUser* const user = FindUser(uid);
  if (!user) {
    trace_(kTraceError, "%s : request key frame : uid %u is not valid", __func__, uid);
    return kUnknownUser;
  }
  if (!user->decoder) {
    trace_(kTraceError, "%s : the FEC decoder (%u) is null", __func__, uid);
    return kNoDecoder;
  }
  user->decoder->send_intra_request();
  return 0;
}

bool ViEUnpacker::StopDecodeThread(uint32_t uid) {
  std::scoped_lock hold(lock_);
  FecDecoder* const decoder = FindDecoder(uid);
  return !decoder || decoder->StopDecodeThread();
}

void ViEUnpacker::RemoveRemoteVideo(uint32_t uid) {
  std::scoped_lock hold(lock_);
  std::unique_lock hold_users(users_lock_);
  const auto removed = users_.extract(uid);
  hold_users.unlock();  // its decoder waits for its thread as it ends
}

void ViEUnpacker::DeleteAllFarendParticipants() {
  std::scoped_lock hold(lock_);
  while (!users_.empty()) RemoveRemoteVideo(users_.begin()->first);
}

void ViEUnpacker::RegisterAllBackChannelManager() {
  std::scoped_lock hold(lock_);
  BcManager::Instance()->Reset();
  ViEUnpackerBcManager* const encoder = encoder_;
  for (auto& [uid, user] : users_) {
    user.manager.Reset();
    if (encoder) encoder->RegisterBcManager2Encoder(uid, &user.manager);
  }
}

// --- Questions

int ViEUnpacker::GetLossRateAfterFec(uint32_t uid) {
  std::scoped_lock hold(lock_);
  const FecDecoder* const decoder = FindDecoder(uid);
  return g_tv_fec && decoder ? static_cast<int>(decoder->loss_after_fec() * 100) : 0;
}

int ViEUnpacker::GetFecDecoderDelayInMs(uint32_t uid) {
  std::scoped_lock hold(lock_);
  const FecDecoder* const decoder = FindDecoder(uid);
  return g_tv_fec && decoder ? decoder->GetVideoDelayInMs() : 0;
}

int ViEUnpacker::SetFecDecoderDelayInMs(uint32_t uid, int delay_ms) {
  std::scoped_lock hold(lock_);
  FecDecoder* const decoder = FindDecoder(uid);
  if (g_tv_fec && decoder && delay_ms >= 0) decoder->SetVideoDelay(delay_ms);
  return 0;
}

int ViEUnpacker::SetRequestedStreamType2Bcm(uint32_t uid, int stream) {
  std::scoped_lock hold(lock_);
  RemoteUser* const user = FindUser(uid);
  if (!g_tv_fec || !user) return -1;
  user->manager.SetRequestedStreamType(stream);
  return 0;
}

int64_t ViEUnpacker::GetLastGoodBadMsgTime(uint32_t uid) {
  std::scoped_lock hold(lock_);
  const RemoteUser* const user = FindUser(uid);
  return g_tv_fec && user ? user->manager.GetLastGoodBadInfoMsgTime() : -1;
}

}  // namespace VoctaRTC
