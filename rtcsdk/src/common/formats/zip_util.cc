/*
 * Wraps zlib's one-call functions for strings, working in a local buffer and assigning `output`
 * last, so `input` may even be a view of `output`.
 */
#include "common/formats/zip_util.h"

#include <zlib.h>

namespace vocta::rtc {
namespace {

constexpr size_t kMaxUncompressedSize = 65536;

const Bytef* bytesOf(std::string_view text) { return reinterpret_cast<const Bytef*>(text.data()); }
Bytef* bytesOf(std::string& text) { return reinterpret_cast<Bytef*>(text.data()); }

}  // namespace

int ZipUtil::compressString(std::string_view input, std::string& output) {
  if (input.empty()) return -1;
  // The bound covers data that grows when compressed; zlib then replaces `size` with the length
  // really used.
  uLongf size = compressBound(input.size());
  std::string compressed(size, '\0');
  if (compress(bytesOf(compressed), &size, bytesOf(input), input.size()) != Z_OK) return -1;
  output.assign(compressed, 0, size);
  return 0;
}

int ZipUtil::uncompressString(std::string_view input, std::string& output) {
  if (input.empty()) return -1;
  uLongf size = kMaxUncompressedSize;
  std::string text(size, '\0');
  // A result that doesn't fit the buffer is an error here, not a shortened text.
  if (uncompress(bytesOf(text), &size, bytesOf(input), input.size()) != Z_OK) return -1;
  output.assign(text, 0, size);
  return 0;
}

}  // namespace vocta::rtc
