#pragma once

#include <cstddef>

namespace VoctaRTC {

// Memory that another process may read too. Whoever creates one derives from this class to free it.
class SharedMemory {
 public:
  SharedMemory(void* data, size_t size, int handle, int id)
      : data_(data), size_(size), handle_(handle), id_(id) {}
  virtual ~SharedMemory() = default;
  SharedMemory(const SharedMemory&) = delete;
  SharedMemory& operator=(const SharedMemory&) = delete;

  void* data() const { return data_; }
  size_t size() const { return size_; }
  int handle() const { return handle_; }
  int id() const { return id_; }

 private:
  void* const data_;
  const size_t size_;
  const int handle_;
  const int id_;
};

}  // namespace VoctaRTC
