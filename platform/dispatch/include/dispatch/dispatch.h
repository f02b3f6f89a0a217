// Serial queues. Each block runs in an autorelease pool of its own.
//
// Unlike at home, a queued block doesn't retain the objects that it captures: retain them before, and release
// them in the block. It does copy the C++ objects that it captures.
#pragma once

#include <MacTypes.h>

typedef struct dispatch_queue_s* dispatch_queue_t;
typedef struct dispatch_queue_attr_s* dispatch_queue_attr_t;
typedef void (^dispatch_block_t)(void);

#define DISPATCH_QUEUE_SERIAL ((dispatch_queue_attr_t)0)

// The queue lives as long as the process.
CF_EXPORT dispatch_queue_t dispatch_queue_create(const char* label, dispatch_queue_attr_t attributes);
// Its blocks run while the main thread runs its run loop.
CF_EXPORT dispatch_queue_t dispatch_get_main_queue(void);

CF_EXPORT void dispatch_async(dispatch_queue_t queue, dispatch_block_t block);
// Never call it from the queue itself, which would wait for ever.
CF_EXPORT void dispatch_sync(dispatch_queue_t queue, dispatch_block_t block);
