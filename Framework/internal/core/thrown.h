// What a client's code threw, for a message.
#pragma once
#include <exception>
#include <string>

namespace VL {

// Only where something is being caught.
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
