#pragma once

#include "objc/kit_private.h"
#include "objc/testing/recorder.h"
#include "objc/testing/scripted_engine.h"

namespace vocta::rtc {

// The shared kit, with a recorder for its delegate. In this program every engine is a scripted one.
class KitFixture : public ::testing::Test {
 protected:
  ~KitFixture() override {
    [VoctaRtcEngineKit destroy];
    m_journal.take();
    [m_pool release];
  }

  ScriptedEngine& engine() { return *static_cast<ScriptedEngine*>(m_kit.engine); }

  NSAutoreleasePool* const m_pool = [NSAutoreleasePool new];
  Journal m_journal;
  Recorder* const m_recorder = [[[Recorder alloc] initWithJournal:&m_journal] autorelease];
  VoctaRtcEngineKit* const m_kit =
      [[[VoctaRtcEngineKit sharedEngineWithAppId:@"app" delegate:m_recorder] retain] autorelease];
};

}  // namespace vocta::rtc
