#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "modules/audio_coding/codecs/acm_common_defs.h"
#include "system_wrappers/threads/rw_lock_wrapper.h"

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
  ACMGenericCodec(const ACMGenericCodec&) = delete;
  ACMGenericCodec& operator=(const ACMGenericCodec&) = delete;

  // Does nothing when the encoder already runs, unless forced. The parameters come back with what VAD and DTX
  // were really set to.
  int32_t InitEncoder(VrtcACMCodecParams* params, bool force);
  // Starts anew with the same parameters.
  int32_t ResetEncoder();
  void DestructEncoder();
  // Frees an encoder instance of this codec that isn't its own. Null is ignored.
  void DestructEncoderInst(void* instance);
  bool EncoderInitialized() const;
  int32_t EncoderParams(VrtcACMCodecParams* params) const;
  virtual int32_t EncoderSampFreq(uint16_t* hz) const;

  // Takes exactly 10 ms of interleaved samples. A block with the timestamp of the one before replaces it.
  // Returns 0; -n when the n oldest samples had to make room; or -1.
  int32_t Add10MsData(uint32_t timestamp, std::span<const int16_t> samples);
  bool HasFrameToEncode() const;
  // Encodes one frame into `payload`, which has room for kMaxPayloadBytes. Returns its length; 0 when there
  // is no full frame yet; 1 with kEncodingNothing when a frame was used up but there is nothing to send; or
  // -1. `timestamp` is that of the frame's first sample.
  int32_t Encode(std::span<uint8_t> payload, uint32_t* timestamp, VrtcACMEncodingType* type);
  uint32_t EarliestTimestamp() const;
  // Returns how many samples of each channel a full frame still lacks.
  int32_t SamplesLeftToEncode() const;
  // Samples that were dropped because nobody encoded them.
  uint32_t NoMissedSamples() const;
  void ResetNoMissedSamples();
  // Counts samples that were dropped before they came here.
  void IncreaseNoMissedSamples(int16_t samples);

  int32_t SetBitRate(int32_t bit_rate);
  // DTX brings VAD with it. The flags come back as they were really set.
  int32_t SetVAD(bool* dtx_on, bool* vad_on, ACMVADMode mode);
  // Whether DTX must leave nothing out for now: it takes the long notes of a song for silence.
  void SendAll(bool all);

  // Sets the id that the trace shows for this codec.
  void SetUniqueID(int32_t id) { trace_id_ = id; }

  // What few codecs can do.
  virtual bool HasInternalFEC() const { return false; }
  virtual int32_t SetFEC(bool enable) { return -1; }
  virtual int32_t SetPacketLossRate(int32_t percent) { return 0; }
  virtual int32_t SetOpusMaxBandwidth(int32_t hz);
  virtual int32_t ReplaceInternalDTX(bool replace) { return -1; }
  virtual int32_t IsInternalDTXReplaced(bool* replaced);
  virtual int32_t GetEstimatedBandwidth() { return -1; }
  virtual int32_t SetEstimatedBandwidth(int32_t bandwidth) { return -1; }
  // The last frame as the codec itself would repeat it; returns its length.
  virtual int32_t GetRedPayload(std::span<uint8_t> payload) { return -1; }
  virtual int32_t UpdateDecoderSampFreq(int16_t codec_id) { return 0; }
  virtual int32_t UpdateEncoderSampFreq(uint16_t hz);
  virtual int32_t ConfigISACBandwidthEstimator(uint8_t frame_ms, uint16_t rate, bool enforce);
  virtual int32_t SetISACMaxPayloadSize(uint16_t bytes);
  virtual int32_t SetISACMaxRate(uint32_t rate);
  virtual int32_t REDPayloadISAC(int32_t rate, int16_t bandwidth, std::span<uint8_t> payload);
  // How the codec's own DTX made the last payload: 0 normal, 1 empty, 2 refresh of the noise.
  virtual int32_t GetOQTADTXPkgStatus() const { return 0; }
  // Bytes at the end of the last payload that repeat earlier sound at a low bit rate.
  virtual int32_t GetLbrDataLength() const { return 0; }

 protected:
  // The functions below run under the lock.
  explicit ACMGenericCodec(int32_t codec_id);

  virtual int32_t InternalCreateEncoder() { return 0; }
  virtual int32_t InternalInitEncoder(const VrtcACMCodecParams& params) { return 0; }
  virtual void InternalDestructEncoder() {}
  virtual void InternalDestructEncoderInst(void* instance) {}
  // Encodes one frame, all channels interleaved. Returns the payload's length, which may be 0, or -1.
  virtual int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) = 0;

  virtual int32_t Add10MsDataSafe(uint32_t timestamp, std::span<const int16_t> samples);
  virtual int32_t SetBitRateSafe(int32_t bit_rate);
  // Whether the codec finds silence itself; it then has these two of its own.
  virtual bool HasInternalDTX() const { return false; }
  virtual int32_t EnableDTX();
  virtual int32_t DisableDTX();

  // Return -1, and tell the trace why.
  int32_t Fail(const char* message) const;
  int32_t Warn(const char* message) const;

  const int32_t codec_id_;
  const CodecInst codec_;      // as the table has it
  VrtcACMCodecParams params_;  // of the last initialisation
  bool dtx_on_ = false;
  bool sends_all_ = false;
  std::atomic<int32_t> trace_id_ = 0;

 private:
  struct FreeVad {
    void operator()(VrtcVadInst* vad) const;
  };
  struct FreeCng {
    void operator()(CngEncoderInst* encoder) const;
  };

  int32_t InitEncoderSafe(VrtcACMCodecParams* params, bool force);
  int32_t SetVADSafe(bool* dtx_on, bool* vad_on, ACMVADMode mode);
  int32_t EnableVAD(ACMVADMode mode);
  void DisableVAD();
  void ClearBuffers();

  // Both count the samples of all channels together.
  size_t SamplesPer10Ms() const;
  size_t SamplesPerFrame() const;
  bool HasSpeech(std::span<const int16_t> samples) const;
  int32_t EncodeNoise(std::span<const int16_t> samples, std::span<uint8_t> payload);
  void Consume(size_t samples);
  uint32_t FirstTimestamp() const;

  const std::unique_ptr<RWLockWrapper> codec_lock_;
  bool encoder_exists_ = false;
  bool encoder_ready_ = false;

  // What waits to be encoded, the oldest first. They never grow beyond what they had room for at first.
  std::vector<int16_t> samples_;
  std::vector<uint32_t> timestamps_;  // one for each 10 ms
  uint32_t previous_timestamp_ = 0xD87F3F9F;
  uint32_t missed_samples_ = 0;

  std::unique_ptr<VrtcVadInst, FreeVad> vad_;  // null while VAD is off
  ACMVADMode vad_mode_ = kVadQuality;
  std::unique_ptr<CngEncoderInst, FreeCng> cng_encoder_;  // null while DTX is off
  bool in_noise_ = false;                                 // the last frame was sent as comfort noise
};

}  // namespace VoctaRTC::acm2
