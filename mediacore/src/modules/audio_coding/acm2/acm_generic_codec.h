#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "modules/audio_coding/acm2/acm_common_defs.h"
#include "system_wrappers/rw_lock_wrapper.h"

struct CngEncoderInst;
struct VrtcVadInst;

namespace VoctaRTC::acm2 {

// A codec as the sender sees it: takes 10 ms blocks and gives payloads, one for each full frame. It finds the
// silent frames and, for codecs that don't do so themselves, sends a description of the noise in their place.
// Callable from any thread. Results are 0 or a count, and negative for a failure.
class ACMGenericCodec {
 public:
  static constexpr int kBufferSamples = 7680;  // of all channels together
  static constexpr int kMaxPayloadBytes = 7680;

  virtual ~ACMGenericCodec();

  // Nothing happens when the encoder already runs, unless forced. The parameters come back with what VAD and
  // DTX were really set to.
  int32_t InitEncoder(VrtcACMCodecParams* params, bool force);
  // Starts anew with the same parameters.
  int32_t ResetEncoder();
  void DestructEncoder();
  bool EncoderInitialized() const;
  int32_t EncoderParams(VrtcACMCodecParams* params) const;

  // Takes exactly 10 ms of interleaved samples. A block with the timestamp of the one before replaces it.
  // Returns 0; -n when the n oldest samples had to make room; or -1.
  int32_t Add10MsData(uint32_t timestamp, std::span<const int16_t> samples, int channels);
  bool HasFrameToEncode() const;
  // Encodes one frame into `payload` (kMaxPayloadBytes). Returns its length; 0 when there is no full frame
  // yet; 1 with kEncodingNothing when a frame was used up but there is nothing to send; or -1. `timestamp` is
  // that of the frame's first block.
  int32_t Encode(std::span<uint8_t> payload, uint32_t* timestamp, VrtcACMEncodingType* type);
  uint32_t EarliestTimestamp() const;
  int32_t SamplesLeftToEncode() const;
  // Samples that were dropped because nobody encoded them.
  uint32_t NoMissedSamples() const;
  void ResetNoMissedSamples();

  int32_t SetBitRate(int32_t bit_rate);
  // DTX makes VAD necessary. The flags come back as they were really set.
  int32_t SetVAD(bool* dtx_on, bool* vad_on, ACMVADMode* mode);
  int32_t ReplaceInternalDTX(bool replace);
  int32_t IsInternalDTXReplaced(bool* replaced);
  int32_t GetEstimatedBandwidth();
  int32_t SetEstimatedBandwidth(int32_t bandwidth);
  // The last frame as the codec itself would repeat it; returns its length.
  int32_t GetRedPayload(std::span<uint8_t> payload);

  // For the trace.
  void SetUniqueID(uint32_t id) { trace_id_ = id; }

  // What few codecs can do.
  bool has_internal_fec() const { return codec_has_fec_; }
  virtual int32_t SetFEC(bool enable);
  virtual int32_t SetPacketLossRate(int32_t percent);
  virtual int32_t SetOpusMaxBandwidth(int32_t hz);
  virtual int32_t UpdateDecoderSampFreq(int16_t codec_id);
  virtual int32_t UpdateEncoderSampFreq(uint16_t hz);
  virtual int32_t ConfigISACBandwidthEstimator(uint8_t frame_ms, uint16_t rate, bool enforce);
  virtual int32_t SetISACMaxPayloadSize(uint16_t bytes);
  virtual int32_t SetISACMaxRate(uint32_t rate);
  // How the codec's own DTX made the last payload: 0 normal, 1 empty, 2 refresh of the noise.
  virtual int32_t GetOQTADTXPkgStatus() const { return 0; }
  // Bytes at the end of the last payload that repeat earlier sound at a low bit rate.
  virtual int32_t GetLbrDataLength() const { return 0; }
};

}  // namespace VoctaRTC::acm2
