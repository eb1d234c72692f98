// The base class of reference-counted objects: images, nodes, values, kernels, programs, contexts, tasks.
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
  static constexpr TypeRole kRole = TypeRole::Other;  // for most classes; those with another role redefine it
  Object() = default;
  Object(const Object&) = delete;
  Object& operator=(const Object&) = delete;

  virtual Type type() const = 0;
  virtual std::string description() const;  // "<VL::Object Kind address ref=count>"
  virtual void print(FILE* stream, int indent) const = 0;

  // A new object has one reference, that of its creator. Only Ref calls ref() and unref().
  const Object* ref() const {
    if (!constant_) count_.fetch_add(1);
    return this;
  }
  void unref() const {
    if (!constant_ && count_.fetch_sub(1) == 1) destroy();
  }
  uint32_t refCount() const { return count_.load(); }

  // Runs the block now, or in a deferral scope after the current one. Objects are destroyed through this, so that a
  // long chain of them needs no deep recursion.
  static void performDeferred(std::function<void()>);
  // Opens a deferral scope, and runs the block and all that it defers.
  static void performDeferredRoot(std::function<void()>);

  static int32_t liveCount(Type);  // number of existing objects of a type

 protected:
  // Objects in constant storage are never counted or destroyed.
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

// The second base class of every concrete class. It counts the existing objects.
template <Type N>
class InstanceCounted {
 protected:
  InstanceCounted() { Object::live_[static_cast<uint32_t>(N)].fetch_add(1); }
  InstanceCounted(const InstanceCounted&) : InstanceCounted() {}
  ~InstanceCounted() { Object::live_[static_cast<uint32_t>(N)].fetch_sub(1); }
};

// Casts by type: null if the object has another one. T::kType is the type of T.
template <class T>
T* object_cast(const Object* o) {
  static_assert(role_of(T::kType) == T::kRole, "The table of types gives this class another role than its base has.");
  return o && o->type() == T::kType ? const_cast<T*>(static_cast<const T*>(o)) : nullptr;
}

}  // namespace VL
