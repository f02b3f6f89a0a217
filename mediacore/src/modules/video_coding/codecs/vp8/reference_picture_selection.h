#pragma once

#include <cstdint>

namespace VoctaRTC {

// Recovery without key frames over standard RTCP. Golden and alt-ref take turns: one is known to have arrived
// and repairs losses, while the other is renewed and waits for its RPSI. Times are RTP timestamps.
class ReferencePictureSelection {
 public:
  void Init() { *this = {}; }
  void SetRtt(int32_t rtt_ms) { rtt_ticks_ = 90u * rtt_ms; }

  void ReceivedRPSI(int32_t picture_id);
  // Whether to send a refresh: at most one in a round-trip time.
  bool ReceivedSLI(uint32_t now);

  // What libvpx may reference and update for the next frame.
  int EncodeFlags(int32_t picture_id, bool send_refresh, uint32_t now);
  void EncodedKeyFrame(int32_t picture_id);

 private:
  bool golden_is_next_ = true;
  bool golden_established_ = false;
  bool ref_acknowledged_ = false;
  int32_t last_ref_picture_id_ = 0;
  uint32_t last_ref_update_ts_ = 0;
  uint32_t last_refresh_ts_ = 0;
  uint32_t rtt_ticks_ = 0;
};

}  // namespace VoctaRTC
