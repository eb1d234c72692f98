// The base of all objects of the platform layers and the public interface, and the record of each class.
#pragma once
#include <atomic>
#include <cstdint>
#include <exception>
#include <string>
#include <string_view>

#include "Basework/Export.h"
#include "Basework/Ref.h"

class BWObject;
class BWCoder;
struct Any;

// One record for each class, constant-initialised; records register while their library loads, and the table by name is
// built on the first look-up after that.
struct BWClass {
  const char* name;
  const BWClass* super;
  BWObject* (*create)();              // a new instance that the caller owns; null for abstract classes
  const void* declaration = nullptr;  // what a family of classes declares beyond this, as filters do
  bool library = false;               // declared by the library, not by a client
  const BWClass* next = nullptr;
  mutable std::atomic<const void*> info{nullptr};  // what that family derives from the declaration, on first use

  bool isSubclassOf(const BWClass& other) const {
    for (auto* c = this; c; c = c->super)
      if (c == &other) return true;
    return false;
  }
  static const BWClass* named(std::string_view name);  // null when there is none
  static const BWClass* first();                       // all registered classes, the newest first, linked by next
};
struct BWRegistrar {
  explicit BWRegistrar(BWClass&);
};

#ifdef VL_BUILDING_LIBRARY
inline constexpr bool bwInLibrary = true;
#else
inline constexpr bool bwInLibrary = false;
#endif

template <class T>
BWObject* bwCreate() {
  if constexpr (std::is_default_constructible_v<T>)
    return new T;
  else
    return nullptr;
}

class BWObject {
 public:
  BWObject() = default;
  BWObject(const BWObject&) = delete;
  BWObject& operator=(const BWObject&) = delete;
  static BWClass class_;
  virtual const BWClass& isa() const { return class_; }
  template <class T>
  bool isKindOf() const {
    return isa().isSubclassOf(T::class_);
  }
  // True on the shared stand-in that empty references call. What changes or makes something asks this first.
  bool isNil() const { return bwIsNil(this); }

  virtual bool isEqual(const BWObject& other) const { return this == &other; }
  virtual uint64_t hash() const { return reinterpret_cast<uintptr_t>(this) >> 4; }
  virtual std::string description() const;
  virtual Ref<BWObject> copy() const;  // nil unless the class can be copied

  // Numbers and texts answer these; everything else, nil included, reads as zero.
  virtual double doubleValue() const { return 0; }
  float floatValue() const { return static_cast<float>(doubleValue()); }
  virtual int64_t integerValue() const { return 0; }
  int intValue() const { return static_cast<int>(integerValue()); }
  virtual bool boolValue() const { return false; }

  // Key-value access. A class without the key raises "BWUndefinedKeyException".
  virtual Ref<BWObject> valueForKey(std::string_view key) const;
  virtual void setValue(Any value, std::string_view key);

  // Archiving: writes the object's fields; reads them into a new object, false when they don't make one.
  virtual void encodeWithCoder(BWCoder&) const;
  virtual bool initWithCoder(BWCoder&) { return false; }

  using NilSafe = BWObject;
  static BWObject* nil();

 protected:
  virtual ~BWObject() = default;

 private:
  static constexpr int32_t kNil = INT32_MIN;
  mutable std::atomic<int32_t> count_{1};
  friend void bwRetain(const BWObject* o) { o->count_.fetch_add(1, std::memory_order_relaxed); }
  friend void bwRelease(const BWObject* o) {
    if (o->count_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete o;
  }
  friend bool bwIsNil(const BWObject* o) { return o->count_.load(std::memory_order_relaxed) < 0; }
  friend int32_t bwRetainCount(const BWObject* o) { return o->count_.load(std::memory_order_relaxed); }
  template <class T>
  friend T* bwNil();
};

// The shared stand-in of a class. It never enters a reference.
template <class T>
T* bwNil() {
  static T* const stand_in = [] {
    auto* t = new T;
    t->BWObject::count_.store(BWObject::kNil);
    return t;
  }();
  return stand_in;
}

// The object as a T, or null when it is something else.
template <class T>
T* bwCast(BWObject* o) {
  return o && o->isKindOf<T>() ? static_cast<T*>(o) : nullptr;
}
template <class T>
const T* bwCast(const BWObject* o) {
  return o && o->isKindOf<T>() ? static_cast<const T*>(o) : nullptr;
}
template <class T, class U>
Ref<T> as(const Ref<U>& o) {
  return Ref<T>(bwCast<T>(static_cast<BWObject*>(o.get())));
}
// Equal, or both nil.
bool bwEqual(const BWObject* a, const BWObject* b);

// In a class body: its record and its stand-in. Needs a default constructor without side effects.
#define BW_CLASS(Self)                                   \
 public:                                                 \
  static BWClass class_;                                 \
  const BWClass& isa() const override { return class_; } \
  using NilSafe = Self;                                  \
  static Self* nil() { return bwNil<Self>(); }
// In its source file, once.
#define BW_CLASS_IMPLEMENT(Self, Super)                                                         \
  constinit BWClass Self::class_{#Self, &Super::class_, &bwCreate<Self>, nullptr, bwInLibrary}; \
  static const BWRegistrar Self##_registrar{Self::class_};

// Raised where a caller breaks a rule that has no answer of its own.
struct BWException : std::exception {
  std::string name, reason;
  BWException(std::string n, std::string r) : name(std::move(n)), reason(std::move(r)) {}
  const char* what() const noexcept override { return reason.c_str(); }
};
