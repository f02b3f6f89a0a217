#include "video_engine/render/vie_render_manager.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <future>

namespace VoctaRTC {
namespace {

using namespace vocta::media;

class RenderManager : public testing::Test, ExternalRenderFactory, ExternalVideoRenderer {
 protected:
  RenderManager() { setExternalVideoRenderFactory(this); }
  ~RenderManager() override { setExternalVideoRenderFactory(nullptr); }

  ViERenderer* Add(StreamId id, void* window) {
    return manager->AddRenderStream(nullptr, id, kRenderDefault, window, 0, {}, 0);
  }

  int view = 0;
  std::atomic<int> renderers = 0;
  std::unique_ptr<ViERenderManager> manager = std::make_unique<ViERenderManager>(0);

 private:
  ExternalVideoRenderer* createRenderer(ExternalRenderContext*) override {
    ++renderers;
    return this;
  }
  void release() override { --renderers; }
  int32_t initialize() override { return 0; }
  int32_t renderFrame(IVideoFrame*, int32_t, bool) override { return 0; }
};

TEST_F(RenderManager, GivesEachStreamAModuleOfItsOwn) {
  ViERenderer* const preview = Add(kLocalStreamId, &view);
  ViERenderer* const remote = Add(4097, &view);
  ASSERT_TRUE(preview && remote);
  EXPECT_NE(&preview->RenderModule(), &remote->RenderModule());
  EXPECT_EQ(Add(4097, &view), nullptr);
  EXPECT_EQ(Add(5, nullptr), nullptr);
  EXPECT_EQ(manager->SetRenderOverflowMode(4097, kRenderModeFit), 0);
  EXPECT_EQ(manager->SetRenderOverflowMode(5, kRenderModeFit), -1);
  EXPECT_EQ(manager->RemoveRenderStream(5), 0);
  EXPECT_EQ(renderers, 2);
  manager.reset();
  EXPECT_EQ(renderers, 0);
}

TEST_F(RenderManager, ARendererStaysWhileItIsInUse) {
  Add(7, &view)->StartRender();
  std::future<int32_t> removal;
  {
    const ViERenderManagerScoped scope(*manager);
    removal = std::async(std::launch::async, [&] { return manager->RemoveRenderStream(7); });
    EXPECT_EQ(removal.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    EXPECT_NE(scope.Renderer(7), nullptr);
  }
  removal.wait();
  EXPECT_EQ(ViERenderManagerScoped(*manager).Renderer(7), nullptr);
  EXPECT_EQ(renderers, 0);
}

TEST_F(RenderManager, RegistersOneModuleForAWindow) {
  const auto module = VideoRender::CreateVideoRender(0, &view, false);
  Add(7, &view);
  EXPECT_EQ(manager->RegisterVideoRenderModule(module.get()), -1);
  manager->RemoveRenderStream(7);
  EXPECT_EQ(manager->DeRegisterVideoRenderModule(module.get()), -1);
  ASSERT_EQ(manager->RegisterVideoRenderModule(module.get()), 0);

  module->AddIncomingRenderStream(8, 0, {}, 0);
  EXPECT_EQ(manager->DeRegisterVideoRenderModule(module.get()), -1);
  module->DeleteIncomingRenderStream(8);
  EXPECT_EQ(manager->DeRegisterVideoRenderModule(module.get()), 0);
}

}  // namespace
}  // namespace VoctaRTC
