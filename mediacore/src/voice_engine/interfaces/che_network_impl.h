#pragma once

#include "voice_engine/interfaces/che_base_impl.h"
#include "voice_engine/interfaces/che_network.h"

namespace VoctaRTC {

class ChENetworkImpl final : public EngineInterface<ChENetwork> {
 public:
  // What the loudspeaker plays, as of the last RTCP packet.
  struct PlayoutPosition {
    uint32_t timestamp = 0;
    uint16_t delay_ms = 0;  // from the decoder to the loudspeaker
  };

  ChENetworkImpl(SharedData& shared, ChEBaseImpl& base) : EngineInterface(shared), base_(base) {}

  int RegisterExternalTransport(Transport& transport) override;
  int DeRegisterExternalTransport() override;
  int RegisterChETransport(ChETransport& transport) override;
  int DeRegisterChETransport() override;
  int ReceivedRTPPacket(const void* packet, int length) override;
  int ReceivedRTCPPacket(const void* packet, int length) override;
  int ReceivedRawPacket(uint32_t uid, const void* packet, uint16_t length, int payload_type,
                        uint32_t timestamp, uint16_t sequence_number) override;

  const PlayoutPosition& playout_position() const { return playout_position_; }

 private:
  // Leaves the position as it is, with the error recorded, when it can't be read.
  void UpdatePlayoutPosition();

  ChEBaseImpl& base_;
  PlayoutPosition playout_position_;
};

}  // namespace VoctaRTC
