/*
 * Backs CoreMedia's C functions for times, H.264 format descriptions and sample buffers with small
 * reference-counted objects. A description copies its parameter sets and doesn't change once it
 * has been handed out. A sample buffer holds a description, one presentation time and either an
 * image or encoded data, depending on which function created it. The getters hand out plain
 * pointers to what the sample holds, so they are good only while something keeps those objects
 * alive.
 */
#include <CoreMedia/CoreMedia.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/cf_object.h"

using platform::Retained;

struct opaqueCMFormatDescription final : platform::CFObject {
  // Compares by content: the same sets in another order are unequal. An object of another type
  // makes the cast null, and so gives false.
  bool equals(const CFObject& other) const override {
    const auto* format = dynamic_cast<const opaqueCMFormatDescription*>(&other);
    return format && format->sets == sets && format->nalHeaderLength == nalHeaderLength;
  }
  // The type of an H.264 unit is in the low five bits of its first byte: 0x67 & 0x1F is 7, and
  // 0x68 & 0x1F is 8. The test for an empty set must come first, since such a set has no first
  // byte to read.
  bool hasSet(int type) const {
    return std::ranges::any_of(sets,
                               [&](const auto& set) { return !set.empty() && (set[0] & 0x1F) == type; });
  }

  std::vector<std::vector<uint8_t>> sets;
  int nalHeaderLength = 0;
};

struct opaqueCMSampleBuffer final : platform::CFObject {
  opaqueCMSampleBuffer(CMFormatDescriptionRef format, const CMSampleTimingInfo* timing)
      : format(format), time(timing ? timing->presentationTimeStamp : kCMTimeInvalid) {}

  const Retained<CMFormatDescriptionRef> format;
  const CMTime time;
  // Each creating function fills just one of these two, and the getter for the other returns null.
  Retained<CVImageBufferRef> image;
  Retained<CMBlockBufferRef> data;
  Retained<CFArrayRef> attachments;
};

const CMTime kCMTimeInvalid = {};
// Infinity is flagged as valid too and has a timescale of 0, so code must test for infinity before
// it divides.
const CMTime kCMTimePositiveInfinity = {0, 0, kCMTimeFlags_Valid | kCMTimeFlags_PositiveInfinity, 0};
const CFStringRef kCMSampleAttachmentKey_NotSync = CFSTR("NotSync");

// A timescale of zero or less gives the invalid time, which keeps a zero divisor out of
// CMTimeGetSeconds.
CMTime CMTimeMake(int64_t value, int32_t timescale) {
  return timescale > 0 ? CMTime{value, timescale, kCMTimeFlags_Valid, 0} : kCMTimeInvalid;
}

Float64 CMTimeGetSeconds(CMTime time) {
  if (time.flags & kCMTimeFlags_PositiveInfinity) return INFINITY;
  // The cast comes before the division, so that 1 at a timescale of 2 gives 0.5 and not 0. An
  // invalid time gives NAN, which compares unequal even to itself.
  return time.flags & kCMTimeFlags_Valid ? static_cast<Float64>(time.value) / time.timescale : NAN;
}

OSStatus CMVideoFormatDescriptionCreateFromH264ParameterSets(CFAllocatorRef, size_t count,
                                                             const uint8_t* const* sets, const size_t* sizes,
                                                             int nalHeaderLength,
                                                             CMFormatDescriptionRef* description) {
  constexpr int kSps = 7;
  constexpr int kPps = 8;
  auto* format = new opaqueCMFormatDescription;
  // Owns the new object until the end: if a required set is missing it is dropped here, else leak
  // passes it to the caller.
  auto made = Retained<CMFormatDescriptionRef>::adopt(format);
  // The bytes are copied, so the caller's arrays needn't outlive the call.
  for (size_t i = 0; i < count; ++i) format->sets.emplace_back(sets[i], sets[i] + sizes[i]);
  format->nalHeaderLength = nalHeaderLength;
  *description = format->hasSet(kSps) && format->hasSet(kPps) ? made.leak() : nullptr;
  return *description ? OSStatus{noErr} : OSStatus{kCMFormatDescriptionError_InvalidParameter};
}

OSStatus CMVideoFormatDescriptionGetH264ParameterSetAtIndex(CMFormatDescriptionRef description, size_t index,
                                                            const uint8_t** set, size_t* size, size_t* count,
                                                            int* nalHeaderLength) {
  // On a bad index none of the outputs is written, not even the count.
  if (index >= description->sets.size()) return kCMFormatDescriptionError_InvalidParameter;
  // Points into the description's own storage: the caller must not free it, nor use it after the
  // description is gone.
  if (set) *set = description->sets[index].data();
  if (size) *size = description->sets[index].size();
  if (count) *count = description->sets.size();
  if (nalHeaderLength) *nalHeaderLength = description->nalHeaderLength;
  return noErr;
}

// Two nulls are equal, while a null and a description are not.
Boolean CMFormatDescriptionEqual(CMFormatDescriptionRef a, CMFormatDescriptionRef b) {
  return a && b ? a->equals(*b) : a == b;
}

// Of the timings just the first is used, and with a count of 0 the pointer isn't looked at: the
// sample's time is then invalid. The ready flag, the callback and the sample sizes have no effect.
OSStatus CMSampleBufferCreate(CFAllocatorRef, CMBlockBufferRef data, Boolean,
                              CMSampleBufferMakeDataReadyCallback, void*, CMFormatDescriptionRef format,
                              CMItemCount, CMItemCount timings, const CMSampleTimingInfo* timing, CMItemCount,
                              const size_t*, CMSampleBufferRef* sample) {
  *sample = new opaqueCMSampleBuffer(format, timings > 0 ? timing : nullptr);
  (*sample)->data = Retained(data);
  return noErr;
}

OSStatus CMSampleBufferCreateReadyWithImageBuffer(CFAllocatorRef, CVImageBufferRef image,
                                                  CMVideoFormatDescriptionRef format,
                                                  const CMSampleTimingInfo* timing,
                                                  CMSampleBufferRef* sample) {
  *sample = new opaqueCMSampleBuffer(format, timing);
  (*sample)->image = Retained(image);
  return noErr;
}

CVImageBufferRef CMSampleBufferGetImageBuffer(CMSampleBufferRef sample) { return sample->image.get(); }
CMBlockBufferRef CMSampleBufferGetDataBuffer(CMSampleBufferRef sample) { return sample->data.get(); }
CMFormatDescriptionRef CMSampleBufferGetFormatDescription(CMSampleBufferRef sample) {
  return sample->format.get();
}
CMTime CMSampleBufferGetPresentationTimeStamp(CMSampleBufferRef sample) { return sample->time; }

// The array is made on the first call that asks for it, with a single empty dictionary, and later
// calls return that same array. Without `create` the result is null until then.
CFArrayRef CMSampleBufferGetSampleAttachmentsArray(CMSampleBufferRef sample, Boolean create) {
  if (create && !sample->attachments.get())
    sample->attachments = platform::makeArray({platform::makeDictionary({})});
  return sample->attachments.get();
}
