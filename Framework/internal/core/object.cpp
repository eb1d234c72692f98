#include "core/object.h"

#include <list>

#include "Basework/Format.h"
#include "Work/OutOfMemory.h"
#include "Work/Queue.h"

namespace VL {

constinit std::atomic<int32_t> Object::live_[kTypeCount]{};

int32_t Object::liveCount(Type t) {
  const auto value = static_cast<uint32_t>(t);
  return value < kTypeCount ? live_[value].load() : 0;
}

std::string Object::description() const {
  return bwFormat("<VL::Object %s %p ref=%u>", name_for_type(type()), this, refCount());
}

namespace {

// Blocks that were deferred on this thread since the scope was opened. If the thread runs an item of another queue
// meanwhile, that item doesn't use this scope: what it releases is destroyed before it ends.
class DeferralScope {
 public:
  DeferralScope() : outer_(innermost) { innermost = this; }
  ~DeferralScope() {
    for (; !deferred_.empty(); deferred_.pop_front()) deferred_.front()();
    innermost = outer_;
  }
  DeferralScope(const DeferralScope&) = delete;
  DeferralScope& operator=(const DeferralScope&) = delete;

  static DeferralScope* current() {
    return innermost && innermost->queue_ == work::Queue::current() ? innermost : nullptr;
  }
  // Called by destructors, so it must not throw.
  void add(std::function<void()> f) {
    if (!work::tryAllocating([&] { deferred_.push_back(std::move(f)); })) f();
  }

 private:
  static thread_local DeferralScope* innermost;
  DeferralScope* const outer_;
  const work::Queue* const queue_ = work::Queue::current();
  std::list<std::function<void()>> deferred_;  // a list allocates nothing while it is empty
};

constinit thread_local DeferralScope* DeferralScope::innermost = nullptr;

}  // namespace

void Object::destroy() const {
  // Normally, an object's references are released recursively. From this depth on, the rest is destroyed one by one.
  constexpr uint32_t kDeepest = 256;
  static thread_local uint32_t depth = 0;
  performDeferred([this] {
    if (++depth < kDeepest || DeferralScope::current())
      delete this;
    else
      performDeferredRoot([this] { delete this; });
    --depth;
  });
}

void Object::performDeferred(std::function<void()> f) {
  if (auto* scope = DeferralScope::current())
    scope->add(std::move(f));
  else
    f();
}

void Object::performDeferredRoot(std::function<void()> f) {
  DeferralScope scope;
  f();
}

}  // namespace VL
