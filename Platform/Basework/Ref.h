// The smart pointer for reference-counted objects. A class supports it with three functions, which are found by
// argument-dependent lookup: bwRetain, bwRelease, and bwIsNil, which is true for the object on which calls through an
// empty Ref are made.
#pragma once
#include <concepts>
#include <initializer_list>
#include <type_traits>
#include <utility>

[[noreturn]] void bwNilCalled(const char* function);

// The result of `*` on a temporary reference to a list. It keeps the list alive while a loop runs:
//
//   for (auto& face : *detector->featuresInImage(photo)) ...
template <class List>
class KeptList {
 public:
  explicit KeptList(List list) : list_(std::move(list)) {}
  auto begin() const { return list_->begin(); }
  auto end() const { return list_->end(); }
  auto count() const { return list_->count(); }
  decltype(auto) operator[](const auto& key) const { return (*list_)[key]; }
  operator const typename List::element &() const { return *list_; }

 private:
  List list_;
};

template <class T>
class Ref {
 public:
  using element = T;
  constexpr Ref() = default;
  constexpr Ref(std::nullptr_t) {}
  Ref(T* p) : p_(p && !bwIsNil(p) ? p : nullptr) {
    if (p_) bwRetain(p_);
  }
  Ref(const Ref& o) : p_(o.p_) {
    if (p_) bwRetain(p_);
  }
  Ref(Ref&& o) noexcept : p_(std::exchange(o.p_, nullptr)) {}
  template <class U>
    requires std::is_convertible_v<U*, T*>
  Ref(const Ref<U>& o) : Ref(static_cast<T*>(o.get())) {}
  template <class U>
    requires std::is_convertible_v<U*, T*>
  Ref(Ref<U>&& o) noexcept : p_(o.leak()) {}
  // Allows {{"key", value}, ...} where a dictionary is expected.
  template <class X = T>
    requires requires { typename X::Entry; }
  Ref(std::initializer_list<typename X::Entry> entries) : Ref(X::of(entries)) {}
  // Allows a plain value where its object form is expected.
  template <class V>
    requires requires(V v) {
      { T::box(v) } -> std::same_as<Ref<T>>;
    }
  Ref(V v) : Ref(T::box(v)) {}
  ~Ref() {
    if (p_) bwRelease(p_);
  }
  Ref& operator=(Ref o) noexcept {
    std::swap(p_, o.p_);
    return *this;
  }

  // Takes over a reference that the caller owns, without counting another one.
  static Ref adopt(T* p) {
    Ref r;
    r.p_ = p;
    return r;
  }
  // Returns the pointer and empties this reference. The caller owns it from then on.
  [[nodiscard]] T* leak() { return std::exchange(p_, nullptr); }

  T* get() const { return p_; }
  // Calls through an empty reference go to the class's nil object, whose functions return 0, nil or empty results.
  T* operator->() const {
    if (p_) [[likely]]
      return p_;
    if constexpr (requires { typename T::NilSafe; }) {
      if constexpr (std::is_same_v<typename T::NilSafe, T>) return T::nil();
    }
    bwNilCalled(__PRETTY_FUNCTION__);
  }
  T& operator*() const& { return *operator->(); }
  decltype(auto) operator*() && {
    if constexpr (requires(const T& list) { list.begin() != list.end(); })
      return KeptList<Ref>(std::move(*this));
    else
      return *operator->();
  }
  explicit operator bool() const { return p_; }
  friend bool operator==(const Ref& a, const Ref& b) { return a.p_ == b.p_; }
  friend bool operator==(const Ref& a, std::nullptr_t) { return !a.p_; }

 private:
  T* p_ = nullptr;
};

template <class T, class... A>
Ref<T> make(A&&... a) {
  return Ref<T>::adopt(new T(std::forward<A>(a)...));
}
