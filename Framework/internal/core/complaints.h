// Log errors in the calls of applications.
#pragma once
#include "core/log.h"

template <class... A>
void complain(const char* format, const A&... a) {
  vl_logger_api().log(BWLog::Error, format, a...);
}

// Logs an error, and returns nil for the caller to return.
template <class... A>
std::nullptr_t refuse(const char* format, const A&... a) {
  complain(format, a...);
  return nullptr;
}

template <class... A>
void complainOfFilter(const char* format, const A&... a) {
  vl_logger_filter().log(BWLog::Error, format, a...);
}
