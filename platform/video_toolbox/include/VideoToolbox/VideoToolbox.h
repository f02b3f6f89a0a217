// The H.264 hardware codecs, as far as the code uses them. Here the machine's libavcodec does their work.
// Samples are AVCC: each unit behind its length, and the parameter sets in the format description alone. A
// session is invalidated first and then released.
#pragma once

#include <CoreMedia/CoreMedia.h>

enum {
  kVTPropertyNotSupportedErr = -12900,
  kVTParameterErr = -12902,
  kVTInvalidSessionErr = -12903,
  kVTVideoDecoderBadDataErr = -12909,
  kVTVideoEncoderMalfunctionErr = -12912,
};

// Compression. Always High profile, without B pictures, with one reference.

typedef struct OpaqueVTCompressionSession* VTCompressionSessionRef;
typedef UInt32 VTEncodeInfoFlags;
enum { kVTEncodeInfo_FrameDropped = 2 };

// Called on the session's own thread, once for each frame that was taken. A key frame's sample has
// attachments without kCMSampleAttachmentKey_NotSync.
typedef void (*VTCompressionOutputCallback)(void* context, void* frameContext, OSStatus status,
                                            VTEncodeInfoFlags flags, CMSampleBufferRef sample);

CF_EXPORT const CFStringRef kVTCompressionPropertyKey_RealTime;
CF_EXPORT const CFStringRef kVTCompressionPropertyKey_ProfileLevel;
CF_EXPORT const CFStringRef kVTCompressionPropertyKey_AllowFrameReordering;
CF_EXPORT const CFStringRef kVTCompressionPropertyKey_MaxKeyFrameIntervalDuration;  // seconds
CF_EXPORT const CFStringRef kVTCompressionPropertyKey_AverageBitRate;               // bit/s
CF_EXPORT const CFStringRef kVTCompressionPropertyKey_DataRateLimits;  // bytes, in so many seconds
CF_EXPORT const CFStringRef kVTProfileLevel_H264_High_AutoLevel;
CF_EXPORT const CFStringRef kVTEncodeFrameOptionKey_ForceKeyFrame;

CF_EXPORT OSStatus VTCompressionSessionCreate(CFAllocatorRef allocator, int32_t width, int32_t height,
                                              CMVideoCodecType codec, CFDictionaryRef encoderSpecification,
                                              CFDictionaryRef sourceAttributes, CFAllocatorRef dataAllocator,
                                              VTCompressionOutputCallback callback, void* context,
                                              VTCompressionSessionRef* session);
CF_EXPORT OSStatus VTSessionSetProperty(CFTypeRef session, CFStringRef key, CFTypeRef value);
CF_EXPORT CVPixelBufferPoolRef VTCompressionSessionGetPixelBufferPool(VTCompressionSessionRef session);
CF_EXPORT OSStatus VTCompressionSessionEncodeFrame(VTCompressionSessionRef session, CVImageBufferRef image,
                                                   CMTime presentationTime, CMTime duration,
                                                   CFDictionaryRef frameProperties, void* frameContext,
                                                   VTEncodeInfoFlags* flags);
// Returns when all frames have been called back, whatever the time.
CF_EXPORT OSStatus VTCompressionSessionCompleteFrames(VTCompressionSessionRef session, CMTime until);
// Frames that still wait are called back as dropped.
CF_EXPORT void VTCompressionSessionInvalidate(VTCompressionSessionRef session);

// Decompression.

typedef struct OpaqueVTDecompressionSession* VTDecompressionSessionRef;
typedef UInt32 VTDecodeFrameFlags;
typedef UInt32 VTDecodeInfoFlags;

// Called inside VTDecompressionSessionDecodeFrame, unless that fails: so pictures come in the order of
// decoding.
typedef void (*VTDecompressionOutputCallback)(void* context, void* frameContext, OSStatus status,
                                              VTDecodeInfoFlags flags, CVImageBufferRef image,
                                              CMTime presentationTime, CMTime duration);
typedef struct {
  VTDecompressionOutputCallback decompressionOutputCallback;
  void* decompressionOutputRefCon;
} VTDecompressionOutputCallbackRecord;

CF_EXPORT OSStatus VTDecompressionSessionCreate(CFAllocatorRef allocator, CMVideoFormatDescriptionRef format,
                                                CFDictionaryRef decoderSpecification,
                                                CFDictionaryRef destinationAttributes,
                                                const VTDecompressionOutputCallbackRecord* callback,
                                                VTDecompressionSessionRef* session);
// Refuses a sample whose lengths don't add up.
CF_EXPORT OSStatus VTDecompressionSessionDecodeFrame(VTDecompressionSessionRef session,
                                                     CMSampleBufferRef sample, VTDecodeFrameFlags decodeFlags,
                                                     void* frameContext, VTDecodeInfoFlags* flags);
CF_EXPORT OSStatus VTDecompressionSessionWaitForAsynchronousFrames(VTDecompressionSessionRef session);
CF_EXPORT void VTDecompressionSessionInvalidate(VTDecompressionSessionRef session);
