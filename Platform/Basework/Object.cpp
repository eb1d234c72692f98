#include "Basework/Object.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <unordered_map>

#include "Basework/Any.h"
#include "Basework/Format.h"
#include "Basework/Process/Module.h"

constinit BWClass BWObject::class_{"BWObject", nullptr, nullptr, nullptr, true};

static constinit std::atomic<const BWClass*> registered{nullptr};

// Keeps the module that declares a class in memory. Classes are never unregistered: other descriptions link to them,
// and their objects, kernels and callbacks may be in any graph or cache. Another class at the same address would be
// mistaken for them.
void bwKeepModuleOf(const BWClass& c) {
  if (c.library) return;
  Dl_info info;
  link_map* module = nullptr;
  if (dladdr1(&c, &info, reinterpret_cast<void**>(&module), RTLD_DL_LINKMAP) && *module->l_name)
    dlopen(module->l_name, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
}

BWRegistrar::BWRegistrar(BWClass& c) {
  // Several modules that link the same static library may share its classes, and each registers them.
  static constinit const BWClass* oldest = nullptr;  // the only one whose `next` stays null
  if (c.next || &c == oldest) return;
  if (!registered.load(std::memory_order_relaxed)) oldest = &c;
  bwKeepModuleOf(c);
  c.next = registered.load(std::memory_order_relaxed);
  while (!registered.compare_exchange_weak(c.next, &c, std::memory_order_release)) {
  }
}

const BWClass* BWClass::first() { return registered.load(std::memory_order_acquire); }

const BWClass* BWClass::named(std::string_view name) {
  static constinit std::mutex lock;
  static auto& table = *new std::unordered_map<std::string_view, const BWClass*>;
  static const BWClass* seen = nullptr;
  std::lock_guard guard(lock);
  const BWClass* newest = first();
  for (auto* c = newest; c != seen; c = c->next) table.emplace(c->name, c);
  seen = newest;
  auto found = table.find(name);
  return found == table.end() ? nullptr : found->second;
}

BWObject* BWObject::nil() { return bwNil<BWObject>(); }

std::string BWObject::description() const { return isNil() ? "" : bwFormat("<%s: %p>", isa().name, this); }

Ref<BWObject> BWObject::copy() const { return nullptr; }

static BWException undefinedKey(const BWObject& o, std::string_view key) {
  return {"BWUndefinedKeyException", bwFormat("%s has no key \"%s\"", o.isa().name, key)};
}

Ref<BWObject> BWObject::valueForKey(std::string_view key) const {
  if (isNil()) return nullptr;
  throw undefinedKey(*this, key);
}

void BWObject::setValue(Any, std::string_view key) {
  if (!isNil()) throw undefinedKey(*this, key);
}

bool bwEqual(const BWObject* a, const BWObject* b) { return a == b || (a && b && a->isEqual(*b)); }

void bwNilCalled(const char* function) {
  std::fprintf(stderr, "called on nothing: %s\n", function);
  std::abort();
}
