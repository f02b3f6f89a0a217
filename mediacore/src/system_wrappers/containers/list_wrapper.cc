/*
 * Links and unlinks the items of a doubly linked list. Both pushes take the lock and leave the
 * pointer work to Link, while Erase takes no lock.
 */
#include "system_wrappers/containers/list_wrapper.h"

#include <mutex>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

ListWrapper::ListWrapper() : lock_(CriticalSectionWrapper::CreateCriticalSection()) {}

// Frees the leftover list items only; the objects they point to stay, hence the trace.
ListWrapper::~ListWrapper() {
  if (Empty()) return;
  Trace::Add(kTraceMemory, kTraceUtility, -1, "Potential memory leak in ListWrapper");
  while (head_) Erase(head_);
}

int32_t ListWrapper::PushBack(void* item) {
  std::scoped_lock hold(*lock_);
  Link(tail_, item, nullptr);
  return 0;
}

int32_t ListWrapper::PushFront(void* item) {
  std::scoped_lock hold(*lock_);
  Link(nullptr, item, head_);
  return 0;
}

// Without a neighbour on one side, head_ or tail_ takes its place. The item must belong to this
// list.
int32_t ListWrapper::Erase(ListItem* item) {
  if (!item) return -1;
  (item->prev_item_ ? item->prev_item_->next_item_ : head_) = item->next_item_;
  (item->next_item_ ? item->next_item_->prev_item_ : tail_) = item->prev_item_;
  --item_count_;
  delete item;
  return 0;
}

// Called with the lock held. In an empty list both neighbours are null, so the item becomes head
// and tail.
void ListWrapper::Link(ListItem* previous, void* item, ListItem* next) {
  auto* const link = new ListItem(item);
  link->prev_item_ = previous;
  link->next_item_ = next;
  (previous ? previous->next_item_ : head_) = link;
  (next ? next->prev_item_ : tail_) = link;
  ++item_count_;
}

}  // namespace VoctaRTC
