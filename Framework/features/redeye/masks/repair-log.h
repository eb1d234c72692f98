#pragma once
#include <string>

#include "core/log.h"

namespace VL::RedEye {

// What the two-image repair has decided, and why it gave up: only while "VL_LOG_DUALRED" is on.
template <class... A>
void logRepair(const char* who, std::string_view format, const A&... a) {
  if (VL_LOG_DUALRED()) vl_logger_api().log(BWLog::Error, "%{public}s " + std::string(format), who, a...);
}

}  // namespace VL::RedEye
