// libavformat as the other end of a standard RTP stream, without sockets.
#pragma once

#include "common_rtp/rtp_records.h"
#include "testing/transport/transport_tools.h"

namespace VoctaRTC::test {

// VP8, or H.264 with start codes, as packets of at most 500 bytes. A sender report is among them.
Packets PeerPacketize(RtpVideoCodecTypes codec, int payload_type, const Packets& frames);

// The frames in VP8 packets of the payload type 100.
Packets PeerDepacketizeVp8(const Packets& packets);

}  // namespace VoctaRTC::test
