#include "video_engine/send/send_transport.h"

#include "common_video/video_mode.h"
#include "profile/device_profile.h"
#include "system_wrappers/clock.h"

namespace vocta::media {

using namespace VoctaRTC;

namespace {

constexpr uint32_t kMinEstimateBps = 100000;
// Around an RTP packet: 40 bytes of the message to the relay, and up to 25 of the encryption.
constexpr uint16_t kMaxEnvelopeSize = 65;

}  // namespace

SendTransport::SendTransport(int cores, ProcessThread& processThread, VideoCodingModule& coding,
                             ViEUnpacker& unpacker)
    : m_unpacker(unpacker),
      m_bitrateController(BitrateController::CreateBitrateController(Clock::GetRealTimeClock(), false)),
      m_estimator(m_remb, *Clock::GetRealTimeClock(), kMinEstimateBps, kAimdControl),
      m_packer(kVideoEngineId, cores, processThread, coding, *m_bitrateController) {}

bool SendTransport::open() {
  close();  // first, for a module that ends takes the back channel's way out with it
  m_rtp = RtpRtcp::CreateRtpRtcp({.id = kVideoEngineId,
                                  .receive_statistics = &m_unpacker.GetReceiveStatistics(),
                                  .outgoing_transport = &m_packer,
                                  .bandwidth_callback = m_bitrateController->CreateRtcpBandwidthObserver(),
                                  .remote_bitrate_estimator = &m_estimator,
                                  .paced_sender = &m_packer.GetPacedSender()});
  m_rtp->SetMaxTransferUnit(kIpPacketSize - kMaxEnvelopeSize);
  // The frames' times are a clock that goes on when the application starts again; receivers follow a jump
  // only after seconds.
  m_rtp->SetStartTimestamp(0);
  m_rtp->SetREMBStatus(false);
  m_remb.AddRembSender(m_rtp.get());
  m_remb.AddReceiveChannel(m_rtp.get());
  followTransportMode();
  m_unpacker.SetRemoteBitrateEstimator(&m_estimator);
  m_unpacker.SetRtpRtcpModule(m_rtp.get());
  return m_packer.Init(*m_rtp);
}

void SendTransport::close() {
  m_unpacker.SetRtpRtcpModule(nullptr);
  m_unpacker.SetRemoteBitrateEstimator(nullptr);
  m_remb.RemoveRembSender(m_rtp.get());
  m_remb.RemoveReceiveChannel(m_rtp.get());
  m_rtp.reset();
}

void SendTransport::followTransportMode() {
  if (g_tv_fec) {
    m_rtp->DeregisterSendRtpHeaderExtension(kRtpExtensionVideoRotation);
  } else {
    m_rtp->RegisterSendRtpHeaderExtension(kRtpExtensionVideoRotation,
                                          static_cast<uint8_t>(get(profile::kCvoId)));
  }
}

}  // namespace vocta::media
