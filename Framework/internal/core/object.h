// The base of the core's counted objects: images, nodes, values, kernels, programs, contexts, tasks.
#pragma once
#include <atomic>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <string>

#include "Basework/Ref.h"
#include "core/type.h"

namespace VL {

class Object {
 public:
  static constexpr TypeRole kRole = TypeRole::Other;  // of all classes below; bases with a role of their own say it
  Object() = default;
  Object(const Object&) = delete;
  Object& operator=(const Object&) = delete;

  virtual Type type() const = 0;
  virtual std::string description() const;  // "<VL::Object Kind address ref=count>"
  virtual void print(FILE* stream, int indent) const = 0;

  // A new object has one reference, its creator's. Ref counts through these two; nothing else needs to call them.
  const Object* ref() const {
    if (!constant_) count_.fetch_add(1);
    return this;
  }
  void unref() const {
    if (!constant_ && count_.fetch_sub(1) == 1) destroy();
  }
  uint32_t refCount() const { return count_.load(); }

  // Runs the block now or, inside a deferral scope, after the one under way. Destruction goes through here, so that a
  // long chain of objects is destroyed one by one and not by recursion.
  static void performDeferred(std::function<void()>);
  // Opens a deferral scope, runs the block in it, and returns when the block and all that it deferred have run.
  static void performDeferredRoot(std::function<void()>);

  static int32_t liveCount(Type);  // how many objects of a kind exist now

 protected:
  // Objects in constant storage are not counted and never destroyed.
  struct Constant {};
  constexpr explicit Object(Constant) : constant_(true) {}
  constexpr virtual ~Object() {}

 private:
  template <Type>
  friend class InstanceCounted;
  static std::atomic<int32_t> live_[kTypeCount];
  void destroy() const;

  mutable std::atomic<uint32_t> count_{1};
  const bool constant_ = false;

  friend void bwRetain(const Object* o) { o->ref(); }
  friend void bwRelease(const Object* o) { o->unref(); }
  friend constexpr bool bwIsNil(const Object*) { return false; }
};

// The second base of every concrete class: counts its living instances.
template <Type N>
class InstanceCounted {
 protected:
  InstanceCounted() { Object::live_[static_cast<uint32_t>(N)].fetch_add(1); }
  InstanceCounted(const InstanceCounted&) : InstanceCounted() {}
  ~InstanceCounted() { Object::live_[static_cast<uint32_t>(N)].fetch_sub(1); }
};

// The object as a T, by its type; null when it is of another kind. T names its kind in T::kType.
template <class T>
T* object_cast(const Object* o) {
  static_assert(role_of(T::kType) == T::kRole, "The table of types gives this class another role than its base has.");
  return o && o->type() == T::kType ? const_cast<T*>(static_cast<const T*>(o)) : nullptr;
}

}  // namespace VL
