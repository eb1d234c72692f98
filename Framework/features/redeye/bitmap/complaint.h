// Logs why the analysis gave up. This is no error of the application, so it goes to the render log at debug level.
#pragma once
#include "core/log.h"

namespace VL::RedEye {

template <class... A>
void complain(std::string_view format, const A&... a) {
  vl_logger_render().log(BWLog::Debug, format, a...);
}

}  // namespace VL::RedEye
