// Pixel buffers. All are NV12: a luma plane, and a plane of U and V in turns. As at home the rows are padded
// and the planes lie apart.
#pragma once

#include <CoreFoundation/CoreFoundation.h>

typedef int32_t CVReturn;
enum { kCVReturnSuccess = 0, kCVReturnError = -6660, kCVReturnInvalidArgument = -6661 };

enum { kCVPixelFormatType_420YpCbCr8BiPlanarFullRange = 875704422 };  // '420f'

typedef struct __CVBuffer* CVPixelBufferRef;
typedef CVPixelBufferRef CVImageBufferRef;
typedef struct __CVPixelBufferPool* CVPixelBufferPoolRef;

// Attributes.
CF_EXPORT const CFStringRef kCVPixelBufferPixelFormatTypeKey;
CF_EXPORT const CFStringRef kCVPixelBufferWidthKey;
CF_EXPORT const CFStringRef kCVPixelBufferHeightKey;
CF_EXPORT const CFStringRef kCVPixelBufferExtendedPixelsTopKey;
CF_EXPORT const CFStringRef kCVPixelBufferExtendedPixelsBottomKey;
CF_EXPORT const CFStringRef kCVPixelBufferOpenGLCompatibilityKey;
CF_EXPORT const CFStringRef kCVPixelBufferIOSurfacePropertiesKey;

CF_EXPORT CVReturn CVPixelBufferCreate(CFAllocatorRef allocator, size_t width, size_t height, OSType format,
                                       CFDictionaryRef attributes, CVPixelBufferRef* buffer);
// Takes null too.
CF_EXPORT void CVPixelBufferRelease(CVPixelBufferRef buffer);

typedef uint64_t CVPixelBufferLockFlags;
enum { kCVPixelBufferLock_ReadOnly = 1 };
CF_EXPORT CVReturn CVPixelBufferLockBaseAddress(CVPixelBufferRef buffer, CVPixelBufferLockFlags flags);
CF_EXPORT CVReturn CVPixelBufferUnlockBaseAddress(CVPixelBufferRef buffer, CVPixelBufferLockFlags flags);

CF_EXPORT size_t CVPixelBufferGetWidth(CVPixelBufferRef buffer);
CF_EXPORT size_t CVPixelBufferGetHeight(CVPixelBufferRef buffer);
CF_EXPORT void CVPixelBufferGetExtendedPixels(CVPixelBufferRef buffer, size_t* left, size_t* right,
                                              size_t* top, size_t* bottom);
// The picture's first row, below the extended ones. It is null unless the buffer is locked.
CF_EXPORT void* CVPixelBufferGetBaseAddressOfPlane(CVPixelBufferRef buffer, size_t plane);
CF_EXPORT size_t CVPixelBufferGetBytesPerRowOfPlane(CVPixelBufferRef buffer, size_t plane);
CF_EXPORT size_t CVPixelBufferGetWidthOfPlane(CVPixelBufferRef buffer, size_t plane);
CF_EXPORT size_t CVPixelBufferGetHeightOfPlane(CVPixelBufferRef buffer, size_t plane);

// Makes buffers with the same attributes, of which width, height and format are required.
CF_EXPORT CVReturn CVPixelBufferPoolCreate(CFAllocatorRef allocator, CFDictionaryRef poolAttributes,
                                           CFDictionaryRef bufferAttributes, CVPixelBufferPoolRef* pool);
CF_EXPORT CVReturn CVPixelBufferPoolCreatePixelBuffer(CFAllocatorRef allocator, CVPixelBufferPoolRef pool,
                                                      CVPixelBufferRef* buffer);
