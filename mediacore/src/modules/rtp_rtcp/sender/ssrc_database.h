#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <set>

namespace VoctaRTC {

// The SSRCs that the process uses. Callable from any thread.
class SSRCDatabase {
 public:
  enum CountOperation { kRelease = 0, kAddRef = 1, kAddRefNoCreate = 2 };

  // The one database, which lives while it has references. Returns null when there is none after the
  // operation.
  static SSRCDatabase* StaticInstance(CountOperation operation);
  static void ReturnSSRCDatabase() { StaticInstance(kRelease); }

  struct Returner {
    void operator()(SSRCDatabase*) const { ReturnSSRCDatabase(); }
  };
  using Reference = std::unique_ptr<SSRCDatabase, Returner>;
  static Reference GetSSRCDatabase() { return Reference(StaticInstance(kAddRef)); }

  // Returns a random SSRC that isn't in use, and neither 0 nor 0xFFFFFFFF.
  uint32_t CreateSSRC();
  void RegisterSSRC(uint32_t ssrc);
  void ReturnSSRC(uint32_t ssrc);

 private:
  SSRCDatabase();
  ~SSRCDatabase();

  std::mutex lock_;
  std::set<uint32_t> ssrcs_;
};

}  // namespace VoctaRTC
