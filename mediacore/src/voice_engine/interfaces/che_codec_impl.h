/*
 * Declares the codec part of the engine's API as a class without fields of its own, whose methods
 * work on the SharedData it's constructed with.
 */
#pragma once

#include "voice_engine/interfaces/che_codec.h"
#include "voice_engine/shared_data.h"

namespace VoctaRTC {

class ChECodecImpl final : public EngineInterface<ChECodec> {
 public:
  using EngineInterface::EngineInterface;

  int NumOfCodecs() override;
  int GetCodec(int index, CodecInst& codec) override;
  int SetSendCodec(const CodecInst& codec) override;
  int GetSendCodec(CodecInst& codec) override;
  int GetRecCodec(CodecInst& codec) override;
  int SetVADStatus(bool enable, int mode, bool disable_dtx) override;
  int GetVADStatus(bool& enabled, int& mode, bool& dtx_disabled) override;
  int SetDtxMode(DtxModes mode) override;
  int SetREDStatus(bool enable) override;
  // The result repeats `enabled` as 1 or 0 and isn't an error code.
  int GetREDStatus(bool& enabled) override;
  int StartAudioFileRecord() override;
  int StopAudioFileRecord() override;
};

}  // namespace VoctaRTC
