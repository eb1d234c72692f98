/*
 * Hands messages to the client's sink if one is set, and otherwise to syslog or, where nothing
 * listens there, to standard error. `write` copies the shared pointer to the sink under the lock
 * but calls the sink outside it, so `setSink` can swap it meanwhile. What a sink itself logs on
 * its thread takes the default way.
 */
#include "Basework/Log.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <syslog.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <memory>
#include <mutex>

#include "Basework/Process/CallGate.h"

// Changes together with the sink, under the lock, but lets readers skip the lock while no sink is
// set.
static constinit std::atomic<bool> sinkIsSet{false};
static std::mutex& logLock() {
  static constinit std::mutex lock;
  return lock;
}
struct ClientSink {
  explicit ClientSink(BWLog::Sink f) : take(std::move(f)) {}
  const BWLog::Sink take;
  BWCallGate calls;
  // Prevents endless recursion, since the sink may call library functions that log.
  static inline constinit thread_local bool isBusy = false;
};
static std::shared_ptr<ClientSink>& sink() {
  // Never destroyed, so it can still be used while static objects end.
  static auto& s = *new std::shared_ptr<ClientSink>;
  return s;
}

static bool systemLogListens() {
  // Tried once; the answer then holds for the whole process.
  static const bool listens = [] {
    const int s = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (s < 0) return false;
    const sockaddr_un address{AF_UNIX, "/dev/log"};
    const bool connected = connect(s, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    close(s);
    return connected;
  }();
  return listens;
}

void BWLog::setSink(Sink f) {
  auto other = f ? std::make_shared<ClientSink>(std::move(f)) : nullptr;
  {
    std::lock_guard guard(logLock());
    sinkIsSet = static_cast<bool>(other);
    std::swap(sink(), other);
  }
  // `other` is now the previous sink. The lock is free again, so other threads can log to the new
  // one.
  if (other) other->calls.close();
}

bool BWLog::enabled(Level level) const {
  return level >= Default || sinkIsSet.load(std::memory_order_relaxed) || systemLogListens();
}

// Escapes control characters. Names from outside may contain line breaks, to imitate other messages, and escape
// codes for terminals.
static std::string harmless(const std::string& text) {
  std::string result;
  // Drops one final line break, so "a\nb\n" becomes "a" and an indented "b".
  const size_t end = text.ends_with('\n') ? text.size() - 1 : text.size();
  for (const char c : std::string_view(text).substr(0, end)) {
    if (c == '\n')
      result += "\n    ";
    else if (c != '\t' && (static_cast<uint8_t>(c) < ' ' || c == 0x7F))
      result += bwFormat("\\x%02X", static_cast<uint8_t>(c));
    else
      result += c;
  }
  return result;
}

void BWLog::write(Level level, const std::string& text) const {
  // If the gate refuses the call, another round fetches whichever sink is set by then. Without
  // one, the message goes on to the default output.
  while (sinkIsSet && !ClientSink::isBusy) {
    std::shared_ptr<ClientSink> own;
    {
      std::lock_guard guard(logLock());
      own = sink();
    }
    if (!own) break;
    if (const BWCallGate::Call call(own->calls); call) {
      // The destructor clears the mark even if the sink throws.
      const struct Busy {
        Busy() { ClientSink::isBusy = true; }
        ~Busy() { ClientSink::isBusy = false; }
      } busy;
      return own->take(*this, level, text);
    }
  }
  if (systemLogListens()) {
    // Indexed by `Level`, so the order must match that enum, from Debug to Fault.
    static constexpr int priorities[] = {LOG_DEBUG, LOG_INFO, LOG_NOTICE, LOG_ERR, LOG_CRIT};
    const std::string line = harmless(text);
    const std::lock_guard guard(logLock());
    syslog(LOG_USER | priorities[level], "[%s:%s] %s", subsystem_, category_, line.c_str());
  } else {
    std::fprintf(stderr, "[%s:%s] %s\n", subsystem_, category_, harmless(text).c_str());
  }
}
