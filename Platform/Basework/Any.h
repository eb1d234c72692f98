#pragma once
#include "Basework/Number.h"
#include "Basework/String.h"

// An argument that takes any object: an object, nil, a number, a bool, a string, or a structure with a bwBox function,
// such as points, rectangles and transforms.
struct Any : Ref<BWObject> {
  using Ref<BWObject>::Ref;
  Any(Ref<BWObject> o) : Ref<BWObject>(std::move(o)) {}
  template <class V>
    requires std::is_arithmetic_v<V> || std::is_enum_v<V>
  Any(V v) : Ref<BWObject>(BWNumber::box(v)) {}
  template <class S>
    requires requires(const S& s) { bwBox(s); }
  Any(const S& s) : Ref<BWObject>(bwBox(s)) {}
  Any(const char* s) : Ref<BWObject>(BWString::box(s)) {}
  Any(std::string_view s) : Ref<BWObject>(BWString::box(s)) {}
  Any(const std::string& s) : Ref<BWObject>(BWString::box(s)) {}
};
