#pragma once

#include <memory>

#include "call_engine/call_companions.h"

namespace vocta::rtc::netob {

// Makes the tactics engine that fits the channel's profile and the user's role. Returns null for users who
// only listen.
std::unique_ptr<INetObserver> createNetObserver(CallContext& call);

}  // namespace vocta::rtc::netob
