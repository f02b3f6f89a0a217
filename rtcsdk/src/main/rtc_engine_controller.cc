#include "main/rtc_engine_controller.h"

#include <utility>

#include "common/chat_engine_exports.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/event_notifier.h"
#include "context/parameter_registry.h"
#include "context/rtc_context.h"
#include "network/network_engine.h"
#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

constexpr int kReportRetries = 3;

}  // namespace

RtcEngineController::RtcEngineController(RtcContext& context)
    : m_context(context),
      m_commands(context.networkEngine().eventBase(), EventPriority::kApiCommand, m_dispatcher) {
  handle(&RtcEngineController::onStartEngine);
  handle(&RtcEngineController::onStopEngine);
  handle(&RtcEngineController::onJoinChannel);
  handle(&RtcEngineController::onLeaveChannel);
  handle(&RtcEngineController::onSetParameters);
  handle(&RtcEngineController::onGetParameter);
  handle(&RtcEngineController::onEchoTest);
  handle(&RtcEngineController::onRate);
  handle(&RtcEngineController::onSetProfile);
  handle(&RtcEngineController::onGetProfile);
  handle(&RtcEngineController::onUpdateNetworkInfo);
  handle(&RtcEngineController::onSetVideoCanvas);
  handle(&RtcEngineController::onSendStreamMessage);
  handle(&RtcEngineController::onSendReportMessage);
  handle(&RtcEngineController::onReportWebAgentVideoStats);
}

template <class Command>
void RtcEngineController::handle(void (RtcEngineController::*operation)(const Command&)) {
  m_dispatcher.registerHandler<Command>([this, operation](const Command& command, const SocketAddress&,
                                                          uint8_t) { (this->*operation)(command); });
}

template <class Command>
void RtcEngineController::handle(void (RtcEngineController::*operation)(CallContext&, const Command&)) {
  m_dispatcher.registerHandler<Command>(
      [this, operation](const Command& command, const SocketAddress&, uint8_t) {
        if (CallContext* call = m_context.getTaskContext()) (this->*operation)(*call, command);
      });
}

void RtcEngineController::report(const char* api, int result) {
  m_context.eventNotifier().onApiCallExecuted(api, result);
}

void RtcEngineController::onStartEngine(const StartEngineCommand& command) {
  m_context.start(command.storageDirectory, command.pluginDirectory);

  auto call = std::make_unique<CallContext>(m_context, command.storageDirectory);
  call->signals().collectCommandStats.connect(&m_slots,
                                              [this](QueueStats& stats) { stats += m_commands.takeStats(); });
  call->signals().collectCallbackStats.connect(
      &m_slots, [this](QueueStats& stats) { stats += m_context.eventNotifier().getQueueStats(); });
  m_context.resetTaskContext(std::move(call));
  report("rtc.api.start_engine", 0);
}

void RtcEngineController::onStopEngine(const StopEngineCommand&) {
  m_context.removeTaskContext(kCallContextId);
  clearUserViews(nullptr);  // the application may end them now
  m_context.stop();
  report("rtc.api.stop_engine", 0);
}

void RtcEngineController::onJoinChannel(CallContext& call, const JoinChannelCommand& command) {
  JoinChannelCommand request = command;
  if (request.channelKey.empty()) request.channelKey = m_context.appId();
  report("rtc.api.join_channel", call.joinChannel(request));
}

void RtcEngineController::onLeaveChannel(CallContext& call, const LeaveChannelCommand&) {
  report("rtc.api.leave_channel", call.leaveChannel());
  m_context.dataStreams().onLeaveHandled();
  flushLog();
}

void RtcEngineController::onSetParameters(const SetParametersCommand& command) {
  m_context.parameterRegistry().setParameters(command.parameters.c_str(), true, false);
}

void RtcEngineController::onGetParameter(const GetParameterCommand& command) {
  JsonValue values;
  values.makeObject();
  m_context.parameterRegistry().getParameters(command.keys.c_str(), values);
  m_commands.answer(std::move(values));
}

void RtcEngineController::onEchoTest(CallContext& call, const EchoTestCommand& command) {
  if (command.start) {
    report("rtc.api.start_echo_test", call.startEchoTest());
  } else {
    report("rtc.api.stop_echo_test", call.stopEchoTest());
    flushLog();
  }
}

void RtcEngineController::onRate(const RateCommand& command) { report("rtc.api.rate", rate(command)); }

int RtcEngineController::rate(const RateCommand& command) {
  if (m_context.appId().empty()) return -kErrorInvalidAppId;
  if (command.callId.empty()) return -kErrorInvalidArgument;
  const auto& reportRating = m_context.services().reportRating;
  return reportRating ? reportRating(m_context, command.callId, command.rating, command.description)
                      : -kErrorNotSupported;
}

void RtcEngineController::onSetProfile(const SetProfileCommand& command) {
  JsonValue profile(command.profile.c_str());
  if (command.merge) {
    JsonValue merged = m_context.getChatEngineProfile();
    merged.merge(std::move(profile));
    profile = std::move(merged);
  }
  m_context.setChatEngineProfile(std::move(profile));
  report("rtc.api.set_profile", 0);
}

void RtcEngineController::onGetProfile(const GetProfileCommand&) {
  m_commands.answer(m_context.getChatEngineProfile());
}

void RtcEngineController::onUpdateNetworkInfo(const UpdateNetworkInfoCommand& command) {
  m_context.networkMonitor().update(command.network);
}

void RtcEngineController::onSetVideoCanvas(const SetVideoCanvasCommand& command) {
  userManagerBindUserView(command.uid, reinterpret_cast<void*>(command.view), command.renderMode, nullptr);
  const CallContext* call = m_context.getTaskContext();
  if (call && call->mediaEngine()) call->mediaEngine()->startRender(command.uid);
  report("rtc.api.set_video_canvas", 0);
}

void RtcEngineController::onSendStreamMessage(CallContext& call, const SendStreamMessageCommand& command) {
  if (call.state() == CallState::kCall && call.callManager()) {
    call.callManager()->sendStreamMessage(command.streamId, command.sequence, command.data);
  } else {
    report("rtc.api.send_stream_message", -kErrorStreamMessageOutsideCall);
  }
}

void RtcEngineController::onSendReportMessage(const SendReportMessageCommand& command) {
  report("rtc.api.send_report_message", sendReportMessage(command.data));
}

int RtcEngineController::sendReportMessage(const std::string& data) {
  if (data.empty()) return -kErrorInvalidArgument;
  IReportService* service = m_context.getReportService();
  if (!service) return -kErrorNotSupported;
  return service->sendReport({reinterpret_cast<const uint8_t*>(data.data()), data.size()}, kReportRetries);
}

void RtcEngineController::onReportWebAgentVideoStats(CallContext& call,
                                                     const ReportWebAgentVideoStatsCommand& command) {
  ICallManager* manager = call.state() == CallState::kCall ? call.callManager() : nullptr;
  if (!manager || manager->reportWebAgentVideoStats(command.stats) == -kErrorNotInitialized) {
    log(kLogError, "failed to report web agent video stats");
  }
}

}  // namespace vocta::rtc
