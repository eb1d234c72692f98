// The library's logs, one for each category. The last ones are categories of signpost intervals.
#pragma once
#include "Basework/Log.h"
#include "core/settings.h"

namespace VL {
// The library's identifier in logs, defaults, queues, caches and usage events.
inline constexpr const char* kIdentifier = "org.velorin";
}  // namespace VL

// clang-format off
#define VL_LOGS(X) \
  X(vl_logger_general, "general") \
  X(vl_logger_api, "api") \
  X(vl_logger_render, "render") \
  X(vl_logger_performance, "performance") \
  X(vl_logger_compile, "compile") \
  X(vl_logger_cache, "cache") \
  X(vl_logger_filter, "filter") \
  X(vl_signpost_log_render, "signpost_render") \
  X(vl_signpost_log_compile, "signpost_compile") \
  X(vl_signpost_log_cache, "signpost_cache") \
  X(vl_signpost_log_detector, "signpost_detector") \
  X(vl_signpost_log_filter, "signpost_filter") \
  X(vl_signpost_log_kernel, "signpost_kernel") \
  X(vl_signpost_log_dualredeye, "signpost_dualredeye") \
  X(vl_signpost_log_perspectiveAC, "signpost_perspectiveAC")
// clang-format on

#define VL_LOG(getter, category)                           \
  inline const BWLog& getter() {                           \
    static constexpr BWLog log(VL::kIdentifier, category); \
    return log;                                            \
  }
VL_LOGS(VL_LOG)
#undef VL_LOG

void x_log_text(const std::string&);
// Writes to standard error as is, without a line end.
template <class... A>
void x_log(std::string_view format, const A&... a) {
  x_log_text(bwFormat(format, a...));
}
// Writes to standard error if "VL_DEBUG_AUTOCROP" is on. Used for the steps of automatic cropping.
template <class... A>
void acLog(std::string_view format, const A&... a) {
  if (VL_DEBUG_AUTOCROP()) x_log(format, a...);
}
