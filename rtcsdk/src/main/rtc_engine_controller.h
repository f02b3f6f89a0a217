#pragma once

#include "common/queues/api_command_queue.h"
#include "common/signal.h"
#include "main/api_commands.h"

namespace vocta::rtc {

class CallContext;
class RtcContext;

// Executes the application's commands on the engine thread, and tells the application how most of them went.
// Made and ended while the engine thread doesn't run.
class RtcEngineController {
 public:
  explicit RtcEngineController(RtcContext& context);
  RtcEngineController(const RtcEngineController&) = delete;
  RtcEngineController& operator=(const RtcEngineController&) = delete;

  ApiCommandQueue& commands() { return m_commands; }

 private:
  template <class Command>
  void handle(void (RtcEngineController::*operation)(const Command&));
  // Registers a command that means nothing without a call context: it is dropped when there is none.
  template <class Command>
  void handle(void (RtcEngineController::*operation)(CallContext&, const Command&));

  void onStartEngine(const StartEngineCommand& command);
  void onStopEngine(const StopEngineCommand& command);
  void onJoinChannel(CallContext& call, const JoinChannelCommand& command);
  void onLeaveChannel(CallContext& call, const LeaveChannelCommand& command);
  void onSetParameters(const SetParametersCommand& command);
  void onGetParameter(const GetParameterCommand& command);
  void onEchoTest(CallContext& call, const EchoTestCommand& command);
  void onRate(const RateCommand& command);
  void onSetProfile(const SetProfileCommand& command);
  void onGetProfile(const GetProfileCommand& command);
  void onUpdateNetworkInfo(const UpdateNetworkInfoCommand& command);
  void onSetVideoCanvas(const SetVideoCanvasCommand& command);
  void onSendStreamMessage(CallContext& call, const SendStreamMessageCommand& command);
  void onSendReportMessage(const SendReportMessageCommand& command);
  void onReportWebAgentVideoStats(CallContext& call, const ReportWebAgentVideoStatsCommand& command);

  int rate(const RateCommand& command);
  int sendReportMessage(const std::string& data);
  void report(const char* api, int result);

  RtcContext& m_context;
  PacketDispatcher m_dispatcher;
  SlotOwner m_slots;
  ApiCommandQueue m_commands;
};

}  // namespace vocta::rtc
