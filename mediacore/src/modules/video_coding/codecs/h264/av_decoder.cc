#include "modules/video_coding/codecs/h264/av_decoder.h"

#include <algorithm>
#include <utility>

#include "system_wrappers/tick_time.h"

namespace VoctaRTC {

int32_t AVDecoder::InitDecode(const VideoCodec* codec, int32_t cores) {
  if (!codec) return kCodecParameterError;
  settings_ = *codec;
  return OpenDecoder() ? kCodecOk : kCodecError;
}

bool AVDecoder::OpenDecoder() {
  // The parser's model goes on, but the new decoder has none of its pictures.
  parser_.MarkAllDamaged();
  return AVCDecoder_Init(&decoder_);
}

int32_t AVDecoder::Decode(const EncodedImage& image, bool missing_frames,
                          const RTPFragmentationHeader* fragmentation, const CodecSpecificInfo* info,
                          int64_t render_time_ms) {
  int32_t result = CheckInput(image);
  if (result == kCodecOk) {
    const int64_t start_ms = TickTime::Milliseconds();
    const bool intact = DecodeIntact({image.buffer, image.length}, info ? info->h264.frame_number : 0);
    decode_time_ms_ += TickTime::Milliseconds() - start_ms;
    if (!intact || !CopyPicture()) result = kCodecError;
  }
  manager_->OnDecodingResult(result == kCodecOk && picture_.intra, result);
  if (result != kCodecOk) return result;

  frame_.set_timestamp(image.timestamp);
  frame_.set_rotation(image.rotation);
  callback_->Decoded(uid_, frame_);
  return kCodecOk;
}

int32_t AVDecoder::CheckInput(const EncodedImage& image) const {
  if (!image.buffer) return kCodecParameterError;
  if (!callback_) return kCodecUninitialized;
  if (image.length == 0 || !image.complete_frame) return kCodecParameterError;
  return decoder_ ? kCodecOk : kCodecUninitialized;
}

// libavcodec never gives up a delay that an SPS has once asked for, not even a mangled one: all later
// pictures would come out late, and be judged in another's place.
void AVDecoder::FollowSps(std::span<const uint8_t> access_unit) {
  const auto first = TakeNalUnit(access_unit);
  if (first.empty() || NalTypeOf(first[0]) != kNalSps || std::ranges::equal(first, last_sps_)) return;
  last_sps_.assign(first.begin(), first.end());
  if (AVCDecoder_HoldsPicturesBack(decoder_.get())) OpenDecoder();
}

// In a stream of one reference, an I picture does what an IDR picture does, but libavcodec doesn't act on
// that. A picture that damage has made long-term would keep the only place for ever, and all later ones would
// quietly be predicted from it.
bool AVDecoder::ReplacesAllReferences() const {
  const Slice_264& slice = parser_.slice();
  return !parser_.out_of_scope() && slice.type == SliceType::kI && slice.is_reference && !slice.is_idr &&
         slice.sps.num_ref_frames == 1 && !AVCDecoder_HoldsPicturesBack(decoder_.get());
}

void AVDecoder::ForgetEarlierPictures() {
  AVCDecoder_Flush(decoder_.get());
  parser_.MarkEarlierDamaged();
}

bool AVDecoder::DecodeIntact(std::span<const uint8_t> access_unit, uint32_t frame_id) {
  FollowSps(access_unit);
  const bool decodable = parser_.IsDecodable(access_unit, frame_id, /*tentative=*/false);
  if (decodable && ReplacesAllReferences()) ForgetEarlierPictures();
  int pictures = AVCDecoder_DecodeOneFrame(decoder_.get(), access_unit, &picture_);
  const bool held_back = pictures == 0 && AVCDecoder_HoldsPicturesBack(decoder_.get());
  if (pictures == 0 && !held_back && decodable && parser_.slice().type == SliceType::kI) {
    // After a sender's restart the picture order runs backwards, which silences the decoder.
    ForgetEarlierPictures();
    pictures = AVCDecoder_DecodeOneFrame(decoder_.get(), access_unit, &picture_);
  }

  const bool intact = pictures == 1 && picture_.intact;
  if (intact && picture_.intra) damage_since_intra_ = false;
  if (!intact && !held_back) {
    parser_.MarkDamaged();
    damage_since_intra_ = true;
  }
  return decodable && intact && !(parser_.out_of_scope() && damage_since_intra_);
}

bool AVDecoder::CopyPicture() {
  const auto& [y, u, v] = picture_.planes;
  const auto& [stride_y, stride_u, stride_v] = picture_.strides;
  const int chroma_height = (picture_.height + 1) / 2;
  return frame_.CreateFrame(stride_y * picture_.height, y, stride_u * chroma_height, u,
                            stride_v * chroma_height, v, picture_.width, picture_.height, stride_y, stride_u,
                            stride_v) == 0;
}

int32_t AVDecoder::RegisterDecodeCompleteCallback(DecodedImageCallback* callback) {
  callback_ = callback;
  return kCodecOk;
}

int32_t AVDecoder::Release() {
  decoder_.reset();
  return kCodecOk;
}

int32_t AVDecoder::Reset() { return decoder_ ? InitDecode(&settings_, 1) : kCodecUninitialized; }

int32_t AVDecoder::GetDecodeTimeMs() { return std::exchange(decode_time_ms_, 0); }

}  // namespace VoctaRTC
