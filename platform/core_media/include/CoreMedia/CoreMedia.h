// Times, and the samples that cameras and codecs hand over: a picture, or coded bytes with their format.
#pragma once

#include <CoreVideo/CoreVideo.h>

// Times

typedef struct {
  int64_t value;
  int32_t timescale;  // values in a second
  uint32_t flags;
  int64_t epoch;
} CMTime;
enum { kCMTimeFlags_Valid = 1, kCMTimeFlags_PositiveInfinity = 4 };

CF_EXPORT const CMTime kCMTimeInvalid;
CF_EXPORT const CMTime kCMTimePositiveInfinity;
CF_EXPORT CMTime CMTimeMake(int64_t value, int32_t timescale);
CF_EXPORT Float64 CMTimeGetSeconds(CMTime time);

// Block buffers: bytes in one piece or several.

typedef struct OpaqueCMBlockBuffer* CMBlockBufferRef;
typedef struct CMBlockBufferCustomBlockSource CMBlockBufferCustomBlockSource;
typedef uint32_t CMBlockBufferFlags;
enum { kCMBlockBufferAssureMemoryNowFlag = 1 };
enum { kCMBlockBufferNoErr = 0, kCMBlockBufferBadLengthParameterErr = -12704 };

// Both allocate the block themselves: `memory` must be null.
CF_EXPORT OSStatus CMBlockBufferCreateWithMemoryBlock(CFAllocatorRef allocator, void* memory,
                                                      size_t blockLength, CFAllocatorRef blockAllocator,
                                                      const CMBlockBufferCustomBlockSource* source,
                                                      size_t offset, size_t length, CMBlockBufferFlags flags,
                                                      CMBlockBufferRef* buffer);
CF_EXPORT OSStatus CMBlockBufferAppendMemoryBlock(CMBlockBufferRef buffer, void* memory, size_t blockLength,
                                                  CFAllocatorRef blockAllocator,
                                                  const CMBlockBufferCustomBlockSource* source, size_t offset,
                                                  size_t length, CMBlockBufferFlags flags);
// Here and in CMBlockBufferIsRangeContiguous a length of 0 means all from the offset on.
CF_EXPORT OSStatus CMBlockBufferCreateContiguous(CFAllocatorRef allocator, CMBlockBufferRef original,
                                                 CFAllocatorRef blockAllocator,
                                                 const CMBlockBufferCustomBlockSource* source, size_t offset,
                                                 size_t length, CMBlockBufferFlags flags,
                                                 CMBlockBufferRef* buffer);
CF_EXPORT Boolean CMBlockBufferIsRangeContiguous(CMBlockBufferRef buffer, size_t offset, size_t length);
CF_EXPORT size_t CMBlockBufferGetDataLength(CMBlockBufferRef buffer);
// Only `lengthAtOffset` bytes lie behind the pointer. Any of the three results may be null.
CF_EXPORT OSStatus CMBlockBufferGetDataPointer(CMBlockBufferRef buffer, size_t offset, size_t* lengthAtOffset,
                                               size_t* totalLength, char** data);
CF_EXPORT OSStatus CMBlockBufferCopyDataBytes(CMBlockBufferRef buffer, size_t offset, size_t length,
                                              void* destination);
CF_EXPORT OSStatus CMBlockBufferReplaceDataBytes(const void* source, CMBlockBufferRef buffer, size_t offset,
                                                 size_t length);

// Format descriptions, of H.264 alone. They keep their parameter sets without reading more than the type.

typedef const struct opaqueCMFormatDescription* CMFormatDescriptionRef;
typedef CMFormatDescriptionRef CMVideoFormatDescriptionRef;
typedef uint32_t CMVideoCodecType;
enum { kCMVideoCodecType_H264 = 0x61766331 };  // 'avc1'
enum { kCMFormatDescriptionError_InvalidParameter = -12710 };

// Needs an SPS and a PPS.
CF_EXPORT OSStatus CMVideoFormatDescriptionCreateFromH264ParameterSets(CFAllocatorRef allocator, size_t count,
                                                                       const uint8_t* const* sets,
                                                                       const size_t* sizes,
                                                                       int nalHeaderLength,
                                                                       CMFormatDescriptionRef* description);
// Any of the four results may be null.
CF_EXPORT OSStatus CMVideoFormatDescriptionGetH264ParameterSetAtIndex(CMFormatDescriptionRef description,
                                                                      size_t index, const uint8_t** set,
                                                                      size_t* size, size_t* count,
                                                                      int* nalHeaderLength);
// Either may be null.
CF_EXPORT Boolean CMFormatDescriptionEqual(CMFormatDescriptionRef a, CMFormatDescriptionRef b);

// Sample buffers, of one sample each. They retain what they are made of.

typedef struct opaqueCMSampleBuffer* CMSampleBufferRef;
typedef CFIndex CMItemCount;
typedef OSStatus (*CMSampleBufferMakeDataReadyCallback)(CMSampleBufferRef sample, void* context);
typedef struct {
  CMTime duration;
  CMTime presentationTimeStamp;
  CMTime decodeTimeStamp;
} CMSampleTimingInfo;

CF_EXPORT const CFStringRef kCMSampleAttachmentKey_NotSync;

CF_EXPORT OSStatus CMSampleBufferCreate(CFAllocatorRef allocator, CMBlockBufferRef data, Boolean dataReady,
                                        CMSampleBufferMakeDataReadyCallback makeReady, void* context,
                                        CMFormatDescriptionRef format, CMItemCount samples,
                                        CMItemCount timings, const CMSampleTimingInfo* timing,
                                        CMItemCount sizes, const size_t* size, CMSampleBufferRef* sample);
CF_EXPORT OSStatus CMSampleBufferCreateReadyWithImageBuffer(CFAllocatorRef allocator, CVImageBufferRef image,
                                                            CMVideoFormatDescriptionRef format,
                                                            const CMSampleTimingInfo* timing,
                                                            CMSampleBufferRef* sample);
CF_EXPORT CVImageBufferRef CMSampleBufferGetImageBuffer(CMSampleBufferRef sample);
CF_EXPORT CMBlockBufferRef CMSampleBufferGetDataBuffer(CMSampleBufferRef sample);
CF_EXPORT CMFormatDescriptionRef CMSampleBufferGetFormatDescription(CMSampleBufferRef sample);
CF_EXPORT CMTime CMSampleBufferGetPresentationTimeStamp(CMSampleBufferRef sample);
// An array of one mutable dictionary; null until somebody has it created.
CF_EXPORT CFArrayRef CMSampleBufferGetSampleAttachmentsArray(CMSampleBufferRef sample, Boolean create);
