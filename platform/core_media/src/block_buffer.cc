/*
 * Stores bytes in one or more separately allocated pieces that are addressed by one running
 * offset. Appending is the one way to add a piece, and creating a buffer goes through it too.
 * runAt finds the piece behind an offset, and forEachRun uses it to split a range at the borders
 * between pieces, which is how copying and replacing work. Nothing here locks, so callers must
 * keep an append apart from other uses of the same buffer.
 */
#include <CoreMedia/CoreMedia.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <vector>

#include "platform/cf_object.h"

struct OpaqueCMBlockBuffer final : platform::CFObject {
  // The bytes from the offset to the end of its piece; empty beyond the last.
  std::span<char> runAt(size_t offset) {
    for (std::vector<char>& piece : pieces) {
      // With pieces of 4 and 6 bytes, offset 5 passes the first, becomes 1 in the second, and
      // gives 5 bytes.
      if (offset < piece.size()) return std::span(piece).subspan(offset);
      offset -= piece.size();
    }
    return {};
  }

  // Calls visit(run, bytes before it) for each run of the range.
  template <typename Visit>
  OSStatus forEachRun(size_t offset, size_t count, const Visit& visit) {
    // Subtracts rather than adds, so that huge values can't wrap round and pass. A failing range
    // is turned away before anything is visited.
    if (offset > length || count > length - offset) return kCMBlockBufferBadLengthParameterErr;
    // Ends because each step finds at least one byte: the range lies within the buffer, and no
    // piece is empty.
    for (size_t done = 0; done < count;) {
      const std::span<char> rest = runAt(offset + done);
      // In pieces of 4 and 6 bytes, 5 bytes from offset 2 are visited as 2 bytes with 0 before
      // them, then 3 bytes with 2 before them.
      const std::span<char> run = rest.first(std::min(rest.size(), count - done));
      visit(run, done);
      done += run.size();
    }
    return kCMBlockBufferNoErr;
  }

  // When this vector grows, the pieces are moved and their bytes stay where they are, so pointers
  // given out earlier outlast an append.
  std::vector<std::vector<char>> pieces;
  // The sum of the pieces' sizes, which must grow with each append.
  size_t length = 0;
};

OSStatus CMBlockBufferCreateWithMemoryBlock(CFAllocatorRef, void* memory, size_t blockLength, CFAllocatorRef,
                                            const CMBlockBufferCustomBlockSource*, size_t offset,
                                            size_t length, CMBlockBufferFlags flags,
                                            CMBlockBufferRef* buffer) {
  auto made = platform::Retained<CMBlockBufferRef>::adopt(new OpaqueCMBlockBuffer);
  // On failure the new buffer is released and the caller gets null.
  const OSStatus status = CMBlockBufferAppendMemoryBlock(made.get(), memory, blockLength, nullptr, nullptr,
                                                         offset, length, flags);
  *buffer = status == kCMBlockBufferNoErr ? made.leak() : nullptr;
  return status;
}

OSStatus CMBlockBufferAppendMemoryBlock(CMBlockBufferRef buffer, void* memory, size_t blockLength,
                                        CFAllocatorRef, const CMBlockBufferCustomBlockSource*, size_t offset,
                                        size_t length, CMBlockBufferFlags) {
  if (memory || length == 0 || offset + length > blockLength) return kCMBlockBufferBadLengthParameterErr;
  // Allocates only the part that is used, filled with zeros: the offset and the block's length
  // serve for the check alone.
  buffer->pieces.emplace_back(length);
  buffer->length += length;
  return kCMBlockBufferNoErr;
}

OSStatus CMBlockBufferCreateContiguous(CFAllocatorRef, CMBlockBufferRef original, CFAllocatorRef,
                                       const CMBlockBufferCustomBlockSource*, size_t offset, size_t length,
                                       CMBlockBufferFlags flags, CMBlockBufferRef* buffer) {
  if (offset + length > original->length) return kCMBlockBufferBadLengthParameterErr;
  // An offset at the very end leaves 0 here, which the append refuses.
  if (length == 0) length = original->length - offset;
  const OSStatus status = CMBlockBufferCreateWithMemoryBlock(nullptr, nullptr, length, nullptr, nullptr, 0,
                                                             length, flags, buffer);
  if (status != kCMBlockBufferNoErr) return status;
  // The new buffer has a single piece, so the whole length fits behind this one pointer. Bytes are
  // copied even if the original was contiguous.
  return CMBlockBufferCopyDataBytes(original, offset, length, (*buffer)->runAt(0).data());
}

Boolean CMBlockBufferIsRangeContiguous(CMBlockBufferRef buffer, size_t offset, size_t length) {
  // With pieces of 4 and 6 bytes, 2 bytes from offset 3 aren't contiguous, as 1 is left in that
  // piece; all from offset 4 on are.
  return buffer->runAt(offset).size() >= (length == 0 ? buffer->length - offset : length);
}

size_t CMBlockBufferGetDataLength(CMBlockBufferRef buffer) { return buffer->length; }

OSStatus CMBlockBufferGetDataPointer(CMBlockBufferRef buffer, size_t offset, size_t* lengthAtOffset,
                                     size_t* totalLength, char** data) {
  const std::span<char> run = buffer->runAt(offset);
  // An offset at the end has no byte to point at, so it fails as one beyond it does.
  if (run.empty()) return kCMBlockBufferBadLengthParameterErr;
  if (lengthAtOffset) *lengthAtOffset = run.size();
  if (totalLength) *totalLength = buffer->length;
  if (data) *data = run.data();
  return kCMBlockBufferNoErr;
}

OSStatus CMBlockBufferCopyDataBytes(CMBlockBufferRef buffer, size_t offset, size_t length,
                                    void* destination) {
  return buffer->forEachRun(offset, length, [&](std::span<char> run, size_t before) {
    std::memcpy(static_cast<char*>(destination) + before, run.data(), run.size());
  });
}

OSStatus CMBlockBufferReplaceDataBytes(const void* source, CMBlockBufferRef buffer, size_t offset,
                                       size_t length) {
  return buffer->forEachRun(offset, length, [&](std::span<char> run, size_t before) {
    std::memcpy(run.data(), static_cast<const char*>(source) + before, run.size());
  });
}
