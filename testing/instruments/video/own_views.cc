/*
 * Links the engine's render interface to an OwnView: the factory takes the view's address from the
 * context, and the renderer converts each frame and passes it to show. The renderer keeps only
 * references, so the view and the listener must outlive it.
 */
#include "testing/instruments/video/own_views.h"

using namespace vocta::media;

namespace {

class Renderer final : public ExternalVideoRenderer {
 public:
  Renderer(const OwnView& view, ExternalRenderViewListener& listener) : m_view(view), m_listener(listener) {}

  // Matches the new in createRenderer.
  void release() override { delete this; }

  int32_t initialize() override {
    m_listener.onViewSizeChanged(m_view.width, m_view.height);
    return 0;
  }

  int32_t renderFrame(IVideoFrame* frame, int32_t rotation, bool mirrored) override {
    OwnView::Shown shown = {pictures::Picture(frame->width(), frame->height()), rotation, mirrored};
    // A failed conversion drops the frame before show sees it.
    if (frame->convertFrame(IVideoFrame::VIDEO_TYPE_I420, 0, shown.picture.bytes.data()) < 0) return -1;
    m_view.show(shown);
    return 0;
  }

 private:
  const OwnView& m_view;
  ExternalRenderViewListener& m_listener;
};

class Factory final : public ExternalRenderFactory {
  ExternalVideoRenderer* createRenderer(ExternalRenderContext* context) override {
    return new Renderer(*static_cast<const OwnView*>(context->view), *context->listener);
  }
};

}  // namespace

ExternalRenderFactory& ownViewRenderers() {
  static Factory factory;
  return factory;
}
