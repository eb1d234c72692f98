#include "LibraryUse.h"

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "Context.h"

namespace {

using namespace std::chrono_literals;
constexpr std::chrono::milliseconds kMostPatience = 10s, kBetweenLooks = 1ms;

std::atomic<int> users = 0;
std::atomic<bool> isOver = false;
thread_local int own = 0;  // a callback may end the process, or fork

void awaitOthers() {
  isOver = true;
  const auto end = std::chrono::steady_clock::now() + kMostPatience;
  while (users > own && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(kBetweenLooks);
}

// At once when this module is loaded, right after libheif: what is registered later ends earlier.
[[maybe_unused]] const bool heedsExit = [] {
  std::atexit(awaitOthers);
  pthread_atfork(nullptr, nullptr, [] { users = own; });
  return true;
}();

}  // namespace

LibraryUse::LibraryUse() {
  users++, own++;
  if (isOver) {
    users--, own--;
    throw codexa::ProcessEnds();
  }
  // For good: a host that ends its own use of libheif would take the decoders and encoders away.
  [[maybe_unused]] static const bool once = (heif_init(nullptr), decodeIntoGray(), addHEVCDecoder(), true);
}

LibraryUse::~LibraryUse() { users--, own--; }
