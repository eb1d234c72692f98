// How calls of clients tell of what won't do: as an error in the log.
#pragma once
#include "core/log.h"

template <class... A>
void complain(const char* format, const A&... a) {
  vl_logger_api().log(BWLog::Error, format, a...);
}

// The same, and the answer of a call that has nothing to give.
template <class... A>
std::nullptr_t refuse(const char* format, const A&... a) {
  complain(format, a...);
  return nullptr;
}

template <class... A>
void complainOfFilter(const char* format, const A&... a) {
  vl_logger_filter().log(BWLog::Error, format, a...);
}
