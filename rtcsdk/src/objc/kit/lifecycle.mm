#include "common/chat_engine_exports.h"
#include "common/version.h"
#include "objc/events/event_handler.h"
#include "objc/kit/engine_calls.h"

using namespace vocta::rtc;

namespace {

std::mutex g_sharedKitLock;
VoctaRtcEngineKit* g_sharedKit = nil;  // holds a reference

Strong<VoctaRtcEngineKit*> sharedKit() {
  std::lock_guard lock(g_sharedKitLock);
  return g_sharedKit;
}

Strong<VoctaRtcEngineKit*> sharedKitOr(auto make) {
  std::lock_guard lock(g_sharedKitLock);
  if (!g_sharedKit) g_sharedKit = make();
  return g_sharedKit;
}

// The caller still holds the kit, so it doesn't end under the lock.
void forgetSharedKit() {
  std::lock_guard lock(g_sharedKitLock);
  [std::exchange(g_sharedKit, nil) release];
}

// The managers give the media engine back through the engine. Without it, nobody makes new ones.
RtcEnginePtr endManagersAndTakeEngine(KitState& state) {
  std::lock_guard lock(state.managersLock);
  if (AudioDeviceManager* const manager = state.padm.exchange(nullptr)) manager->release();
  if (VideoDeviceManager* const manager = state.pvdm.exchange(nullptr)) manager->release();
  return RtcEnginePtr(state.engine.exchange(nullptr));
}

// Each part ends before what it uses. Returns false when the end was begun before.
bool tearDown(VoctaRtcEngineKit* kit) {
  KitState& state = *[kit kitState];
  state.destroying = true;
  [kit monitorDeviceChange:NO];
  if (state.isTornDown.exchange(true)) return false;
  state.deviceReports.close();
  endManagersAndTakeEngine(state).reset();
  delete state.eventHandler.exchange(nullptr);
  state.delegate.set(nil);
  return true;
}

}  // namespace

@implementation VoctaRtcEngineKit

+ (instancetype)sharedEngineWithAppId:(NSString*)appId delegate:(id<VoctaRtcEngineDelegate>)delegate {
  const auto kit =
      sharedKitOr([&] { return [[VoctaRtcEngineKit alloc] initEngineKitWithAppId:appId delegate:delegate]; });
  kit.get().voctaRtcEngineDelegate = delegate;
  return kit.get();
}

+ (instancetype)sharedEngineWithAppId:(NSString*)appId error:(VoctaRtcCodeBlock)errorBlock {
  const auto kit =
      sharedKitOr([&] { return [[VoctaRtcEngineKit alloc] initEngineKitWithAppId:appId error:errorBlock]; });
  kit.get().errorBlock = errorBlock;
  return kit.get();
}

+ (void)destroy {
  @autoreleasepool {
    if (const auto kit = sharedKit(); kit.get() && tearDown(kit)) forgetSharedKit();
    clearUserViews(nullptr);
  }
}

+ (NSString*)getSdkVersion {
  return stringOf(getSdkVersion(nullptr));
}

+ (NSString*)getMediaEngineVersion {
  int build = 0;
  return stringOf(getMediaEngineVersion(&build));
}

// The state is made here, so that a kit has it whichever initialiser it gets.
+ (instancetype)allocWithZone:(NSZone*)zone {
  VoctaRtcEngineKit* const kit = [super allocWithZone:zone];
  if (kit) kit->_kitState = new VoctaRtcEngineKitState(kit);
  return kit;
}

- (instancetype)initEngineKitWithAppId:(NSString*)appId delegate:(id<VoctaRtcEngineDelegate>)delegate {
  if (!(self = [super init])) return nil;
  return [self doInitialize:appId
                    handler:new EngineKitEventHandler(self)
                isExHandler:false
                   delegate:delegate
                      error:nil];
}

- (instancetype)initEngineKitWithAppId:(NSString*)appId error:(VoctaRtcCodeBlock)errorBlock {
  if (!(self = [super init])) return nil;
  return [self doInitialize:appId
                    handler:new EngineKitEventHandler(self)
                isExHandler:false
                   delegate:nil
                      error:errorBlock];
}

// An engine that refuses to start answers -7 to everything later.
- (instancetype)doInitialize:(NSString*)appId
                     handler:(IRtcEngineEventHandler*)handler
                 isExHandler:(bool)isExHandler
                    delegate:(id<VoctaRtcEngineDelegate>)delegate
                       error:(VoctaRtcCodeBlock)errorBlock {
  self.userViews = [NSMutableDictionary dictionary];
  self.videoEnabled = self.defaultRouteOverrided = self.defaultCategoryOverrided = false;
  self.voctaRtcEngineDelegate = delegate;
  self.errorBlock = errorBlock;
  self.eventHandler = handler;
  self.isDispatchedMainQueue = YES;
  self.engine = static_cast<IRtcEngineEx*>(createVoctaRtcEngine());
  self.cameraIndex = 1;
  if (isExHandler) {
    RtcEngineContextEx context;
    context.eventHandler = handler;
    context.isExHandler = true;
    context.appId = appId.UTF8String;
    self.engine->initializeEx(context);
  } else {
    self.engine->initialize({.eventHandler = handler, .appId = appId.UTF8String});
  }
  return self;
}

- (void)dealloc {
  @autoreleasepool {
    tearDown(self);
    delete _kitState;
  }
  [super dealloc];
}

- (KitState*)kitState {
  return _kitState;
}

- (void*)getNativeHandle {
  return self.engine;
}

- (int)enableMainQueueDispatch:(BOOL)enabled {
  if (!sharedKit().get()) return kErrorNotInitialized;
  self.isDispatchedMainQueue = enabled;
  return 0;
}

@end
