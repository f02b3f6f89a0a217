#pragma once

#include <cstdint>
#include <tuple>

#include "report_records_types.h"

namespace vocta::rtc {

// The number under which a record travels, and its place in the envelope.
template <class Record>
struct ReportKind {
  int32_t uri;
  void (ReportItem::*set)(const Record&);
};
template <class Record>
ReportKind(int32_t, void (ReportItem::*)(const Record&)) -> ReportKind<Record>;

// Every kind of record that a client sends.
inline constexpr std::tuple kReportKinds = {
    ReportKind{1000, &ReportItem::__set_pelkoCounter},
    ReportKind{1001, &ReportItem::__set_pelkoSession},
    ReportKind{1002, &ReportItem::__set_pelkoVocs},
    ReportKind{1003, &ReportItem::__set_pelkoVos},
    ReportKind{1005, &ReportItem::__set_pelkoQuit},
    ReportKind{1006, &ReportItem::__set_pelkoPeer},
    ReportKind{1007, &ReportItem::__set_pelkoViLocalFrame},
    ReportKind{1008, &ReportItem::__set_pelkoViRemoteFrame},
    ReportKind{1009, &ReportItem::__set_pelkoRating},
    ReportKind{1012, &ReportItem::__set_pelkoStartStun},
    ReportKind{1013, &ReportItem::__set_pelkoSendDataBeginning},
    ReportKind{1014, &ReportItem::__set_pelkoJoinIce},
    ReportKind{1015, &ReportItem::__set_pelkoSuccStun},
    ReportKind{1016, &ReportItem::__set_pelkoP2POpen},
    ReportKind{1018, &ReportItem::__set_pelkoP2PSwitch},
    ReportKind{1019, &ReportItem::__set_pelkoP2PStunStat},
    ReportKind{1020, &ReportItem::__set_pelkoNetworkInformation},
    ReportKind{1021, &ReportItem::__set_pelkoNetOb2},
    ReportKind{1022, &ReportItem::__set_pelkoNetOb3},
    ReportKind{1023, &ReportItem::__set_pelkoNetOb4},
    ReportKind{1024, &ReportItem::__set_pelkoViRemoteFrameDecoded},
    ReportKind{1025, &ReportItem::__set_pelkoSwitchVideoStream},
};

template <class Record>
ReportItem toReportItem(const PelkoHeader& header, Record& record) {
  constexpr auto kKind = std::get<ReportKind<Record>>(kReportKinds);
  record.__set_header(header);
  ReportItem item;
  item.uri = kKind.uri;
  (item.*kKind.set)(record);
  return item;
}

}  // namespace vocta::rtc
