// What applications and the SDK register for video, for the whole process.

#include "mediacore/entries.h"
#include "mediacore/video_source.h"
#include "modules/video_render/video_render.h"
#include "video_engine/capture/pipeline_manager.h"
#include "video_engine/capture/yuv_processor.h"
#include "video_engine/frame_observer.h"
#include "video_engine/participants/participant_manager.h"
#include "video_engine/video_trace.h"

using namespace vocta::media;

void* registerVideoSource(VideoSource* source) {
  thePipelineManager.setSource(source);
  return source ? source->context : nullptr;
}

void registerVideoPreProcessor(VideoPreProcessor callback, void* user) {
  VoctaRTC::thePreProcessor.Register(callback, user);
}

int registerVideoFrameObserver(IVideoFrameObserver* observer) {
  ExternalVideoFrameObserver.Set(observer);
  return 0;
}

int registerVideoRenderFactory(ExternalRenderFactory* factory) {
  setExternalVideoRenderFactory(factory);
  return 0;
}

void userManagerPendingView(void*, void* view, unsigned uid) {
  pipelineTrace(kTraceInfo, "[API] %s: user %d window %lld", __func__, uid,
                reinterpret_cast<long long>(view));
  gParticipantsManager.PendingView(view, uid);
}

void userManagerBindUserView(unsigned uid, void* view, int renderMode, void*) {
  pipelineTrace(kTraceInfo, "[API] %s: user %d mode %d window %lld", __func__, uid, renderMode,
                reinterpret_cast<long long>(view));
  gParticipantsManager.BindUserView(uid, view, renderMode);
}

void userManagerForgetCall(unsigned keptUid) {
  pipelineTrace(kTraceInfo, "[API] %s: except user %d", __func__, keptUid);
  gParticipantsManager.ForgetCall(keptUid);
}

void userManagerClearUserViews(void*) {
  pipelineTrace(kTraceInfo, "[API] %s", __func__);
  gParticipantsManager.Clear();
}
