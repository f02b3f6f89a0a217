/*
 * Answers questions about a camera from the list of its capabilities, which CreateCapabilityMap
 * fills, and from a table of delays. The list of one device at a time is kept; CapabilitiesOf
 * hands out copies of it, so that counting, indexing and matching run without the lock.
 * GetBestMatchedCapability offers the copy entry by entry to a CapabilityMatcher and returns the
 * index of the last one taken. GetExpectedCaptureDelay compares sizes by the same rule but doesn't
 * use the list.
 */
#include "modules/video_capture/device_info_impl.h"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <mutex>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr size_t kProductIdLength = 128;
constexpr int32_t kDefaultCaptureDelayMs = 120;
constexpr int32_t kMaxCaptureDelayMs = 270;

enum class Fit { kWorse, kSame, kBetter };

// Compares a width or a height with the best so far: larger is better until the request is reached, then
// smaller.
Fit CompareSide(int32_t candidate, int32_t best, int32_t requested) {
  if (candidate == best) return Fit::kSame;
  // With 720 requested, 480 gives way to 1080 and that to 720, but 720 not to 480.
  const bool is_better = best < requested ? candidate > best : candidate >= requested && candidate < best;
  return is_better ? Fit::kBetter : Fit::kWorse;
}

Fit CompareSize(const auto& candidate, const auto& best, int32_t width, int32_t height) {
  // Height decides; width counts only between equal heights.
  const Fit fit = CompareSide(candidate.height, best.height, height);
  return fit != Fit::kSame ? fit : CompareSide(candidate.width, best.width, width);
}

// Once the best rate reaches the request, one between the two is only as good.
Fit CompareRate(int32_t candidate, int32_t best, int32_t requested) {
  // With 30 requested and 60 found, 30 and 45 are kSame, which leaves the choice to OfferFormat,
  // while 15 and 120 are worse.
  if (best >= requested) return candidate >= requested && candidate <= best ? Fit::kSame : Fit::kWorse;
  if (candidate == best) return Fit::kSame;
  return candidate > best ? Fit::kBetter : Fit::kWorse;
}

bool IsCheapToConvert(RawVideoType type) {
  return type == RawVideoType::kI420 || type == RawVideoType::kYV12 || type == RawVideoType::kYUY2;
}

// Is offered a device's capabilities one by one.
class CapabilityMatcher {
 public:
  explicit CapabilityMatcher(const VideoCaptureCapability& requested) : requested_(requested) {}

  // Whether it is the choice now.
  bool Offer(const VideoCaptureCapability& candidate) {
    Fit fit = CompareSize(candidate, best_, requested_.width, requested_.height);
    if (fit == Fit::kSame)
      fit = CompareRate(candidate.maxFrameRate, best_.maxFrameRate, requested_.maxFrameRate);
    if (fit == Fit::kSame) return OfferFormat(candidate);
    // A better size or rate counts only with the requested codec.
    if (fit == Fit::kWorse || candidate.codecType != requested_.codecType) return false;
    best_ = candidate;
    return true;
  }

  const VideoCaptureCapability& best() const { return best_; }

 private:
  bool OfferFormat(const VideoCaptureCapability& candidate) {
    // Until the requested raw type is found, each cheap one offered replaces the last: with kI420
    // requested, kYV12 gives way to kYUY2 and that to kI420.
    const bool better_pixels =
        best_.rawType != requested_.rawType && requested_.rawType != RawVideoType::kUnknown &&
        (candidate.rawType == requested_.rawType || IsCheapToConvert(candidate.rawType));
    // A choice by pixels can bring in another codec; this gets the requested one back, at the
    // exact size.
    const bool better_codec = candidate.width == requested_.width && candidate.height == requested_.height &&
                              candidate.maxFrameRate >= requested_.maxFrameRate &&
                              candidate.codecType == requested_.codecType &&
                              best_.codecType != requested_.codecType;
    if (better_pixels) best_.rawType = candidate.rawType;
    if (better_pixels || better_codec) best_.codecType = candidate.codecType;
    return better_pixels || better_codec;
  }

  const VideoCaptureCapability requested_;
  VideoCaptureCapability best_;
};

}  // namespace

