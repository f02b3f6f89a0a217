#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {
namespace {

class CriticalSectionPosix final : public CriticalSectionWrapper {
 public:
  void Enter() override { section_.Enter(); }
  void Leave() override { section_.Leave(); }

 private:
  CriticalSection section_;
};

}  // namespace

std::unique_ptr<CriticalSectionWrapper> CriticalSectionWrapper::CreateCriticalSection() {
  return std::make_unique<CriticalSectionPosix>();
}

}  // namespace VoctaRTC
