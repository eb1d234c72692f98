// References to filters with typed functions for their inputs. VLFilterBuiltins.h makes them.
#pragma once
#include <limits>

#include "Velorin/VLColor.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"

// A reference to a filter that also has a getter and a setter for each input: `blur.setRadius(12)` and
// `blur->outputImage()`. The values are stored in the filter, under their keys.
template <template <class> class... Properties>
struct VLTypedFilter : Ref<VLFilter>, Properties<VLTypedFilter<Properties...>>... {
  explicit VLTypedFilter(Ref<VLFilter> filter) : Ref<VLFilter>(std::move(filter)) {}
};

// VLTransformFromObject returns the identity if the object is no transform. VLObjectFromTransform returns the class of
// object in which this kind of host keeps transforms.
LXAffineTransform VLTransformFromObject(const Ref<BWObject>&);
Ref<BWObject> VLObjectFromTransform(const LXAffineTransform&);

// Converts the value of an input to the type. Nil, and objects of another class, become NaN, 0, false, the origin, the
// null rectangle, the identity or nil.
template <class T>
T VLValueOfInput(const Ref<BWObject>& object) {
  if constexpr (std::is_same_v<T, float>)
    return as<BWNumber>(object) ? object->floatValue() : std::numeric_limits<float>::quiet_NaN();
  else if constexpr (std::is_same_v<T, bool>)
    return as<BWNumber>(object)->boolValue();
  else if constexpr (std::is_integral_v<T>)
    return static_cast<T>(as<BWNumber>(object)->integerValue());
  else if constexpr (std::is_same_v<T, LXPoint>)
    return as<VLVector>(object)->LXPointValue();
  else if constexpr (std::is_same_v<T, LXRect>)
    return as<VLVector>(object) ? as<VLVector>(object)->LXRectValue() : LXRectNull;
  else if constexpr (std::is_same_v<T, LXAffineTransform>)
    return VLTransformFromObject(object);
  else if constexpr (std::is_same_v<T, Any>)
    return object;
  else
    return as<typename T::element>(object);
}

// The base class of the properties in VLFilterProperties.h. Each property adds the key of its input, and a getter and a
// setter.
template <template <class> class Property, class Filter, class T>
struct VLTypedInput {
  using ValueType = T;

 protected:
  const Ref<VLFilter>& filter() const { return static_cast<const Filter&>(*this); }
  T read() const { return VLValueOfInput<T>(filter()->valueForKey(Property<Filter>::key)); }
  void write(const T& value) const {
    if constexpr (std::is_same_v<T, LXAffineTransform>)
      filter()->setValue(VLObjectFromTransform(value), Property<Filter>::key);
    else
      filter()->setValue(value, Property<Filter>::key);
  }
};

#define VL_PROPERTY(Name, Type, getter, setter, key_)            \
  template <class Filter>                                        \
  struct Name : VLTypedInput<Name, Filter, Type> {               \
    static constexpr const char* key = key_;                     \
    Type getter() const { return this->read(); }                 \
    void setter(const Type& value) const { this->write(value); } \
    /* A text or another pointer would pass for `true`. */       \
    template <class Pointee>                                     \
      requires std::is_same_v<Type, bool>                        \
    void setter(Pointee*) const = delete;                        \
  };