std::optional<DeviceInfoImpl::Capabilities> DeviceInfoImpl::CapabilitiesOf(const char* unique_id) {
  if (!unique_id) return std::nullopt;
  // A hit needs only the shared lock. It is released at the end of this statement, before the
  // exclusive lock is taken, which would otherwise wait for it forever.
  if (std::shared_lock hold(lock_); mapped_device_ && strcasecmp(mapped_device_->c_str(), unique_id) == 0) {
    return capabilities_;
  }
  std::scoped_lock hold(lock_);
  // Forgotten first, so that after a failure no id stands for a partly filled list, and the next
  // call reads the device again.
  mapped_device_.reset();
  capabilities_.clear();
  if (CreateCapabilityMap(unique_id, capabilities_) < 0) return std::nullopt;
  mapped_device_ = unique_id;
  return capabilities_;
}

int32_t DeviceInfoImpl::NumberOfCapabilities(const char* unique_id) {
  const auto capabilities = CapabilitiesOf(unique_id);
  return capabilities ? static_cast<int32_t>(capabilities->size()) : -1;
}

int32_t DeviceInfoImpl::GetCapability(const char* unique_id, uint32_t number,
                                      VideoCaptureCapability& capability) {
  // No return is needed here: CapabilitiesOf answers null with nullopt, and that becomes -1.
  if (!unique_id) {
    Trace::Add(kTraceError, kTraceVideoCapture, id_,
               "deviceUniqueIdUTF8 parameter not set in call to GetCapability");
  }
  const auto capabilities = CapabilitiesOf(unique_id);
  if (!capabilities) return -1;
  if (number >= capabilities->size()) {
    Trace::Add(kTraceError, kTraceVideoCapture, id_,
               "deviceCapabilityNumber %d is invalid in call to GetCapability", number);
    return -1;
  }
  capability = (*capabilities)[number];
  return 0;
}

int32_t DeviceInfoImpl::GetOrientation(const char* unique_id, VideoCaptureRotation& orientation) {
  orientation = kCameraRotate0;
  return 0;
}

int32_t DeviceInfoImpl::GetBestMatchedCapability(const char* unique_id,
                                                 const VideoCaptureCapability& requested,
                                                 VideoCaptureCapability& result) {
  const auto capabilities = CapabilitiesOf(unique_id);
  if (!capabilities) return -1;

  CapabilityMatcher matcher(requested);
  int32_t chosen = -1;
  for (int32_t i = 0; i < std::ssize(*capabilities); ++i) {
    if (matcher.Offer((*capabilities)[i])) chosen = i;
  }
  const VideoCaptureCapability& best = matcher.best();
  Trace::Add(kTraceDebugInfo, kTraceVideoCapture, id_,
             "Best camera format: Width %d, Height %d, Frame rate %d, Color format %d", best.width,
             best.height, best.maxFrameRate, static_cast<int>(best.rawType));
  // Taken from the list, as best() can mix entries: OfferFormat replaces only raw type and codec,
  // so the rate may be that of an earlier choice. When nothing was taken, `result` stays as it
  // was.
  if (chosen >= 0) result = (*capabilities)[chosen];
  return chosen;
}

int32_t DeviceInfoImpl::GetExpectedCaptureDelay(std::span<const DelayValues> table, const char* product_id,
                                                int32_t width, int32_t height) const {
  const auto product = std::ranges::find_if(table, [&](const DelayValues& entry) {
    // Entries without an id are skipped; `product_id` itself must not be null.
    return entry.product_id && std::strncmp(entry.product_id, product_id, kProductIdLength) == 0;
  });
  if (product == table.end()) return kDefaultCaptureDelayMs;

  // The default delay stays unless an entry has a better size; between equal sizes the first one
  // wins.
  DelayValues::DelayValue best = {.delay_ms = kDefaultCaptureDelayMs};
  for (const DelayValues::DelayValue& candidate : product->delays) {
    if (CompareSize(candidate, best, width, height) == Fit::kBetter) best = candidate;
  }
  // A table value of 300 is reported as 270.
  if (best.delay_ms <= kMaxCaptureDelayMs) return best.delay_ms;
  Trace::Add(kTraceWarning, kTraceVideoCapture, id_, "Expected capture delay too high. %dms, will use %d",
             best.delay_ms, kMaxCaptureDelayMs);
  return kMaxCaptureDelayMs;
}

}  // namespace VoctaRTC
