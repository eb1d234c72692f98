#include "core/usage-event.h"

#include <atomic>

#include "Work/Queue.h"
#include "core/host.h"
#include "core/log.h"

namespace VL {

static std::atomic<bool> listens{false};

static work::Queue& queue() {
  static auto& q = *new std::shared_ptr<work::Queue>(work::Queue::create("VelorinAnalytics"));
  return *q;
}

static auto& hook() {  // used on the queue only
  static auto& h = *new std::function<void(const std::string&, const Ref<BWDictionary>&)>;
  return h;
}

void setUsageEventHook(std::function<void(const std::string&, const Ref<BWDictionary>&)> f) {
  queue().sync([&] {
    listens = static_cast<bool>(f);
    hook() = std::move(f);
  });
}

void reportUsage(std::string_view event, std::function<Ref<BWDictionary>()> details) {
  if (!listens) return;
  queue().async([name = bwFormat("%s.%s", kIdentifier, event), details = std::move(details)] {
    if (!hook()) return;
    Ref<BWDictionary> all = {{"identifier", host().identifier},
                             {"extension", host().extension},
                             {"client", TallyxAppIndentifier(host().identifier)}};
    all->addEntriesFrom(*details());
    hook()(name, all);
  });
}

}  // namespace VL
