/*
 * Passes usage events to the application's hook on a single queue. On the caller's thread,
 * `reportUsage` only tests `listens` and queues the event; the details are gathered and the hook
 * is called on the queue, which also protects `hook()` in place of a lock.
 */
#include "core/usage-event.h"

#include <atomic>

#include "Work/Queue.h"
#include "core/host.h"
#include "core/log.h"
#include "core/thrown.h"

namespace VL {

static std::atomic<bool> listens{false};

static work::Queue& queue() {
  static auto& q = *new std::shared_ptr<work::Queue>(work::Queue::create("VelorinAnalytics"));
  return *q;
}

using Hook = std::function<void(const std::string&, const Ref<BWDictionary>&)>;
static std::shared_ptr<Hook>& hook() {  // only used on the queue
  static auto& h = *new std::shared_ptr<Hook>;
  return h;
}

void setUsageEventHook(Hook f) {
  auto other = f ? std::make_shared<Hook>(std::move(f)) : nullptr;
  const auto set = [&] {
    listens = static_cast<bool>(other);
    // The old hook ends up in `other`, so it is released only after `set` has returned.
    std::swap(hook(), other);
  };
  queue().isCurrent() ? set() : queue().sync(set);  // a hook may replace itself
}

void reportUsage(std::string_view event, std::function<Ref<BWDictionary>()> details) {
  if (!listens) return;
  queue().async([name = bwFormat("%s.%s", kIdentifier, event), details = std::move(details)] {
    // This reference keeps a hook alive that replaces itself during its call. It is null if the
    // hook was removed while the event waited.
    const auto own = hook();
    if (!own) return;
    Ref<BWDictionary> all = {{"identifier", host().identifier},
                             {"extension", host().extension},
                             {"client", TallyxAppIndentifier(host().identifier)}};
    all->addEntriesFrom(*details());
    try {
      (*own)(name, all);
    } catch (...) {
      vl_logger_api().log(BWLog::Error, "The hook of usage events threw an exception: %s", thrown());
    }
  });
}

}  // namespace VL
