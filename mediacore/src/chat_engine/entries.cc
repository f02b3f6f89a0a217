#include "mediacore/entries.h"

#include "chat_engine/trace_service_impl.h"

vocta::media::ITraceService* createTraceService() { return new vocta::media::TraceServiceImpl; }
