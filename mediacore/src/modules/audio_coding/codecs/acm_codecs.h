/*
 * Declares one subclass of ACMGenericCodec for each codec family, overriding just the hooks in
 * which it differs. Those that have a library encoder own it in a CodecHandle, which
 * InternalDestructEncoder empties. Some fill the handle in InternalCreateEncoder and others in
 * InternalInitEncoder, depending on whether the encoder needs the parameters of the call. CN and
 * RED exist only so that their table entries have an instance.
 */
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/cng/vrtc_cng.h"
#include "codecs/codec_handle.h"
#include "codecs/g722/g722_interface.h"
#include "codecs/hvxc/hvxc_interface.h"
#include "codecs/opus/opus_interface.h"
#include "codecs/oqta/oqta_interface.h"
#include "codecs/silk/silk_interface.h"
#include "modules/audio_coding/codecs/acm_generic_codec.h"

namespace VoctaRTC::acm2 {

// Keeps no state between frames, so it needs neither an encoder handle nor hooks to create or
// destroy one.
class ACMPCM16B : public ACMGenericCodec {
 public:
  explicit ACMPCM16B(int32_t codec_id) : ACMGenericCodec(codec_id) {}

 protected:
  int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) override;
};

// Each channel has its own encoder; a stereo payload holds half a byte of the left and of the right in turn.
class ACMG722 : public ACMGenericCodec {
 public:
  explicit ACMG722(int32_t codec_id) : ACMGenericCodec(codec_id) {}

 protected:
  // Frees an instance that is handed in, not the ones in encoders_. The pointer must come from
  // this codec's own library, as the cast checks nothing, and must not be held by a handle too, or
  // it would be freed twice.
  void InternalDestructEncoderInst(void* instance) override {
    VoctaRtcG722_FreeEncoder(static_cast<G722EncInst*>(instance));
  }
  int32_t InternalInitEncoder(const VrtcACMCodecParams& params) override;
  void InternalDestructEncoder() override;
  int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) override;
  // The payload's clock runs at 8 kHz.
  int32_t Add10MsDataSafe(uint32_t timestamp, std::span<const int16_t> samples) override;

 private:
  using Encoder = CodecHandle<G722EncInst, VoctaRtcG722_FreeEncoder>;
  // The index is the channel; for mono the second handle stays empty.
  std::array<Encoder, 2> encoders_;  // left or mono, right
};

// The encoder depends on the rate and channels of the parameters, so it is created in
// InternalInitEncoder and there is no create hook.
class ACMOpus : public ACMGenericCodec {
 public:
  explicit ACMOpus(int32_t codec_id) : ACMGenericCodec(codec_id) {}

  // Neither this nor the bandwidth below can be set: the value is ignored and the caller gets -1.
  int32_t SetPacketLossRate(int32_t percent) override { return -1; }
  int32_t SetOpusMaxBandwidth(int32_t hz) override { return -1; }

 protected:
  void InternalDestructEncoderInst(void* instance) override {
    VoctaRtcOpus_EncoderFree(static_cast<OpusEncInst*>(instance));
  }
  int32_t InternalInitEncoder(const VrtcACMCodecParams& params) override;
  void InternalDestructEncoder() override { encoder_.reset(); }
  int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) override;
  int32_t SetBitRateSafe(int32_t bit_rate) override;

 private:
  CodecHandle<OpusEncInst, VoctaRtcOpus_EncoderFree> encoder_;
};

class ACMSILK : public ACMGenericCodec {
 public:
  explicit ACMSILK(int32_t codec_id) : ACMGenericCodec(codec_id) {}

  // Belongs to the last frame that was encoded without an error, and is 0 before the first.
  int32_t GetLbrDataLength() const override { return lbr_length_; }

