#pragma once

#include <cstdint>
#include <memory>

#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

class ListItem {
 public:
  explicit ListItem(void* item) : item_(item) {}
  void* GetItem() const { return item_; }

 private:
  friend class ListWrapper;

  ListItem* next_item_ = nullptr;
  ListItem* prev_item_ = nullptr;
  void* const item_;
};

// A linked list of objects that others own. Only linking is guarded: who walks or erases while other threads
// push needs a lock of its own.
class ListWrapper {
 public:
  ListWrapper();
  ~ListWrapper();
  ListWrapper(const ListWrapper&) = delete;
  ListWrapper& operator=(const ListWrapper&) = delete;

  int32_t PushBack(void* item);
  int32_t PushFront(void* item);
  // Unlinks and deletes the list item, not the object. Returns 0, or -1 for null.
  int32_t Erase(ListItem* item);

  ListItem* First() const { return head_; }
  ListItem* Last() const { return tail_; }
  ListItem* Next(ListItem* item) const { return item ? item->next_item_ : nullptr; }
  int32_t GetSize() const { return item_count_; }
  bool Empty() const { return !head_ && !tail_; }

 private:
  // Puts a new item between two neighbours, null at an end.
  void Link(ListItem* previous, void* item, ListItem* next);

  const std::unique_ptr<CriticalSectionWrapper> lock_;
  ListItem* head_ = nullptr;
  ListItem* tail_ = nullptr;
  int32_t item_count_ = 0;
};

}  // namespace VoctaRTC
