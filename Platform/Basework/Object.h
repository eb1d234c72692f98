// The base class of all objects in the platform layers and the public interface, and the description of classes.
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

// The description of a class, which is constant-initialised. It is registered while its library loads. The table of
// names is updated on the next lookup.
struct BWClass {
  const char* name;
  const BWClass* super;
  BWObject* (*create)();              // creates an object with one reference; null for abstract classes
  const void* declaration = nullptr;  // further declarations of special kinds of classes, such as filters
  bool library = false;               // declared by the library, not by an application
  const BWClass* next = nullptr;
  mutable std::atomic<const void*> info{nullptr};  // computed from `declaration` on first use

  bool isSubclassOf(const BWClass& other) const {
    for (auto* c = this; c; c = c->super)
      if (c == &other) return true;
    return false;
  }
  static const BWClass* named(std::string_view name);  // null if there is no such class
  // The first of all registered classes, the newest one; the others follow through `next`.
  static const BWClass* first();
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
  // True for the object on which calls through an empty Ref are made. Check this in functions that change or
  // create something.
  bool isNil() const { return bwIsNil(this); }

  virtual bool isEqual(const BWObject& other) const { return this == &other; }
  virtual uint64_t hash() const { return reinterpret_cast<uintptr_t>(this) >> 4; }
  virtual std::string description() const;
  virtual Ref<BWObject> copy() const;  // nil if the class doesn't support copies

  // Numbers and strings implement these. For all other objects, and nil, they return 0.
  virtual double doubleValue() const { return 0; }
  float floatValue() const { return static_cast<float>(doubleValue()); }
  virtual int64_t integerValue() const { return 0; }
  int intValue() const { return static_cast<int>(integerValue()); }
  virtual bool boolValue() const { return false; }

  // Key-value access. Throws "BWUndefinedKeyException" if the class has no such key.
  virtual Ref<BWObject> valueForKey(std::string_view key) const;
  virtual void setValue(Any value, std::string_view key);

  // Archiving. initWithCoder() reads the fields into a new object; false if they aren't valid.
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

// The object on which calls through an empty Ref<T> are made. No Ref ever points to it.
template <class T>
T* bwNil() {
  static T* const stand_in = [] {
    auto* t = new T;
    t->BWObject::count_.store(BWObject::kNil);
    return t;
  }();
  return stand_in;
}

// Casts to T; null if the object has another class.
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
// True if the objects are equal, or both null.
bool bwEqual(const BWObject* a, const BWObject* b);

// Use this in a class's body. It declares the class's description and nil object. The class needs a default constructor
// without side effects.
#define BW_CLASS(Self)                                   \
 public:                                                 \
  static BWClass class_;                                 \
  const BWClass& isa() const override { return class_; } \
  using NilSafe = Self;                                  \
  static Self* nil() { return bwNil<Self>(); }
// Use this once in the class's source file.
#define BW_CLASS_IMPLEMENT(Self, Super)                                                         \
  constinit BWClass Self::class_{#Self, &Super::class_, &bwCreate<Self>, nullptr, bwInLibrary}; \
  static const BWRegistrar Self##_registrar{Self::class_};

// Thrown if a caller violates a requirement and there is no return value for that.
struct BWException : std::exception {
  std::string name, reason;
  BWException(std::string n, std::string r) : name(std::move(n)), reason(std::move(r)) {}
  const char* what() const noexcept override { return reason.c_str(); }
};
