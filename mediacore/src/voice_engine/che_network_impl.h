#pragma once

#include "voice_engine/che_base_impl.h"
#include "voice_engine/che_network.h"

namespace VoctaRTC {

class ChENetworkImpl final : public EngineInterface<ChENetwork> {
 public:
  ChENetworkImpl(SharedData& shared, ChEBaseImpl& base) : EngineInterface(shared), base_(base) {}

  int RegisterExternalTransport(Transport& transport) override;
  int DeRegisterExternalTransport() override;
  int RegisterChETransport(ChETransport& transport) override;
  int DeRegisterChETransport() override;
  int ReceivedRTPPacket(const void* packet, int length) override;
  int ReceivedRTCPPacket(const void* packet, int length) override;
  int ReceivedRawPacket(uint32_t uid, const void* packet, uint16_t length, int payload_type,
                        uint32_t timestamp, uint16_t sequence_number) override;

 private:
  ChEBaseImpl& base_;
};

}  // namespace VoctaRTC
