#pragma once
#include <string>

#include "core/log.h"

namespace VL::RedEye {

// Logs what the two-image repair decides, and why it gives up, if "VL_LOG_DUALRED" is on.
template <class... A>
void logRepair(const char* who, std::string_view format, const A&... a) {
  if (VL_LOG_DUALRED()) vl_logger_api().log(BWLog::Error, "%{public}s " + std::string(format), who, a...);
}

}  // namespace VL::RedEye
