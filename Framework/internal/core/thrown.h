// The text of an exception that an application's code threw.
#pragma once
#include <exception>
#include <string>

namespace VL {

// Only call this in a catch block.
inline std::string thrown() {
  try {
    throw;
  } catch (const std::exception& e) {
    return e.what();
  } catch (...) {
    return "of an unknown kind";
  }
}

}  // namespace VL