 protected:
  void InternalDestructEncoderInst(void* instance) override {
    VoctaRtcSilk_FreeEncoder(static_cast<SilkEncInst*>(instance));
  }
  int32_t InternalCreateEncoder() override;
  void InternalDestructEncoder() override { encoder_.reset(); }
  int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) override;

 private:
  CodecHandle<SilkEncInst, VoctaRtcSilk_FreeEncoder> encoder_;
  // Atomic because the getter reads it without a lock while frames are being encoded.
  std::atomic<int32_t> lbr_length_ = 0;
};

// The system's own codec, at 16 kHz (OQTA) and 32 kHz (RYXA).
class ACMOQTA : public ACMGenericCodec {
 public:
  // Reading codec_ here relies on the base class being constructed before the members.
  explicit ACMOQTA(int32_t codec_id) : ACMGenericCodec(codec_id), bit_rate_(codec_.rate) {}

  int32_t GetOQTADTXPkgStatus() const override { return dtx_package_status_; }

 protected:
  void InternalDestructEncoderInst(void* instance) override {
    VoctaRtcOqta_FreeEncoder(static_cast<OqtaEncoderInst*>(instance));
  }
  int32_t InternalCreateEncoder() override;
  void InternalDestructEncoder() override { encoder_.reset(); }
  int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) override;
  // The bit rate counts from the next time that the encoder is created.
  int32_t SetBitRateSafe(int32_t bit_rate) override;
  // The encoder finds the pauses itself, so DTX works here without a separate voice detector.
  bool HasInternalDTX() const override { return true; }
  int32_t EnableDTX() override;
  int32_t DisableDTX() override;

 private:
  // The numbers leave the class through GetOQTADTXPkgStatus, so callers depend on them: they must
  // not be renumbered.
  enum PackageStatus : int32_t { kNormal = 0, kEmpty = 1, kRefresh = 2 };

  CodecHandle<OqtaEncoderInst, VoctaRtcOqta_FreeEncoder> encoder_;
  // The rate for the next created encoder. After SetBitRateSafe it may differ from that of the
  // running one.
  int32_t bit_rate_;
  std::atomic<int32_t> dtx_package_status_ = kNormal;
};

// Set up in two steps: InternalCreateEncoder makes the encoder and InternalInitEncoder gives it
// the bit rate.
class ACMHVXC : public ACMGenericCodec {
 public:
  explicit ACMHVXC(int32_t codec_id) : ACMGenericCodec(codec_id) {}

 protected:
  void InternalDestructEncoderInst(void* instance) override {
    VoctaRtcHvxc_FreeEncoder(static_cast<HvxcEncInst*>(instance));
  }
  int32_t InternalCreateEncoder() override;
  int32_t InternalInitEncoder(const VrtcACMCodecParams& params) override;
  void InternalDestructEncoder() override { encoder_.reset(); }
  int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) override;

 private:
  CodecHandle<HvxcEncInst, VoctaRtcHvxc_FreeEncoder> encoder_;
};

// Comfort noise is sent in the pauses of other codecs, never by itself.
class ACMCNG : public ACMGenericCodec {
 public:
  explicit ACMCNG(int32_t codec_id) : ACMGenericCodec(codec_id) {}

 protected:
  void InternalDestructEncoderInst(void* instance) override {
    VrtcCng_FreeEnc(static_cast<CngEncoderInst*>(instance));
  }
  // An instance can be created, but starting it fails here, which keeps it from being used as the
  // sending codec.
  int32_t InternalInitEncoder(const VrtcACMCodecParams& params) override { return -1; }
  int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) override { return -1; }
};

// The module itself repeats payloads; this only holds the place in the table.
class ACMRED : public ACMGenericCodec {
 public:
  explicit ACMRED(int32_t codec_id) : ACMGenericCodec(codec_id) {}

 protected:
  // 0 means no bytes and is not an error, unlike the -1 of ACMCNG.
  int32_t InternalEncode(std::span<const int16_t> frame, std::span<uint8_t> payload) override { return 0; }
};

}  // namespace VoctaRTC::acm2
