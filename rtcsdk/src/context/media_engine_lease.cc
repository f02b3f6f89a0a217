#include "context/media_engine_lease.h"

#include "common/errors.h"
#include "rtc/parameter_accessor.h"

namespace vocta::rtc {
namespace {

// The call context acts when it is asked for these parameters.
int ask(IRtcEngineEx& engine, const char* key) {
  const AutoPtr<ParameterAccessor> parameters(new ParameterAccessor(engine));
  int32_t result = 0;
  const int error = parameters->getInt(key, result);
  return error ? error : result;
}

}  // namespace

MediaEngineLease::MediaEngineLease(IRtcEngineEx& engine)
    : m_engine(engine), m_error(ask(engine, "rtc.addref_media_engine")) {}

MediaEngineLease::~MediaEngineLease() {
  // A request that timed out is still carried out, and before this one.
  if (!m_error || m_error == -kErrorTimedOut) ask(m_engine, "rtc.delref_media_engine");
}

}  // namespace vocta::rtc
