#pragma once

#include <cstdint>

#include "common_audio/codec_inst.h"

namespace VoctaRTC {

enum DtxModes : int32_t;
class AudioEngine;

// Chooses how the voice is encoded. Operations return 0, or -1 when they fail, which ChEBase::LastError
// explains; then nothing has changed.
class ChECodec {
 public:
  // Returns null for null.
  static ChECodec* GetInterface(AudioEngine* engine);
  virtual int Release() = 0;

  virtual int NumOfCodecs() = 0;
  virtual int GetCodec(int index, CodecInst& codec) = 0;
  // The codec counts from the next encoded frame on.
  virtual int SetSendCodec(const CodecInst& codec) = 0;
  virtual int GetSendCodec(CodecInst& codec) = 0;
  virtual int GetRecCodec(CodecInst& codec) = 0;

  // Finds silence and, unless `disable_dtx`, doesn't send it. Modes are those of ACMVADMode; others count as
  // 0.
  virtual int SetVADStatus(bool enable, int mode, bool disable_dtx) = 0;
  virtual int GetVADStatus(bool& enabled, int& mode, bool& dtx_disabled) = 0;
  virtual int SetDtxMode(DtxModes mode) = 0;

  // Redundancy repeats each frame in the next packet.
  virtual int SetREDStatus(bool enable) = 0;
  // Returns 1 while it's on.
  virtual int GetREDStatus(bool& enabled) = 0;

  // These start and stop the file that the registered ICMFileObserver made.
  virtual int StartAudioFileRecord() = 0;
  virtual int StopAudioFileRecord() = 0;

 protected:
  ~ChECodec() = default;
};

}  // namespace VoctaRTC
