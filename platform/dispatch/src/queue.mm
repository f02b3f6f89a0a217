#import <Foundation/Foundation.h>
#include <pthread.h>

#include <chrono>
#include <condition_variable>
#include <future>
#include <string>
#include <thread>
#include <utility>

#include "queue.h"

namespace {

// Has a thread while it has work, and a little longer.
class SerialQueue final : public dispatch_queue_s {
 public:
  explicit SerialQueue(std::string label) : m_label(std::move(label)) {}

 private:
  static constexpr auto kLinger = std::chrono::milliseconds(500);
  static constexpr size_t kMaxThreadName = 15;

  void wake() override {
    if (!std::exchange(m_hasThread, true)) std::thread(&SerialQueue::work, this).detach();
    m_added.notify_one();
  }

  void work() {
    pthread_setname_np(pthread_self(), m_label.substr(0, kMaxThreadName).c_str());
    std::unique_lock hold(m_lock);
    while (m_added.wait_for(hold, kLinger, [this] { return !m_blocks.empty(); })) runNext(hold);
    m_hasThread = false;
  }

  const std::string m_label;
  std::condition_variable m_added;
  bool m_hasThread = false;
};

}  // namespace

dispatch_queue_t dispatch_queue_create(const char* label, dispatch_queue_attr_t) {
  return new SerialQueue(label ? label : "");
}

void dispatch_async(dispatch_queue_t queue, dispatch_block_t block) { queue->add(block); }

void dispatch_sync(dispatch_queue_t queue, dispatch_block_t block) {
  const auto done = std::make_shared<std::promise<void>>();
  const std::future<void> result = done->get_future();
  queue->add(^{
    @autoreleasepool {
      block();
    }
    done->set_value();
  });
  result.wait();
}
