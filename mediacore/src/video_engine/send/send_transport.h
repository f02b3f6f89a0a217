#pragma once

#include <memory>

#include "video_engine/receive/vie_remb.h"
#include "video_engine/receive/vie_unpacker.h"
#include "video_engine/receive/wrapping_bitrate_estimator.h"
#include "video_engine/send/vie_packer.h"

namespace vocta::media {

// The RTP module through which frames and back-channel messages leave, with the packer and the bitrate
// modules around it.
class SendTransport {
 public:
  // All are lent. `unpacker` is the one that all users share.
  SendTransport(int cores, VoctaRTC::ProcessThread& processThread, VoctaRTC::VideoCodingModule& coding,
                VoctaRTC::ViEUnpacker& unpacker);
  ~SendTransport() { close(); }

  // Makes a new RTP module, while nothing is sent and the process thread stands still.
  bool open();
  // Called after `g_tv_fec` has changed.
  void followTransportMode();

  VoctaRTC::ViEPacker& packer() { return m_packer; }
  // May not be called before `open`.
  VoctaRTC::RtpRtcp& rtp() { return *m_rtp; }

 private:
  void close();

  VoctaRTC::ViEUnpacker& m_unpacker;
  const std::unique_ptr<VoctaRTC::BitrateController> m_bitrateController;
  VoctaRTC::VieRemb m_remb;
  VoctaRTC::WrappingBitrateEstimator m_estimator;
  VoctaRTC::ViEPacker m_packer;
  std::unique_ptr<VoctaRTC::RtpRtcp> m_rtp;
};

}  // namespace vocta::media
